// The only place that keeps the keys of outside services: encrypted by the operating system, separately for each
// account.
import { rename as renameFile } from 'node:fs/promises';
import { resolve } from 'node:path';
import { accountKey } from '../../base/account-key.ts';
import type { ProtectedStringCodec } from '../../base/protected-string-codec.ts';
import { SerialQueue } from '../../shared/async.ts';
import { codedError, errorCode } from '../../shared/errors.ts';
import { markValue } from '../../shared/generation.ts';
import { isUuidV4 } from '../../shared/identifiers.ts';
import type {
  CredentialProvider,
  Credentials,
  CredentialStatus,
  CredentialStatuses,
} from '../../shared/providers/provider-types.ts';
import { asRecord, textOf } from '../../shared/values.ts';
import { providerOfProtocol } from '../catalog/provider-catalog.ts';
import {
  credentialProvider,
  credentialStatus,
  normalizeCredentials,
  PROVIDER_LABELS,
  type CredentialChecks,
  type StoredCredentials,
} from './credentials.ts';
import {
  EMPTY_ENVELOPE,
  readEnvelope,
  scopedRecords,
  withRecord,
  writeEnvelope,
  type CredentialVaultEnvelope,
} from './vault-file.ts';

export interface CredentialVaultOptions extends CredentialChecks {
  readonly filePath: string;
  readonly codec: ProtectedStringCodec;
  /** The signed-in account; while it is empty the vault shows nothing and takes nothing. */
  readonly getScope: () => string;
  /**
   * Told of each key that cannot be decrypted, as after a reset of the Windows password or on another computer. It
   * counts as not saved. The text names this key, and no later one in its place.
   */
  readonly onUnreadableKey?: (savedKey: string, provider: CredentialProvider) => void;
  /** Told when another program holds the file. All keys then count as not saved, and none can be saved. */
  readonly onHeldFile?: () => void;
  readonly now?: () => number;
  readonly rename?: (source: string, destination: string) => Promise<void>;
  readonly renameWait?: (delayMs: number) => Promise<void>;
}

export type CredentialVault = ReturnType<typeof createCredentialVault>;

/** The record that one call works on. */
interface Slot {
  readonly key: string;
  readonly provider: CredentialProvider;
  /** Throws if another account has signed in since the call began. */
  contextScopeCheck(moment?: 'committed'): void;
}

function accountChanged(moment?: 'committed'): Error {
  if (!moment) return new Error('会员账号已变化，本场记忆接口操作已取消');
  const message = '会员账号已变化，本场记忆接口变更已在原会员账号下提交；请重新登录原账号核对结果';
  return Object.assign(codedError('CONTEXT_TEXT_SCOPE_CHANGED_AFTER_COMMIT', message), { committed: true });
}

function undecryptable(provider: CredentialProvider): Error {
  const message = `${PROVIDER_LABELS[provider]}凭证无法由当前 Windows 账户解密`;
  return provider === 'context-text' ? codedError('CONTEXT_TEXT_DECRYPT_FAILED', message) : new Error(message);
}

function connectionSlot(connectionId: unknown, protocolKind: unknown): Slot {
  if (!isUuidV4(connectionId)) throw new Error('API 连接编号无效');
  return { key: `connection:${connectionId}`, provider: providerOfProtocol(protocolKind), contextScopeCheck() {} };
}

