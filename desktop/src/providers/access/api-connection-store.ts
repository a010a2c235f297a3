// The named API connections of each account, and which of them is used for what. Their keys are stored in the vault.
import { resolve } from 'node:path';
import { accountKey } from '../../base/account-key.ts';
import { isNewerVersion, readJsonWithBackup, requireRepaired, writeJsonAtomic } from '../../base/durable-json.ts';
import { isSecretFreeRecord } from '../../base/secret-fields.ts';
import type { JsonRecovery } from '../../shared/host/json-recovery.ts';
import { isUuidV4 } from '../../shared/identifiers.ts';
import { sanitizeProviderConfigs } from '../../shared/providers/provider-configs.ts';
import { MAX_ADDRESS_LENGTH } from '../../shared/providers/provider-endpoints.ts';
import {
  PROVIDERS,
  type ApiConnection,
  type ApiConnectionSelection,
  type ProtocolChoice,
  type SavedConnections,
} from '../../shared/providers/provider-types.ts';
import { plainString } from '../../shared/text.ts';
import { asRecord, deepFreeze, isOneOf, isPlainRecord, type PlainRecord } from '../../shared/values.ts';
import { PROVIDER_CATALOG, providerOfProtocol } from '../catalog/provider-catalog.ts';

/**
 * What the store needs from its surroundings. Time and id creation can be replaced, which makes
 * saved records predictable in tests.
 */
export interface ApiConnectionStoreOptions {
  readonly filePath: string;
  /** The signed-in account; while it is empty every operation is refused. */
  readonly getScope: () => string;
  /** The file was damaged or is a newer one. Its backup or an empty list has taken its place. */
  readonly onRecovered?: (recovery: JsonRecovery) => void;
  readonly now?: () => number;
  readonly randomUUID?: () => string;
}

export type ApiConnectionStore = ReturnType<typeof createApiConnectionStore>;

/** One account's part of the file. */
type Entry = Pick<SavedConnections, 'connections' | 'selection'>;

/**
 * Built once from the provider catalog and deeply frozen, because every store hands out this same
 * list.
 */
const PROTOCOL_CATALOG: readonly ProtocolChoice[] = deepFreeze(
  PROVIDERS.map((provider) => {
    const { protocol, label } = PROVIDER_CATALOG[provider];
    return { protocolKind: protocol, provider, label: `${label}实时协议兼容` };
  }),
);

/**
 * Stands in when there is no readable file. It is shared and frozen, so changes are made on
 * copies. Its version is also the one that a newer file is measured against.
 */
const EMPTY_FILE = deepFreeze({ version: 1, scopes: {} as PlainRecord });

/**
 * Checks the outer shape only. A malformed entry of one account must not make the whole file
 * invalid, for that would send every account back to the backup.
 */
function isValidFile(content: unknown): boolean {
  const { version, scopes } = asRecord(content);
  return version === 1 && isPlainRecord(scopes);
}

/**
 * Ids from outside and from input pass through here, so one with spaces around it still matches.
 */
const idOf = (value: unknown) => plainString(value, 80);

/**
 * The provider must be a known one before it is used to index the catalog. The protocol must also
 * be the one the catalog gives for that provider today.
 */
function isUsable(stored: unknown): stored is ApiConnection {
  const { id, provider, protocolKind } = asRecord(stored);
  return isUuidV4(id) && isOneOf(provider, PROVIDERS) && PROVIDER_CATALOG[provider].protocol === protocolKind;
}

/** The address of the page where the member tops up a provider's account; empty when there is none. */
export function validateRechargeUrl(address: unknown): string {
  const text = plainString(address, MAX_ADDRESS_LENGTH);
  if (!text) return '';
  // URL.parse returns null for a malformed address instead of throwing. An address without a
  // scheme, such as pay.test, ends here.
  const url = URL.parse(text);
  if (!url) throw new Error('充值网址格式不正确');
  if (url.protocol !== 'https:' || url.username || url.password || url.search || url.hash)
    throw new Error('充值网址必须使用 HTTPS，且不能包含账号、密码、查询参数或片段');
  return url.href;
}

