// How to reach the real services. Keys and addresses come from the environment, and nothing here repeats their values.
import { configuredCredentials } from '../../../../desktop/src/providers/access/credentials.ts';
import { qwenHeaders, volcengineHeaders } from '../../../../desktop/src/providers/gateway/headers.ts';
import { buildVolcengineTtsHeaders } from '../../../../desktop/src/providers/volcengine/volcengine-tts-options.ts';
import {
  DEFAULT_PROVIDER_CONFIGS,
  defaultQwenRealtimeAddress,
  defaultQwenTtsAddress,
  sanitizeProviderConfigs,
} from '../../../../desktop/src/shared/providers/provider-configs.ts';
import { isOfficialProviderEndpointHost } from '../../../../desktop/src/shared/providers/provider-endpoints.ts';
import type { SpeechServiceId } from '../services.ts';
import { createConcealer } from './secrets.ts';

type Environment = Readonly<Record<string, string | undefined>>;

export interface Access {
  readonly url: string;
  /** Made anew for each connection. */
  readonly headers: () => Record<string, string>;
}

export interface ProviderAccess {
  readonly name: 'Qwen' | 'Volcengine';
  /** Where its owner finds the key that was refused. */
  readonly keyVariable: string;
  /** The variable that is a part of the host's name, if any. */
  readonly hostVariable?: string;
  /** For whatever a service has said: it may quote the key that it refuses. */
  readonly conceal: (text: string) => string;
  /** Without the separate voice when only the translation has an address of its own: its key goes nowhere else. */
  readonly services: Partial<Record<SpeechServiceId, Access>>;
}

/** A shorter one, or one that changes in JSON, could not be found in a text and taken out. */
const KEY = /^[\w.:=+/~-]{8,}$/;

function keyIn(environment: Environment, variable: string, form = KEY): string | undefined {
  const key = environment[variable]?.trim();
  if (key && !form.test(key)) throw new Error(`${variable} does not look like a key.`);
  return key;
}

/** Empty when the variable is not set. */
function addressIn(environment: Environment, variable: string): string {
  const address = environment[variable]?.trim();
  if (!address) return '';
  const url = URL.parse(address);
  const isPrivate =
    url?.protocol === 'wss:' || (url?.protocol === 'ws:' && /^(127\.0\.0\.1|\[::1\])$/.test(url.hostname));
  if (!url || !isPrivate || url.username || url.password || url.search || url.hash)
    throw new Error(`${variable} must be a wss:// address that ends with its path. Only 127.0.0.1 may do without TLS.`);
  return url.href;
}

const isOfficial = (address: string) => isOfficialProviderEndpointHost(undefined, new URL(address).hostname);

/** Undefined without a key. */
export function readQwenAccess(environment: Environment): ProviderAccess | undefined {
  const keyVariable = 'DASHSCOPE_API_KEY';
  const apiKey = keyIn(environment, keyVariable);
  if (!apiKey) return undefined;
  const { workspaceId } = sanitizeProviderConfigs({ qwen: { workspaceId: environment.QWEN_WORKSPACE_ID } }).qwen;
  const ownWorkspace = workspaceId && defaultQwenRealtimeAddress({ workspaceId, region: 'beijing' });
  const translation = addressIn(environment, 'QWEN_REALTIME_URL') || ownWorkspace;
  if (!translation) throw new Error('Qwen also needs the id of your workspace, llm-… or ws-…: set QWEN_WORKSPACE_ID.');
  const region = translation.includes('.ap-southeast-1.') ? 'singapore' : 'beijing';
  const tts = addressIn(environment, 'QWEN_TTS_URL') || (isOfficial(translation) && defaultQwenTtsAddress({ region }));
  const credentials = { apiKey };
  const headers = () => qwenHeaders(credentials, { workspaceId });
  return {
    name: 'Qwen',
    keyVariable,
    hostVariable: translation === ownWorkspace ? 'QWEN_WORKSPACE_ID' : undefined,
    conceal: createConcealer([apiKey]),
    services: { qwenTranslation: { url: translation, headers }, ...(tts && { qwenTts: { url: tts, headers } }) },
  };
}

/** Undefined without a key. */
function readVolcengineAccess(environment: Environment): ProviderAccess | undefined {
  const credentials = {
    apiKey: keyIn(environment, 'VOLCENGINE_API_KEY'),
    appId: keyIn(environment, 'VOLCENGINE_APP_ID', /^\d+$/),
    accessKey: keyIn(environment, 'VOLCENGINE_ACCESS_KEY'),
  };
  if (!configuredCredentials('volcengine', credentials)) {
    if (credentials.appId || credentials.accessKey)
      throw new Error('Set both VOLCENGINE_APP_ID and VOLCENGINE_ACCESS_KEY, or only VOLCENGINE_API_KEY.');
    return undefined;
  }
  const config = DEFAULT_PROVIDER_CONFIGS.volcengine;
  const translation = addressIn(environment, 'VOLCENGINE_REALTIME_URL') || config.realtimeWsUrl;
  const tts = addressIn(environment, 'VOLCENGINE_TTS_URL') || (isOfficial(translation) && config.ttsWsUrl);
  const ttsHeaders = () => buildVolcengineTtsHeaders(credentials, { resourceId: config.ttsResourceId });
  return {
    name: 'Volcengine',
    keyVariable: credentials.apiKey ? 'VOLCENGINE_API_KEY' : 'VOLCENGINE_ACCESS_KEY',
    conceal: createConcealer(Object.values(credentials)),
    services: {
      volcengineAst: { url: translation, headers: () => volcengineHeaders(credentials, config.resourceId) },
      ...(tts && { seedTts: { url: tts, headers: ttsHeaders } }),
    },
  };
}

export function readAccess(environment: Environment): readonly ProviderAccess[] {
  return [readQwenAccess(environment), readVolcengineAccess(environment)].filter((access) => access !== undefined);
}
