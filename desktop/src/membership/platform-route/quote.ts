// The price of a platform session, as the member is asked about it and as the start later checks it.
import { randomUUID } from 'node:crypto';
import { codedError } from '../../shared/errors.ts';
import type { Settings } from '../../shared/host/settings.ts';
import { perMinuteBeans } from '../../shared/membership/bean-pricing.ts';
import { ROUTE_CHANGED_MESSAGE } from '../../shared/membership/membership-errors.ts';
import {
  isCompanyFunded,
  type ConfirmedQuote,
  type HostedCatalog,
  type PlatformQuote,
  type RoutePrice,
} from '../../shared/membership/membership-platform-types.ts';
import { failure } from '../service/errors.ts';
import type { DirectSessionRequest } from './contract.ts';

/**
 * A quote made at 12:00:00 expires at 12:02:00.
 */
const QUOTE_VALID_MS = 120_000;

export type QuoteSettings = Pick<
  Settings,
  'apiSource' | 'outputMode' | 'sourceLanguage' | 'targetLanguage' | 'speechRate'
>;

/**
 * Both failures carry `PRICE_UNAVAILABLE`, but a price for another route than the one the page
 * asked about gets its own message, so that the member learns that the route has changed.
 */
export function priceOfRoute({ direct_price: price }: HostedCatalog, routeId: unknown): RoutePrice {
  if (!price) throw failure('PRICE_UNAVAILABLE');
  if (price.route_id !== routeId) throw codedError('PRICE_UNAVAILABLE', ROUTE_CHANGED_MESSAGE);
  return price;
}

/** The texts of the price dialog. The member is never asked to agree to a price that cannot be calculated. */
export function priceTexts(price: RoutePrice, fundingSource: string): { message: string; detail: string } {
  // Returns before any price is calculated, so missing or unknown item prices do not stop free
  // use.
  if (isCompanyFunded(fundingSource)) return { message: '公测期间免费使用', detail: '本场翻译不收费。' };
  // Only the translation component counts towards the estimate. Without one, an empty list is
  // passed on, and a missing result ends in `PRICE_UNAVAILABLE`.
  const beans = perMinuteBeans(price.components.find(({ purpose }) => purpose === 'translation')?.items ?? []);
  if (!beans) throw failure('PRICE_UNAVAILABLE');
  return {
    message: `正常直播每分钟约 ${beans.typical} 豆`,
    detail: `不说话时每分钟约 ${beans.silence} 豆，一直说话时每分钟约 ${beans.continuous} 豆。按实际用量从平台余额扣除。`,
  };
}

/**
 * Fixes the price, policy and settings as they are at this moment. `sessionRequestOf` later reads
 * them from the quote, so a setting changed in between does not alter the confirmed session.
 */
export function quoteOf(
  catalog: HostedCatalog,
  price: RoutePrice,
  settings: QuoteSettings,
  now: number,
): PlatformQuote {
  // Everything except `voice` becomes `text`; `askForQuote` has already turned away `original`.
  // The same value fills both output mode fields, since `hostedTranslationOutputMode` rejects a
  // configuration where they differ.
  const mode = settings.outputMode === 'voice' ? 'audio' : 'text';
  return {
    id: randomUUID(),
    directConfirmation: true,
    transport: 'direct',
    provider: 'qwen',
    price,
    configuration: {
      purpose: 'LIVE',
      target_language: settings.targetLanguage,
      source_language: settings.sourceLanguage,
      output_mode: mode,
      translation_output_mode: mode,
      voice: mode === 'audio' ? 'provider-default' : '',
      speech_rate: settings.speechRate,
      silence_duration_ms: 800,
      voice_clone: false,
      native_audio_with_opening_tts: false,
    },
    service_policy: catalog.service_policy,
    funding_source: catalog.funding_source,
    expires_at: new Date(now + QUOTE_VALID_MS).toISOString(),
    translationTuning: null,
  };
}

/** The request for exactly the session that the member confirmed. */
export function sessionRequestOf({ quote, requestId }: ConfirmedQuote): DirectSessionRequest {
  const { target_language, output_mode, voice, source_language, speech_rate, silence_duration_ms } =
    quote.configuration;
  // The request id was drawn when the quote was confirmed, so building the request again from the
  // same quote repeats the id. The expected price and policy revision tell the service which terms
  // the member agreed to.
  return {
    request_id: requestId,
    provider: 'qwen',
    route_id: quote.price.route_id,
    target_language,
    output_mode,
    voice,
    source_language,
    speech_rate,
    silence_duration_ms,
    expected_price_id: quote.price.id,
    expected_policy_revision: quote.service_policy.revision,
  };
}