/**
 * Builds the record field by field, so unknown input fields are dropped. The id and both times
 * come from the second parameter, which keeps a caller from setting them through the input.
 */
function sanitizeConnection(
  input: unknown,
  { id, createdAt, updatedAt }: Pick<ApiConnection, 'id' | 'createdAt' | 'updatedAt'>,
): ApiConnection {
  // Comes first, because the lines below read fields of the input as a record, and because a key
  // must not end up in this plain file.
  if (!isSecretFreeRecord(input)) throw new Error('API 连接资料无效，普通设置中不能包含密钥');
  if (!isUuidV4(id)) throw new Error('API 连接编号无效');
  const name = plainString(input.name, 60);
  if (!name) throw new Error('请填写 API 连接名称');
  // The provider follows from the protocol. A provider named in the input is ignored, so the two
  // cannot contradict each other.
  const provider = providerOfProtocol(plainString(input.protocolKind, 80));
  return {
    id,
    name,
    protocolKind: PROVIDER_CATALOG[provider].protocol,
    provider,
    config: sanitizeProviderConfigs({ [provider]: input.config })[provider],
    rechargeUrl: validateRechargeUrl(input.rechargeUrl),
    createdAt,
    updatedAt,
  };
}

/**
 * Builds an entry whose selection refers only to existing connections. If there are any, one is selected as the unified
 * one.
 */
function entryOf(
  connections: readonly ApiConnection[],
  wanted: Partial<Record<keyof ApiConnectionSelection, unknown>>,
): Entry {
  // A missing, empty or outdated id matches no connection and becomes null.
  const present = (wantedId: unknown) => connections.find(({ id }) => id === wantedId)?.id ?? null;
  return {
    connections,
    selection: {
      unifiedConnectionId: present(wanted.unifiedConnectionId) ?? connections[0]?.id ?? null,
      translationConnectionId: present(wanted.translationConnectionId),
      voiceConnectionId: present(wanted.voiceConnectionId),
    },
  };
}

/** A later version may accept other addresses. Here such a one counts as none, for each start takes the snapshot. */
function usableRechargeUrl({ rechargeUrl }: ApiConnection): string {
  try {
    return validateRechargeUrl(rechargeUrl);
  } catch {
    return '';
  }
}

/**
 * Blanks an unusable address in the copies only, so the entry keeps the stored one and a later
 * write preserves it. A use without its own choice follows the unified one: unified a, translation
 * null and voice b resolve to a and b.
 */
function snapshotOf({ connections, selection }: Entry): SavedConnections {
  return Object.freeze({
    connections: connections.map((connection) => ({ ...connection, rechargeUrl: usableRechargeUrl(connection) })),
    selection,
    resolved: {
      translationConnectionId: selection.translationConnectionId ?? selection.unifiedConnectionId,
      voiceConnectionId: selection.voiceConnectionId ?? selection.unifiedConnectionId,
    },
  });
}

/**
 * Nothing is cached between calls. Each operation reads the account and the file anew, so a change
 * of member takes effect with the next call.
 */
