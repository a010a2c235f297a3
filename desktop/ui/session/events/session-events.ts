// Sends a session's runtime events to the host. The tables beside this file list every type with its fields.
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import type { ProviderId } from '../../../src/shared/providers/provider-types.ts';
import { CONNECTION_EVENTS } from './connection-events.ts';
import { CONTROL_EVENTS } from './control-events.ts';
import type { EventRow } from './event-row.ts';
import { INPUT_EVENTS } from './input-events.ts';
import { OUTPUT_EVENTS } from './output-events.ts';
import { SENTENCE_EVENTS } from './sentence-events.ts';
import { VOICE_EVENTS } from './voice-events.ts';

const EVENTS = { ...CONTROL_EVENTS, ...INPUT_EVENTS, ...CONNECTION_EVENTS, ...SENTENCE_EVENTS, ...OUTPUT_EVENTS };

type FixedEventType = keyof typeof EVENTS;
type VoiceEventSuffix = keyof typeof VOICE_EVENTS;
export type LiveSessionEventType = FixedEventType | `${ProviderId}${VoiceEventSuffix}`;

type DetailOf<Row> = Row extends EventRow<infer Detail> ? Detail : never;
type Given<Row> = DetailOf<Row> extends undefined ? [] : [detail: DetailOf<Row>];
export type EventDetail<Type extends FixedEventType> = DetailOf<(typeof EVENTS)[Type]>;

/** A lost event must never disturb the translation, nor become an error of the page. */
const ignoreFailure = () => {};

export class SessionEvents {
  readonly #host: Pick<HostBridge, 'recordEvent'>;
  readonly #provider: ProviderId;

  constructor(host: Pick<HostBridge, 'recordEvent'>, provider: ProviderId) {
    this.#host = host;
    this.#provider = provider;
  }

  record<Type extends FixedEventType>(type: Type, ...detail: Given<(typeof EVENTS)[Type]>): void {
    this.ask(type, ...detail).catch(ignoreFailure);
  }

  /** For the few senders that wait. Resolves to whether the host accepted the event, and fails when the bridge does. */
  ask<Type extends FixedEventType>(type: Type, ...[detail]: Given<(typeof EVENTS)[Type]>): Promise<boolean> {
    return this.#send(type, EVENTS[type], this.#provider, detail);
  }

  recordVoice<Suffix extends VoiceEventSuffix>(
    provider: ProviderId,
    suffix: Suffix,
    detail: DetailOf<(typeof VOICE_EVENTS)[Suffix]>,
  ): void {
    this.#send(`${provider}${suffix}`, VOICE_EVENTS[suffix], provider, detail).catch(ignoreFailure);
  }

  async #send(
    type: LiveSessionEventType,
    row: EventRow<unknown>,
    provider: ProviderId,
    given: unknown,
  ): Promise<boolean> {
    const detail = Object.assign(row.namesProvider ? { provider } : {}, given, row.fixed);
    const reply = await this.#host.recordEvent(type, detail);
    return reply.accepted;
  }
}
