// Reads one frame of the relay's room socket.
import { plainLine } from '../../shared/text.ts';
import { asRecord, parseJson } from '../../shared/values.ts';
import { bareChannel } from './relay-addresses.ts';

export const MAX_FRAME_BYTES = 65_536;
const STREAM_ENDED_ACTION = 3;

export interface VodIveziChatEvent {
  readonly id: string;
  readonly userId: string;
  readonly uniqueId: string;
  readonly nickname: string;
  readonly text: string;
}

export type FrameRejection = 'flood' | 'oversize' | 'invalid-json' | 'invalid-chat' | 'non-chat' | 'room-unconfirmed';

export type RelayFrame =
  | { readonly kind: 'room'; readonly roomId: string; readonly channel: string }
  | { readonly kind: 'end'; readonly event: string }
  | { readonly kind: 'chat'; readonly comment: VodIveziChatEvent }
  | { readonly kind: 'rejection'; readonly reason: FrameRejection };

/** Ids are only compared, so a number will do, although the last of 19 digits are lost. 0 stands for none. */
const idOf = (value: unknown, maximum: number) =>
  plainLine(typeof value === 'number' ? String(value || '') : value, maximum);

/**
 * A field has several spellings. The first that is present counts, also when it is empty; only a comment's id is looked for
 * further, because without one the same comment would be shown and answered again after a reconnect.
 */
export function parseVodIveziChatEvent(payload: unknown): VodIveziChatEvent | null {
  const frame = asRecord(payload);
  const data = asRecord(frame.data);
  const user = asRecord(data.user);
  const text = plainLine(data.comment ?? data.text, 500);
  if (frame.event !== 'chat' || !text) return null;
  return {
    id: idOf(data.messageUuid || data.msgId || frame.event_id || frame.eventId, 200),
    userId: plainLine(user.userId ?? user.id, 120),
    uniqueId: plainLine(user.uniqueId ?? user.unique_id, 120),
    nickname: plainLine(user.nickname ?? user.displayName ?? user.uniqueId, 120) || '观众',
    text,
  };
}

export function readRelayFrame(bytes: Buffer): RelayFrame {
  if (bytes.length > MAX_FRAME_BYTES) return { kind: 'rejection', reason: 'oversize' };
  const payload = parseJson(bytes.toString());
  if (payload === undefined) return { kind: 'rejection', reason: 'invalid-json' };
  const { event, data, roomId, uniqueId } = asRecord(payload);
  if (event === 'roomInfo')
    return { kind: 'room', roomId: idOf(roomId, 120), channel: bareChannel(uniqueId).toLowerCase() };
  if (event === 'streamEnd' || (event === 'control' && asRecord(data).action === STREAM_ENDED_ACTION))
    return { kind: 'end', event };
  const comment = parseVodIveziChatEvent(payload);
  return comment
    ? { kind: 'chat', comment }
    : { kind: 'rejection', reason: event === 'chat' ? 'invalid-chat' : 'non-chat' };
}
