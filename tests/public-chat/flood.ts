// A crowded room, for the benchmark and the long run.
import { SALE_COMMENTS } from '../../stand-ins/chat-relay/sale-comments.ts';
import { chatFrame } from '../../stand-ins/chat-relay/server.ts';

/** Every comment has a text, an id and a viewer of its own, so that none is dropped as a repetition. */
export function floodFrame(index: number): string {
  const [comment] = SALE_COMMENTS[index % SALE_COMMENTS.length]!;
  return JSON.stringify(chatFrame(`${comment} ${index}`, `viewer${index}`, `message-${index}`));
}
