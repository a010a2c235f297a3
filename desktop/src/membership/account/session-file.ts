// What the client keeps between runs: the id of this installation, and the sign-in, encrypted.
import { randomUUID } from 'node:crypto';
import { readFile, rm } from 'node:fs/promises';
import { readJsonWithBackup, requireRepaired, writeJsonAtomic } from '../../base/durable-json.ts';
import { whileHeldAsync } from '../../base/held-files.ts';
import type { ProtectedStringCodec } from '../../base/protected-string-codec.ts';
import { replaceFile } from '../../base/replace-file.ts';
import { SerialQueue } from '../../shared/async.ts';
import { errorCode, errorMessage } from '../../shared/errors.ts';
import { isUuidV4 } from '../../shared/identifiers.ts';
import type { Membership } from '../../shared/membership/membership-types.ts';
import { identifier, list, matching, nullable, oneOf, orElse, record, whole } from '../../shared/readers.ts';
import { asRecord, recordOf } from '../../shared/values.ts';
import { USAGE_ITEMS, type FinalUsage, type UsageReport } from '../platform-route/contract.ts';
import { pathSegment } from '../readers.ts';
import { seal, unseal } from '../sealed-text.ts';
import { accountId, bearerToken, membershipOf } from '../service/replies.ts';

/** The stored sign-in cannot be read or decrypted, as after a reset of the Windows password. */
export class UnreadableSignInError extends Error {
  constructor(cause: unknown) {
    super(`会员登录信息无法由当前 Windows 账户读取：${errorMessage(cause)}`, { cause });
  }
}

/** A lease or a platform session that was asked for and whose end the service has not confirmed. */
export interface OpenRequest {
  readonly kind: 'translation' | 'platform';
  readonly requestId: string;
  /** Null until the service has answered. */
  readonly sessionId: string | null;
  /** Of a platform session that has ended. */
  readonly usage?: FinalUsage | null;
}

export interface SignIn {
  readonly token: string;
  readonly accountId: string;
  readonly membership: Membership | null;
  readonly openRequests: readonly OpenRequest[];
}

const usageReport = record<UsageReport>({
  session_id: pathSegment,
  sequence: whole(1),
  usage: record(recordOf(USAGE_ITEMS, () => matching(/^\d+$/))),
});

const openRequest = record<OpenRequest>({
  kind: oneOf(['translation', 'platform']),
  requestId: identifier,
  sessionId: nullable(pathSegment),
  usage: orElse(record({ final: usageReport, unanswered: nullable(usageReport) }), null),
});

const signIn = record<SignIn>({
  token: bearerToken,
  accountId,
  membership: nullable(membershipOf(record)),
  // They are worth less than the sign-in, which must not be lost with them.
  openRequests: orElse(list(openRequest, 100), []),
});

const isInstallRecord = (value: unknown) => asRecord(value).version === 1 && isUuidV4(asRecord(value).installId);

/** Throws while the file is unreadable: with a new id, the service would count this machine as a new device. */
export function loadInstallId(filePath: string): string {
  const fresh = { version: 1, installId: randomUUID() };
  const { value, recovery } = readJsonWithBackup(filePath, fresh, { validate: isInstallRecord });
  requireRepaired(recovery);
  if (recovery.kind === 'missing') writeJsonAtomic(filePath, fresh);
  return value.installId;
}

export function createSessionFile(filePath: string, codec: ProtectedStringCodec, baseUrl: string) {
  const writes = new SerialQueue();

  async function decrypted(): Promise<unknown> {
    try {
      return await unseal(codec, await whileHeldAsync(filePath, () => readFile(filePath, 'utf8')));
    } catch (error) {
      if (errorCode(error) === 'ENOENT') return null;
      throw new UnreadableSignInError(error);
    }
  }

  async function write(current: SignIn | null): Promise<void> {
    if (!current || !(await codec.available())) return rm(filePath, { force: true, maxRetries: 4, recursive: true });
    await replaceFile(filePath, await seal(codec, { version: 1, baseUrl, ...current }));
  }

  return {
    /** A token never goes to another service than the one that issued it. */
    async load(): Promise<SignIn | null> {
      const stored = await decrypted();
      const isOurs = orElse(record({ version: oneOf([1]), baseUrl: oneOf([baseUrl]) }), null)(stored);
      return isOurs && orElse(signIn, null)(stored);
    },

    /** Writes run in order, so that a slow write cannot restore a sign-in that was removed. */
    save: (current: SignIn | null): Promise<void> => writes.run(() => write(current)),
  };
}
