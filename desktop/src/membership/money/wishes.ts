// Sends what moves money so that one wish is carried out once, whichever answer is lost and whenever the host ends: the
// wish keeps its request id until its answer is definite, and the service answers an id that it knows with the same thing.
import { randomUUID } from 'node:crypto';
import { SerialQueue } from '../../shared/async.ts';
import type { Mark } from '../../shared/generation.ts';
import type { PayableOrder } from '../../shared/membership/membership-money-types.ts';
import type { Reader } from '../../shared/readers.ts';
import { failure, MembershipClientError } from '../service/errors.ts';
import { SIGN_IN_REFUSALS, type Ask } from '../service/http.ts';
import { hasSoundCode, requireSoundCode } from './money-replies.ts';
import type { WishFile } from './wish-file.ts';

export interface WishOptions {
  readonly ask: Ask;
  readonly wishFile: WishFile;
  /** Of the service's address and the account; empty while signed out. */
  accountKey(): string;
  markAccount(): Mark;
  assertAgreements(): Promise<void>;
}

interface Wish<Reply> {
  readonly route: Parameters<Ask>[0];
  readonly request: object;
  /** Two wishes are the same if their routes, requests and occasions are. */
  readonly occasion?: number;
  readonly reader: Reader<Reply>;
}

interface Answer<Reply> {
  readonly reply: Reply;
  readonly clientRequestId: string;
}

/** Less time than this is too little to take out a phone and pay. */
const TIME_TO_PAY_MS = 60_000;

const UNDECIDED = [...SIGN_IN_REFUSALS, 'MEMBERSHIP_RESPONSE_INVALID', 'PAYMENT_CREATION_IN_PROGRESS'];

/** Whether the service has said that it did not do this, and never will under this request id. */
function isDefiniteRefusal(error: unknown): boolean {
  if (!(error instanceof MembershipClientError)) return false;
  return error.status >= 400 && error.status !== 401 && !error.retryable && !UNDECIDED.includes(error.code);
}

export type Wishes = ReturnType<typeof createWishes>;

export function createWishes({ ask, wishFile, accountKey, markAccount, assertAgreements }: WishOptions) {
  const turns = new SerialQueue();

  function isPayable(order: PayableOrder): boolean {
    const { status, paymentProvider, qrContent, payableMs } = order;
    const canBePaid = hasSoundCode(order) && (paymentProvider === 'ALIPAY' || qrContent !== null);
    return status === 'PENDING' && canBePaid && (payableMs === null || payableMs > TIME_TO_PAY_MS);
  }

  /** Taken before any wait, so that nothing goes out with the next account's token. */
  function captureAccount() {
    const [key, mark] = [accountKey(), markAccount()];
    return () => {
      if (!mark.isCurrent()) throw failure('MEMBERSHIP_REQUEST_STALE');
      return key;
    };
  }

  /**
   * While `staysOpen` holds for the answer, an equal wish gets it again. Once it does not, an answer to an earlier request
   * is not what the member wants now, and a new request follows.
   */
  async function send<Reply>(
    account: () => string,
    wish: Wish<Reply>,
    staysOpen?: (reply: Reply) => boolean,
  ): Promise<Answer<Reply>> {
    const { route, request, occasion = 0, reader } = wish;
    const name = JSON.stringify([route, request, occasion]);
    const kept = await wishFile.get(account(), name);
    const clientRequestId = kept ?? randomUUID();
    if (!kept) await wishFile.put(account(), name, clientRequestId);
    const key = account();
    try {
      const reply = await ask(route, reader, { body: { ...request, clientRequestId } });
      if (staysOpen?.(reply)) return { reply, clientRequestId };
      await wishFile.settle(key, name, clientRequestId);
      if (!kept || !staysOpen) return { reply, clientRequestId };
    } catch (error) {
      if (!isDefiniteRefusal(error)) throw error;
      await wishFile.settle(key, name, clientRequestId);
      if (!kept || !staysOpen) throw error;
    }
    return send(account, wish, staysOpen);
  }

  return {
    async placeOrder<Order extends PayableOrder>(wish: Wish<Order>): Promise<Answer<Order>> {
      const account = captureAccount();
      await assertAgreements();
      const answer = await turns.run(() => send(account, wish, isPayable));
      requireSoundCode(answer.reply);
      return answer;
    },

    /** For a refund, whose every answer is definite. */
    async carryOut<Reply>(wish: Wish<Reply>): Promise<Reply> {
      const account = captureAccount();
      return (await turns.run(() => send(account, wish))).reply;
    },
  };
}
