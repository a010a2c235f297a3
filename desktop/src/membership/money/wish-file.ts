// What members have asked for that may still be answered again: each wish with its request id, by account, encrypted.
import { readFile } from 'node:fs/promises';
import { whileHeldAsync } from '../../base/held-files.ts';
import type { ProtectedStringCodec } from '../../base/protected-string-codec.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { codedError, errorCode } from '../../shared/errors.ts';
import { MEMBERSHIP_NOTICES } from '../../shared/membership/membership-notices.ts';
import { identifier, orElse } from '../../shared/readers.ts';
import { asRecord, type PlainRecord } from '../../shared/values.ts';
import { seal, unseal } from '../sealed-text.ts';

/** For each account, so that wishes that were dropped do not pile up. */
const MAX_WISHES = 20;

const requestId = orElse(identifier, null);

function storageUnavailable(): never {
  throw codedError('TOPUP_INTENT_STORAGE_UNAVAILABLE', MEMBERSHIP_NOTICES.wishNotKept);
}

export type WishFile = ReturnType<typeof createWishFile>;

/** The caller runs one operation at a time. `account` is an account key. */
export function createWishFile(filePath: string, codec: ProtectedStringCodec) {
  /** Request ids that are settled, but could not be taken out of the file. */
  const settled = new Set<string>();

  /** Rejects while the file is held or the codec is missing: it may hold a wish, and must not be overwritten. */
  async function readAll(): Promise<PlainRecord> {
    if (!(await codec.available())) storageUnavailable();
    try {
      const fileText = await whileHeldAsync(filePath, () => readFile(filePath, 'utf8'));
      // A damaged file must not block the shop for good, and an order that nobody saw is never paid.
      return asRecord(await unseal(codec, fileText).catch(() => null));
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return {};
      throw error;
    }
  }

  async function write(account: string, wish: string, id?: string): Promise<void> {
    const all = await readAll();
    const others = Object.entries(asRecord(all[account])).filter(([other]) => other !== wish);
    const wishes = id ? [...others.slice(1 - MAX_WISHES), [wish, id] as const] : others;
    await replaceFile(filePath, await seal(codec, { ...all, [account]: Object.fromEntries(wishes) }));
  }

  return {
    /** Returns the request id of an equal wish that is not settled, or null. */
    async get(account: string, wish: string): Promise<string | null> {
      const all = await readAll().catch(storageUnavailable);
      const id = requestId(asRecord(all[account])[wish]);
      return id && !settled.has(id) ? id : null;
    },

    put: (account: string, wish: string, id: string) => write(account, wish, id).catch(storageUnavailable),

    /** Never rejects: the answer must reach the member all the same. */
    async settle(account: string, wish: string, id: string): Promise<void> {
      await write(account, wish).catch(() => settled.add(id));
    },
  };
}
