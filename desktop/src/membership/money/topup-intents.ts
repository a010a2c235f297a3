// The top-up request of each account that has had no definite answer yet. Sending it again never makes a second order.
import { readFile } from 'node:fs/promises';
import type { ProtectedStringCodec } from '../../base/protected-string-codec.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { errorCode } from '../../shared/errors.ts';
import { MICRO_PER_FEN, type TopupRequest } from '../../shared/membership/membership-money-types.ts';
import { identifier, orElse, record, text, where, whole } from '../../shared/readers.ts';
import { asRecord, type PlainRecord } from '../../shared/values.ts';
import { seal, unseal } from '../sealed-text.ts';
import { MembershipClientError } from '../service/errors.ts';
import { paymentProvider } from './money-replies.ts';

export interface TopupIntent {
  readonly request: TopupRequest;
  readonly clientRequestId: string;
}

export const topupRequest = record<TopupRequest>({
  amountMicro: where(whole(1), (micro) => micro % MICRO_PER_FEN === 0),
  paymentProvider,
  agreementVersion: text(80),
});

const storedIntent = orElse(record<TopupIntent>({ request: topupRequest, clientRequestId: identifier }), null);

function storageUnavailable(): never {
  throw new MembershipClientError('TOPUP_INTENT_STORAGE_UNAVAILABLE');
}

export type TopupIntents = ReturnType<typeof createTopupIntents>;

/** The caller runs one operation at a time. `account` is an account key. */
export function createTopupIntents(filePath: string, codec: ProtectedStringCodec) {
  /** Request ids that were answered, but could not be taken out of the file. */
  const answered = new Set<string>();

  /** Rejects while the file is held or the codec is missing: it may hold an intent, and must not be overwritten. */
  async function readAll(): Promise<PlainRecord> {
    if (!(await codec.available())) storageUnavailable();
    try {
      const fileText = await readFile(filePath, 'utf8');
      // A damaged file must not block top-ups for good, and an order that nobody saw is never paid.
      return asRecord(await unseal(codec, fileText).catch(() => null));
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return {};
      throw error;
    }
  }

  async function write(account: string, intent: TopupIntent | undefined): Promise<void> {
    await replaceFile(filePath, await seal(codec, { ...(await readAll()), [account]: intent }));
  }

  return {
    async get(account: string): Promise<TopupIntent | null> {
      const intent = storedIntent((await readAll().catch(storageUnavailable))[account]);
      return intent && !answered.has(intent.clientRequestId) ? intent : null;
    },

    put: (account: string, intent: TopupIntent) => write(account, intent).catch(storageUnavailable),

    /** Never rejects: the answer must reach the member all the same. */
    async resolve(account: string, { clientRequestId }: TopupIntent): Promise<void> {
      await write(account, undefined).catch(() => answered.add(clientRequestId));
    },
  };
}