export function createApiConnectionStore(options: ApiConnectionStoreOptions) {
  const { getScope, now = Date.now, randomUUID = () => crypto.randomUUID() } = options;
  const filePath = resolve(options.filePath);

  function read() {
    // The account is settled before the file is touched, so a signed-out call fails without
    // reading anything.
    const account = accountKey(getScope());
    if (!account) throw new Error('请先登录会员账号，再管理本机 API 连接');
    const { value: file, recovery } = readJsonWithBackup(filePath, EMPTY_FILE, {
      validate: isValidFile,
      // Keeps a file of a later version apart from a damaged one.
      isNewer: (content) => isNewerVersion(asRecord(content).version, EMPTY_FILE.version),
    });
    // Runs on every read, so a plain snapshot can report a recovery too, and can do so repeatedly.
    if (recovery.performed || recovery.kind === 'newer') options.onRecovered?.(recovery);
    // An account without an entry, or with a malformed one, ends up with an empty list.
    const { connections, selection } = asRecord(file.scopes[account]);
    const stored: unknown[] = Array.isArray(connections) ? connections : [];
    // A later version may know more providers. After a return to this one, such a connection would fail every start.
    const others = stored.filter((connection) => !isUsable(connection));
    return { account, file, recovery, others, entry: entryOf(stored.filter(isUsable), asRecord(selection)) };
  }

  // Every change goes through here: read, change, write, with nothing awaited in between, so two
  // changes in this process cannot overwrite each other. If the change throws, nothing is written.
  function update(change: (entry: Entry) => Entry): SavedConnections {
    const { account, file, recovery, others, entry } = read();
    // Must come before the write. A list taken from the backup can lack the latest save, and
    // writing it back would make that loss permanent.
    requireRepaired(recovery);
    const changed = change(entry);
    // The connections this version cannot use go back into the file, behind the usable ones.
    const kept = { ...changed, connections: [...changed.connections, ...others] };
    // The entries of other accounts are carried over untouched.
    const next = { ...file, scopes: { ...file.scopes, [account]: kept } };
    writeJsonAtomic(filePath, next, { backup: true, validatePrevious: isValidFile });
    // Built from the changed entry rather than from what was written, so the unusable connections
    // stay out of the answer.
    return snapshotOf(changed);
  }

  const snapshot = () => snapshotOf(read().entry);

  /** Makes a connection, or with an id replaces that one in its place. */
  const save = (input: unknown) =>
    update(({ connections, selection }) => {
      const requestedId = idOf(asRecord(input).id);
      const previous = connections.find(({ id }) => id === requestedId);
      // An id that is given must already exist. New ids come only from randomUUID.
      if (requestedId && !previous) throw new Error('要修改的 API 连接不存在');
      const updatedAt = new Date(now()).toISOString();
      const saved = sanitizeConnection(input, {
        id: previous?.id ?? randomUUID(),
        createdAt: previous?.createdAt ?? updatedAt,
        updatedAt,
      });
      // Compares the cleaned name, so ' first ' clashes with 'first'. The connection being
      // replaced is exempt, or it could not be saved again under its own name.
      if (connections.some((other) => other !== previous && other.name === saved.name))
        throw new Error('API 连接名称不能重复');
      // The place in the list matters: the first connection is the one that becomes unified when
      // no valid choice exists.
      return entryOf(
        previous ? connections.with(connections.indexOf(previous), saved) : [...connections, saved],
        selection,
      );
    });

  // Replaces the whole selection. A use that is left out loses its earlier choice and follows the
  // unified connection again.
  const select = (input: unknown) =>
    update(({ connections }) => {
      const given = asRecord(input);
      const wanted = {
        unifiedConnectionId: idOf(given.unifiedConnectionId),
        translationConnectionId: idOf(given.translationConnectionId),
        voiceConnectionId: idOf(given.voiceConnectionId),
      };
      // An empty id is no error here; it means no separate choice. Only the unified id is
      // required, by the next line.
      const unknown = (wantedId: string) => wantedId && !connections.some(({ id }) => id === wantedId);
      if (!wanted.unifiedConnectionId || Object.values(wanted).some(unknown)) throw new Error('所选 API 连接不存在');
      return entryOf(connections, wanted);
    });

  const remove = (connectionId: unknown) =>
    update(({ connections, selection }) => {
      const kept = connections.filter(({ id }) => id !== idOf(connectionId));
      // An equal length means that no id matched.
      if (kept.length === connections.length) throw new Error('要删除的 API 连接不存在');
      // The old selection is passed on as it is, and entryOf drops what points at the removed
      // connection. With a, b, c and a unified b, removing b makes a the unified one.
      return entryOf(kept, selection);
    });

  return Object.freeze({
    filePath,
    protocolCatalog: PROTOCOL_CATALOG,
    snapshot,
    // Goes through the snapshot, so it throws while signed out and shows an unusable recharge
    // address as empty. An unknown id gives null.
    get: (connectionId: unknown) => snapshot().connections.find(({ id }) => id === idOf(connectionId)) ?? null,
    save,
    select,
    remove,
  });
}
