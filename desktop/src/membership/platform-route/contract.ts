// What the service and the host agree on for a platform session: its request, its grant and its usage reports.
import { codedError } from '../../shared/errors.ts';
import type { PlatformOutputMode, ServicePolicy } from '../../shared/membership/membership-platform-types.ts';
import { PROVIDER_HOSTS } from '../../shared/providers/provider-hosts.ts';
import { QWEN38_MODEL } from '../../shared/providers/realtime-events.ts';
import { recordOf } from '../../shared/values.ts';
import { failure } from '../service/errors.ts';

const BEIJING_WORKSPACES = `.cn-beijing${PROVIDER_HOSTS.dashscopeWorkspaceSuffix}`;

export interface DirectSessionRequest {
  readonly request_id: string;
  readonly provider: 'qwen';
  readonly route_id: string;
  readonly target_language: string;
  readonly output_mode: PlatformOutputMode;
  readonly voice: string;
  readonly source_language: string;
  readonly speech_rate: number;
  readonly silence_duration_ms: number;
  readonly expected_price_id: string;
  readonly expected_policy_revision: number;
}

/** Never leaves the host. */
export interface DirectSession {
  readonly session_id: string;
  readonly configuration: Pick<
    DirectSessionRequest,
    'target_language' | 'source_language' | 'output_mode' | 'speech_rate'
  >;
  readonly funding_source: string;
  readonly service_policy: ServicePolicy;
  readonly price: { readonly id: string };
  /** Set to the empty string once it is no longer needed. */
  token: string;
  readonly endpoint: string;
  readonly model: string;
  readonly interval_seconds: number;
  /** The SHA-256, in Base64, of each public key that the provider may show. */
  readonly public_key_pins: readonly string[];
}

export const USAGE_ITEMS = ['audio_input_token', 'text_output_token', 'audio_output_token'] as const;

/** Totals since the session began, as decimal texts. */
export type Usage = Readonly<Record<(typeof USAGE_ITEMS)[number], string>>;

export const ZERO_USAGE: Usage = recordOf(USAGE_ITEMS, () => '0');

export interface UsageReport {
  readonly session_id: string;
  /** From 1, one more for each report. */
  readonly sequence: number;
  readonly usage: Usage;
}

/** What a session that has ended still has to report. */
export interface FinalUsage {
  readonly final: UsageReport;
  /** The report before it, if its answer was lost: the service may or may not have it. */
  readonly unanswered: UsageReport | null;
}

/** The service does not take the final report. The session may still be open, and the next start asks for its end. */
export class ReportGivenUpError extends Error {}

function isPlatformHost(hostname: string): boolean {
  const workspace = hostname.endsWith(BEIJING_WORKSPACES) ? hostname.slice(0, -BEIJING_WORKSPACES.length) : '';
  return hostname === PROVIDER_HOSTS.dashscopeMainland || /^[\w-]+$/.test(workspace);
}

/** Returns the address if the platform's token may be sent to it; throws otherwise. */
export function endpoint(address: string): string {
  const url = URL.parse(address);
  const expected = url && `wss://${url.hostname}/api-ws/v1/realtime?model=${QWEN38_MODEL}`;
  if (!url || url.href !== expected || !isPlatformHost(url.hostname)) throw codedError('DIRECT_ENDPOINT_INVALID');
  return url.href;
}

interface Configured {
  readonly configuration: { readonly output_mode: PlatformOutputMode; readonly translation_output_mode?: string };
}

/** "audio" when a quote or a session asks for the model's own speech. */
export function hostedTranslationOutputMode({ configuration }: Configured): PlatformOutputMode {
  const { output_mode, translation_output_mode = output_mode } = configuration;
  if (translation_output_mode !== output_mode) throw failure('MEMBERSHIP_RESPONSE_INVALID');
  return output_mode;
}
