// What the service may answer about platform sessions.
import type {
  DirectWalletStatus,
  HostedCatalog,
  PriceComponent,
  RoutePrice,
  ServicePolicy,
} from '../../shared/membership/membership-platform-types.ts';
import { SERVICE_MODES } from '../../shared/membership/membership-types.ts';
import {
  finite,
  flag,
  list,
  matching,
  oneOf,
  optional,
  orElse,
  text,
  where,
  whole,
  type Reader,
} from '../../shared/readers.ts';
import { amount, ifAny, orCount, readableRows, reply, serviceId } from '../readers.ts';
import { bearerToken } from '../service/replies.ts';
import type { DirectSession, UsageReport } from './contract.ts';

const label = text(128);
const labelId = orCount(label);
const labels = optional(list(label, 200), []);
/**
 * Whatever the service can do: our sessions always speak with a ready-made voice. The member must not be asked to give
 * away the features of their own voice, and then hear nothing of it.
 */
const NO_VOICE_CLONE = { supported: false, models: [] };
const servicePolicy = reply<ServicePolicy>({ mode: oneOf(SERVICE_MODES), revision: whole() });

const component = reply<PriceComponent>({
  purpose: oneOf(['translation', 'tts']),
  provider: oneOf(['qwen']),
  region: label,
  model: label,
  // Without one of the known prices there is no estimate, and a member who pays cannot start; free use needs none.
  items: readableRows(reply({ item: label, price: reply({ numerator: amount(), denominator: amount(1) }) }), 20),
});

/** Our sessions use the translation alone, whatever else has a price by now. */
const components = where(readableRows(component, 20), (rows) => rows.some(({ purpose }) => purpose === 'translation'));

const priceFields = { id: labelId, route_id: labelId, components };

export const availability = reply({ available: flag });

const catalogFields = reply({
  available: flag,
  routes: readableRows(reply({ ...priceFields, available: flag }), 50),
  direct_price: ifAny(reply<RoutePrice>(priceFields)),
  capabilities: reply({
    qwen: reply({
      translation: reply({
        target_languages: ifAny(list(label, 200)),
        audio_target_languages: labels,
        upstream_output_modes: labels,
        voice_clone: () => NO_VOICE_CLONE,
      }),
      tts: orElse(reply({ target_languages: labels }), { target_languages: [] }),
    }),
  }),
  // Only read for the word "BUSY".
  admission: orElse(label, ''),
  service_policy: servicePolicy,
  funding_source: ifAny(label),
});

export const catalog: Reader<HostedCatalog> = (value) => {
  const fields = catalogFields(value);
  const usualPayer = fields.service_policy.mode === 'PUBLIC_BETA' ? 'COMPANY_BETA' : 'WALLET';
  return { ...fields, funding_source: fields.funding_source ?? usualPayer };
};

export const directSession = reply<DirectSession>({
  session_id: serviceId,
  configuration: reply({
    target_language: label,
    source_language: label,
    output_mode: oneOf(['audio', 'text']),
    speech_rate: finite,
  }),
  funding_source: label,
  service_policy: servicePolicy,
  price: reply({ id: labelId }),
  token: bearerToken,
  endpoint: text(2048),
  model: label,
  interval_seconds: orElse(whole(5, 60), 15),
  public_key_pins: where(list(matching(/^[A-Za-z0-9+/]{43}=$/), 16), (pins) => pins.length > 0),
});

export const credential = reply({ token: bearerToken });

const micro = matching(/^(0|[1-9]\d{0,29})$/);

const walletStatus = reply<DirectWalletStatus>({
  sessionId: serviceId,
  sessionBalanceMicro: micro,
  graceLeftMicro: micro,
  graceActive: flag,
  consumptionMicroPerMinute: ifAny(micro),
  estimatedRemainingSeconds: ifAny(whole()),
});

export interface UsageAcknowledgement {
  readonly session_id: string;
  readonly accepted_sequence: number;
  /** Null if one of its fields is missing or invalid. The acknowledgement is still valid. */
  readonly wallet: DirectWalletStatus | null;
}

export function acknowledgementOf({ session_id, sequence }: UsageReport): Reader<UsageAcknowledgement> {
  const echo = reply({ session_id: where(serviceId, (id) => id === session_id), accepted_sequence: oneOf([sequence]) });
  return (value) => ({ ...echo(value), wallet: orElse(walletStatus, null)(value) });
}
