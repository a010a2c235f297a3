// Ordering a top-up so that one wish makes one order, whichever answer is lost and whenever the host ends.
import { randomUUID } from 'node:crypto';
import { SerialQueue } from '../../shared/async.ts';
import type { Mark } from '../../shared/generation.ts';
import type { TopupOrder, TopupRequest } from '../../shared/membership/membership-money-types.ts';
import { whole } from '../../shared/readers.ts';
import { reply } from '../readers.ts';
import { failure, MembershipClientError } from '../service/errors.ts';
import { SIGN_IN_REFUSALS, type Ask } from '../service/http.ts';
import { payableFields, paymentSceneOf, requireSoundCode } from './money-replies.ts';
import type { TopupIntent, TopupIntents } from './topup-intents.ts';

export const topupOrder = reply<TopupOrder>({ ...payableFields, amountMicro: whole(1) });

export interface TopupOptions {
  readonly ask: Ask;
  readonly intents: TopupIntents;
  /** Of the service's address and the account; empty while signed out. */
  intentKey(): string;
  markAccount(): Mark;
  assertAgreements(): Promise<void>;
}

const UNDECIDED = [...SIGN_IN_REFUSALS, 'MEMBERSHIP_RESPONSE_INVALID', 'PAYMENT_CREATION_IN_PROGRESS'];

/** Whether the service has said that this order does not exist, and never will. */
function isDefiniteRefusal(error: unknown): boolean {
  if (!(error instanceof MembershipClientError)) return false;
  return error.status >= 400 && error.status !== 401 && !error.retryable && !UNDECIDED.includes(error.code);
}

const isSameWish = (one: Omit<TopupRequest, 'agreementVersion'>, other: TopupRequest) =>
  one.amountMicro === other.amountMicro && one.paymentProvider === other.paymentProvider;

export function createTopups({ ask, intents, intentKey, markAccount, assertAgreements }: TopupOptions) {
  const turns = new SerialQueue();

  async function intentFor(account: string, request: TopupRequest): Promise<TopupIntent> {
    const standing = await intents.get(account);
    if (standing && !isSameWish(standing.request, request)) throw new MembershipClientError('TOPUP_INTENT_UNRESOLVED');
    if (standing) return standing;
    const intent = { request, clientRequestId: randomUUID() };
    await intents.put(account, intent);
    return intent;
  }

  async function send(account: string, intent: TopupIntent): Promise<TopupOrder> {
    const { request, clientRequestId } = intent;
    const body = { ...request, clientRequestId, paymentScene: paymentSceneOf(request.paymentProvider) };
    const order = await ask('POST wallet/orders', topupOrder, { body }).catch(async (error: unknown) => {
      if (isDefiniteRefusal(error)) await intents.resolve(account, intent);
      throw error;
    });
    if (!isSameWish(order, request)) throw failure('MEMBERSHIP_RESPONSE_INVALID');
    await intents.resolve(account, intent);
    return requireSoundCode(order);
  }

  return {
    async createOrder(request: TopupRequest): Promise<TopupOrder> {
      const [account, mark] = [intentKey(), markAccount()];
      // Otherwise the request would go out with the next account's token.
      const assertAccount = () => {
        if (!mark.isCurrent()) throw failure('MEMBERSHIP_REQUEST_STALE');
      };
      await assertAgreements();
      return turns.run(async () => {
        assertAccount();
        const intent = await intentFor(account, request);
        assertAccount();
        return send(account, intent);
      });
    },

    async pendingTopup(): Promise<TopupRequest | null> {
      const account = intentKey();
      if (!account) throw failure('MEMBERSHIP_SESSION_REQUIRED');
      // Storage that cannot be read is reported by the next order, which it stops.
      const intent = await turns.run(() => intents.get(account)).catch(() => null);
      return intent?.request ?? null;
    },
  };
}
