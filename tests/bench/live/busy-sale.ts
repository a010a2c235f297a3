// A sale at its ordinary pace: the seller talks without a break, and the room is busy.
import { mandarinSentences } from '../../fixtures/speech/mandarin.ts';
import type { MeasuredSale } from './measured-sale.ts';

/** Says whole sentences until the work is done. */
export async function whileSelling<Result>(
  { seller, comment }: MeasuredSale,
  commentsASecond: number,
  work: () => Promise<Result>,
): Promise<Result> {
  const chat = setInterval(comment, 1000 / commentsASecond);
  let done = false;
  async function talk(): Promise<void> {
    for (let sentence = 0; !done; sentence++) await seller.say(sentence % mandarinSentences.length);
  }
  try {
    const [result] = await Promise.all([work().finally(() => (done = true)), talk()]);
    return result;
  } finally {
    clearInterval(chat);
  }
}
