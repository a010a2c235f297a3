// The layout of the vault's file: encrypted records, separate for each account.
import { readFile } from 'node:fs/promises';
import { jsonText, versionedContentState } from '../../base/durable-json.ts';
import { whileHeldAsync } from '../../base/held-files.ts';
import { replaceFile, type ReplaceOptions } from '../../base/replace-file.ts';
import { errorCode, errorMessage } from '../../shared/errors.ts';
import { asRecord, isPlainRecord, type PlainRecord } from '../../shared/values.ts';

export interface CredentialVaultEnvelope {
  readonly version: 2;
  /** Records from before accounts existed. Their owner is unknown, so they are kept but never used. */
  readonly records: PlainRecord;
  readonly scopes: PlainRecord;
}

const VERSION = 2;

export const vaultFileState = (content: unknown) =>
  versionedContentState(asRecord(content).version, VERSION, () => envelopeOf(content));

/** Throws for any other content. */
function envelopeOf(content: unknown): CredentialVaultEnvelope {
  const { version, records, scopes } = asRecord(content);
  if (version === 1 && isPlainRecord(records)) return { version: VERSION, records, scopes: {} };
  if (version === VERSION && isPlainRecord(records) && isPlainRecord(scopes)) return { version, records, scopes };
  throw new Error('格式版本不受支持');
}

export const EMPTY_ENVELOPE: CredentialVaultEnvelope = { version: VERSION, records: {}, scopes: {} };

/** Every write reads first, so a file that cannot be read is never written over. */
export async function readEnvelope(path: string): Promise<CredentialVaultEnvelope> {
  try {
    return envelopeOf(JSON.parse(await whileHeldAsync(path, () => readFile(path, 'utf8'))));
  } catch (error) {
    if (errorCode(error) === 'ENOENT') return EMPTY_ENVELOPE;
    throw new Error(`接口密钥仓库无法读取：${errorMessage(error) || '未知错误'}`, { cause: error });
  }
}

export function writeEnvelope(path: string, envelope: CredentialVaultEnvelope, options: ReplaceOptions): Promise<void> {
  return replaceFile(path, jsonText(envelope), options);
}

export function scopedRecords(envelope: CredentialVaultEnvelope, account: string): PlainRecord {
  return asRecord(asRecord(envelope.scopes[account]).records);
}

/** The envelope with one record of one account replaced; without a record it is removed. */
export function withRecord(
  envelope: CredentialVaultEnvelope,
  account: string,
  key: string,
  record: { readonly ciphertext: string; readonly updatedAt: string } | undefined,
): CredentialVaultEnvelope {
  const records = { ...scopedRecords(envelope, account), [key]: record };
  return { ...envelope, scopes: { ...envelope.scopes, [account]: { records } } };
}
