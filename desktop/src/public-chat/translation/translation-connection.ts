// Picks the member's Qwen connection and key for the chat's translations, and the official address that goes with them.
import { markValue } from '../../shared/generation.ts';
import { qwenTextHost, sanitizeProviderConfigs } from '../../shared/providers/provider-configs.ts';
import { ENDPOINT_KEYS } from '../../shared/providers/provider-endpoints.ts';
import type {
  ApiConnection,
  ProtocolKind,
  QwenConfig,
  SavedConnections,
} from '../../shared/providers/provider-types.ts';

const INCOMPATIBLE = '公屏翻译需要与千问官方文本接口同域的 API 连接；当前自定义地址或地域/工作空间不兼容';

type StoredKey = { readonly apiKey?: string } | null;

/**
 * `config` is unchecked here; `accessOf` cleans and checks it before an address is built from it.
 */
export interface PublicChatTranslationConnection {
  readonly credentials: StoredKey;
  readonly config: unknown;
}

/**
 * The shared cleaning works on a map of providers, so the single config is wrapped and unwrapped.
 */
const sanitize = (config: unknown) => sanitizeProviderConfigs({ qwen: config }).qwen;

/**
 * Builds the address from the cleaned config. A workspace id such as `own.example:443` therefore
 * does not become the host, and the address falls back to the default one.
 */
export function buildQwenMtEndpoint(config: unknown): string {
  return new URL(`https://${qwenTextHost(sanitize(config))}/compatible-mode/v1/chat/completions`).href;
}

/** A key that is meant for another host, even a confirmed one, is never sent to the official one. */
function assertPublicChatQwenConfig(given: unknown): QwenConfig {
  const config = sanitize(given);
  const { hostname } = new URL(buildQwenMtEndpoint(config));
  for (const { urlKey, rejectedKey } of Object.values(ENDPOINT_KEYS))
    if (config[rejectedKey] || (config[urlKey] && new URL(config[urlKey]).hostname !== hostname))
      throw new Error(INCOMPATIBLE);
  return config;
}

/**
 * Null credentials, a missing key and an empty key end in the same request to save one.
 */
function requireKey(credentials: StoredKey): string {
  if (!credentials?.apiKey) throw new Error('请先加密保存千问 API Key，公屏双向翻译才能工作');
  return credentials.apiKey;
}

/** Where a translation goes, and with which key. */
export function accessOf({ credentials, config }: PublicChatTranslationConnection) {
  // The key is required first, so its error wins when the config does not fit either.
  return { apiKey: requireKey(credentials), endpoint: buildQwenMtEndpoint(assertPublicChatQwenConfig(config)) };
}

/** Returns undefined when no Qwen connection is saved. */
function chooseConnection({ connections, resolved, selection }: SavedConnections): ApiConnection | undefined {
  const usable = connections.filter(
    ({ provider, protocolKind }) => provider === 'qwen' && protocolKind === 'qwen-livetranslate-realtime',
  );
  // In order of precedence. An id that matches no usable connection is passed over, so a voice
  // connection of another provider does no harm.
  const wanted = [resolved.translationConnectionId, resolved.voiceConnectionId, selection.unifiedConnectionId];
  const [selected] = wanted.flatMap((id) => usable.filter((connection) => connection.id === id));
  // Guessing among several could use the wrong key. A single one needs no choice.
  if (!selected && usable.length > 1) throw new Error('公屏翻译发现多条千问 API 连接，请先选择要使用的连接');
  return selected ?? usable[0];
}

export interface ResolverOptions {
  readonly getScope: () => string;
  readonly getApiConnections: () => SavedConnections;
  readonly getConnectionCredentials: (id: string, protocolKind: ProtocolKind) => Promise<StoredKey>;
  /** These two serve a member without a saved Qwen connection. */
  readonly getCredentials: () => Promise<StoredKey>;
  readonly getConfig: () => unknown;
}

/**
 * Returns a function that looks up the account, connection and key again at each call.
 */
export function createPublicChatTranslationConnectionResolver(options: ResolverOptions) {
  return async (): Promise<PublicChatTranslationConnection> => {
    if (!options.getScope()) throw new Error('请先登录会员账号，再使用公屏翻译');
    // Marked before the first wait, so that a change of account during the reading of the key
    // shows below.
    const account = markValue(options.getScope);
    const saved = chooseConnection(options.getApiConnections());
    // Checked before the key is read: a config that does not fit never causes a key to be fetched.
    const config = assertPublicChatQwenConfig(saved ? saved.config : options.getConfig());
    const credentials = await (saved
      ? options.getConnectionCredentials(saved.id, saved.protocolKind)
      : options.getCredentials());
    // Otherwise the key of one member could serve the chat of another.
    if (!account.isCurrent()) throw new Error('会员账号已变化，请重新检查公屏翻译连接');
    // Here for its error alone; `accessOf` reads the key itself.
    requireKey(credentials);
    return { credentials, config };
  };
}