export function createCredentialVault(options: CredentialVaultOptions) {
  const { codec, getScope, now = Date.now, rename = renameFile, renameWait } = options;
  const filePath = resolve(options.filePath);
  const writes = new SerialQueue();

  /** Only the live-context record is bound to the account that began the call: it sends speech to a third service. */
  function providerSlot(name: unknown): Slot {
    const provider = credentialProvider(name);
    const account = markValue(getScope);
    const contextScopeCheck = (moment?: 'committed') => {
      if (provider === 'context-text' && !account.isCurrent()) throw accountChanged(moment);
    };
    return { key: provider, provider, contextScopeCheck };
  }

  async function requireEncryption(slot: Slot): Promise<void> {
    const available = await codec.available();
    slot.contextScopeCheck();
    if (!available) throw new Error('Windows 账户加密暂不可用，程序拒绝以明文保存接口密钥');
  }

  async function decryptRecord(slot: Slot, envelope: CredentialVaultEnvelope): Promise<StoredCredentials | null> {
    slot.contextScopeCheck();
    const account = accountKey(getScope());
    const { ciphertext, updatedAt } = asRecord(account && scopedRecords(envelope, account)[slot.key]);
    if (!ciphertext) return null;
    await requireEncryption(slot);
    try {
      const text = await codec.decrypt(Buffer.from(textOf(ciphertext), 'base64'));
      return { credentials: asRecord(JSON.parse(text)), updatedAt: textOf(updatedAt) };
    } catch {
      // The cause is left out, because a parser's message quotes the decrypted text.
      throw undecryptable(slot.provider);
    }
  }

  /** A failure would keep the main window from starting, and so the seller from replacing the key. */
  async function readableRecord(slot: Slot, envelope: CredentialVaultEnvelope): Promise<StoredCredentials | null> {
    try {
      return await decryptRecord(slot, envelope);
    } catch (error) {
      // The live context has its own texts for this.
      if (slot.provider === 'context-text') throw error;
      const { updatedAt } = asRecord(scopedRecords(envelope, accountKey(getScope()))[slot.key]);
      options.onUnreadableKey?.(`${slot.key} ${textOf(updatedAt)}`, slot.provider);
      return null;
    }
  }

  /** The main window starts without the keys too. A write reads for itself, and is then refused. */
  async function envelopeToShow(): Promise<CredentialVaultEnvelope> {
    try {
      return await readEnvelope(filePath);
    } catch (error) {
      if (errorCode(asRecord(error).cause)) options.onHeldFile?.();
      return EMPTY_ENVELOPE;
    }
  }

  async function read(slot: Slot): Promise<StoredCredentials | null> {
    const stored = await readableRecord(slot, await envelopeToShow());
    slot.contextScopeCheck();
    return stored;
  }

  async function encryptRecord({ credentials, updatedAt }: StoredCredentials) {
    return { ciphertext: (await codec.encrypt(JSON.stringify(credentials))).toString('base64'), updatedAt };
  }

  /** Without credentials the record is removed. */
  async function write(slot: Slot, credentials: Credentials | null): Promise<CredentialStatus> {
    slot.contextScopeCheck();
    if (credentials) await requireEncryption(slot);
    const envelope = await readEnvelope(filePath);
    slot.contextScopeCheck();
    const account = accountKey(getScope());
    if (!account) throw new Error('请先登录会员账号，再管理本机接口密钥');

    const stored = credentials && { credentials, updatedAt: new Date(now()).toISOString() };
    const record = stored ? await encryptRecord(stored) : undefined;
    slot.contextScopeCheck();
    await writeEnvelope(filePath, withRecord(envelope, account, slot.key, record), {
      wait: renameWait,
      renameFile(source, destination) {
        slot.contextScopeCheck();
        return rename(source, destination);
      },
    });
    slot.contextScopeCheck('committed');
    return credentialStatus(slot.provider, stored, options);
  }

  /** One write at a time, so that none builds on a file that another is about to replace. */
  function serializedWrite(slot: Slot, credentials: Credentials | null): Promise<CredentialStatus> {
    return writes.run(() => write(slot, credentials));
  }

  const status = async (slot: Slot) => credentialStatus(slot.provider, await read(slot), options);
  const save = (slot: Slot, input: unknown) =>
    serializedWrite(slot, normalizeCredentials(slot.provider, input, options));

  async function statuses(): Promise<CredentialStatuses> {
    const contextSlot = providerSlot('context-text');
    const envelope = await envelopeToShow();
    const statusOf = async (slot: Slot) =>
      credentialStatus(slot.provider, await readableRecord(slot, envelope), options);
    const all = {
      qwen: await statusOf(providerSlot('qwen')),
      volcengine: await statusOf(providerSlot('volcengine')),
      vodivezi: await statusOf(providerSlot('vodivezi')),
      // The live context is optional: its unreadable key must not keep the main window from starting.
      'context-text': await statusOf(contextSlot).catch(() => credentialStatus('context-text', null, options)),
    };
    contextSlot.contextScopeCheck();
    return all;
  }

  async function get(provider: unknown): Promise<Credentials | null> {
    const stored = await read(providerSlot(provider));
    if (!stored) return null;
    // The rules for the live context may have become stricter since this record was saved.
    return provider === 'context-text'
      ? normalizeCredentials(provider, stored.credentials, options)
      : stored.credentials;
  }

  return Object.freeze({
    filePath,
    statuses,
    get,
    status: async (provider: unknown) => status(providerSlot(provider)),
    save: async (provider: unknown, input: unknown) => save(providerSlot(provider), input),
    remove: async (provider: unknown) => serializedWrite(providerSlot(provider), null),
    getConnection: async (id: unknown, protocolKind: unknown) =>
      (await read(connectionSlot(id, protocolKind)))?.credentials ?? null,
    connectionStatus: async (id: unknown, protocolKind: unknown) => status(connectionSlot(id, protocolKind)),
    saveConnection: async (id: unknown, protocolKind: unknown, input: unknown) =>
      save(connectionSlot(id, protocolKind), input),
    removeConnection: async (id: unknown, protocolKind: unknown) =>
      serializedWrite(connectionSlot(id, protocolKind), null),
  });
}
