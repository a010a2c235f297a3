// The platform road of a start: the session must be exactly the one whose price the seller confirmed.
import { isDeepStrictEqual } from 'node:util';
import { errorCode } from '../../../shared/errors.ts';
import type { Settings } from '../../../shared/host/settings.ts';
import {
  isCompanyFunded,
  type ConfirmedQuote,
  type PlatformConnectionView,
  type PlatformQuote,
} from '../../../shared/membership/membership-platform-types.ts';
import type { PlatformGrant, PlatformTerms, SessionControlPorts } from '../../ports.ts';
import type { StartRequest } from './start-request.ts';

export const PLATFORM_START_CANCELLED = '平台启动已取消';

function quoteFits(
  { id, expires_at, configuration }: PlatformQuote,
  request: StartRequest,
  settings: Settings,
  now: number,
) {
  return (
    id === request.hostedQuoteId &&
    Date.parse(expires_at) > now &&
    (request.fallbackUsed ?? false) === false &&
    request.provider === 'qwen' &&
    configuration.target_language === request.targetLanguage &&
    configuration.source_language === request.sourceLanguage &&
    configuration.source_language === settings.sourceLanguage &&
    configuration.output_mode === (request.outputMode === 'voice' ? 'audio' : 'text') &&
    configuration.speech_rate === settings.speechRate
  );
}

export function requireFittingQuote(ports: SessionControlPorts, request: StartRequest): ConfirmedQuote {
  const { platformRoute, membership, settings, now } = ports;
  const confirmed = platformRoute.confirmedHostedQuote();
  if (!confirmed?.quote.directConfirmation) throw new Error('直连启动缺少有效确认，请重新开始');
  if (
    confirmed.account !== membership.accountScope() ||
    !quoteFits(confirmed.quote, request, settings.current(), now())
  )
    throw new Error('平台报价与本场配置不一致，请重新确认计费');
  return confirmed;
}

const bindingTerms = ({ configuration, service_policy, price }: PlatformTerms) => [
  configuration.target_language,
  configuration.source_language,
  configuration.output_mode,
  configuration.speech_rate,
  service_policy.mode,
  service_policy.revision,
  price.id,
];

/** The catalog may not name the payer, so one that was quoted at a price may turn out to be free, but not the reverse. */
function fitsQuote(granted: PlatformTerms, quoted: PlatformQuote): boolean {
  const mustBeFree = isCompanyFunded(quoted.funding_source);
  return (
    (!mustBeFree || isCompanyFunded(granted.funding_source)) &&
    isDeepStrictEqual(bindingTerms(granted), bindingTerms(quoted))
  );
}

/** `generation` is the platform-start generation from before the start's first wait. */
export async function openPlatformSession(
  { platformRoute: route, membership, runtime }: SessionControlPorts,
  confirmed: ConfirmedQuote,
  generation: number,
): Promise<PlatformConnectionView> {
  const cancelled = () => generation !== route.hostedStartGeneration();
  const sameAccount = () => confirmed.account === membership.accountScope();

  async function bindOrGiveBack(grant: PlatformGrant): Promise<PlatformConnectionView> {
    try {
      if (cancelled() || !sameAccount()) throw new Error(PLATFORM_START_CANCELLED);
      if (!fitsQuote(grant.terms, confirmed.quote)) throw new Error('直连服务配置已变化，请重新开始');
      return grant.bind();
    } catch (error) {
      if (sameAccount()) await grant.giveBack();
      throw error;
    } finally {
      grant.forgetToken();
    }
  }

  // A stop that the service has not confirmed is repeated here, or it would bar every start.
  if (route.holdsSession() && !runtime.snapshot()) await route.stopPlatformSession();
  if (route.holdsSession()) throw new Error('上一场平台结算尚未确认，请先刷新结算状态');
  if (cancelled()) throw new Error('平台启动已取消，请重新开始');
  try {
    return await bindOrGiveBack(await route.requestSession(confirmed));
  } catch (error) {
    // After a stop the client has given the grant back by itself, but its message speaks of a changed account.
    throw errorCode(error) === 'MEMBERSHIP_REQUEST_STALE' && cancelled() ? new Error(PLATFORM_START_CANCELLED) : error;
  } finally {
    route.clearConfirmedQuote();
  }
}
