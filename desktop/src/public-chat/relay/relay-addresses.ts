// The relay's three addresses. Each carries the key in its query, so none may reach a log or a page.
import { buildConfig } from '../../base/build-config.ts';
import { plainLine } from '../../shared/text.ts';

export const VODIVEZI_WS_URL = `wss://${buildConfig.chatRelayHost}/`;
export const VODIVEZI_SEND_URL = `https://${buildConfig.chatRelayHost}/chat-send`;
export const VODIVEZI_RATE_LIMITS_URL = `https://${buildConfig.chatRelayHost}/webcast/rate_limits`;

export const withQuery = (address: string, query: Record<string, string>) =>
  `${address}?${new URLSearchParams(query).toString()}`;

/** A TikTok account without its "@". */
export const bareChannel = (channel: unknown) => plainLine(channel, 40).replace(/^@+/, '');
