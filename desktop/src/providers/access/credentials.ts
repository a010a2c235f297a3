// What a complete set of credentials is for each outside service, and what a page may learn of one.
import type {
  CredentialField,
  CredentialProvider,
  Credentials,
  CredentialStatus,
  ProviderId,
} from '../../shared/providers/provider-types.ts';
import { plainString } from '../../shared/text.ts';
import { asRecord, deepFreeze, type PlainRecord } from '../../shared/values.ts';
import { PROVIDER_CATALOG } from '../catalog/provider-catalog.ts';

const CREDENTIAL_PROVIDERS = ['qwen', 'volcengine', 'vodivezi', 'context-text'] as const;

export const ALLOWED_FIELDS: Readonly<Record<CredentialProvider, readonly CredentialField[]>> = deepFreeze({
  qwen: PROVIDER_CATALOG.qwen.credentialFields,
  volcengine: PROVIDER_CATALOG.volcengine.credentialFields,
  vodivezi: ['apiKey', 'sessionCookie'],
  'context-text': ['apiKey', 'endpoint', 'model'],
});

export const PROVIDER_LABELS: Readonly<Record<CredentialProvider, string>> = {
  qwen: PROVIDER_CATALOG.qwen.label,
  volcengine: PROVIDER_CATALOG.volcengine.label,
  vodivezi: '公屏连接',
  'context-text': '本场记忆文本接口',
};

/** The rules that belong to the public chat and to the live-context memory. Each throws on invalid input. */
export interface CredentialChecks {
  readonly validateVodIveziCredentials: (input: unknown) => Credentials;
  readonly normalizeLiveContextTextConfig: (input: unknown) => Credentials;
}

export interface StoredCredentials {
  readonly credentials: Credentials;
  readonly updatedAt: string;
}

export function credentialProvider(name: unknown): CredentialProvider {
  const provider = CREDENTIAL_PROVIDERS.find((known) => known === name);
  if (!provider) throw new Error('不支持的接口服务');
  return provider;
}

/** Volcengine also takes its older pair of an access key and an application. */
export function configuredCredentials(provider: ProviderId, credentials: Credentials): boolean {
  const { apiKey, accessKey, appId, appKey } = credentials;
  return Boolean(apiKey || (provider === 'volcengine' && accessKey && (appId || appKey)));
}

function normalizeContextText(given: PlainRecord, checks: CredentialChecks): Credentials {
  const fields = ALLOWED_FIELDS['context-text'];
  const holdsValue = (field: string) => 'value' in (Object.getOwnPropertyDescriptor(given, field) ?? {});
  if (Reflect.ownKeys(given).length !== fields.length || !fields.every(holdsValue))
    throw new Error('本场记忆接口必须完整填写 API Key、接口地址和模型');
  const { apiKey, endpoint, model } = given;
  if (typeof apiKey !== 'string' || !/^[!-~]{1,4096}$/.test(apiKey))
    throw new Error('本场记忆 API Key 必须为 1～4096 个无空白 ASCII 字符');
  return { apiKey, ...checks.normalizeLiveContextTextConfig({ endpoint, model }) };
}

const INCOMPLETE = {
  qwen: '请填写千问 API Key',
  volcengine: '请填写火山引擎 API Key，或填写完整的旧版 App ID/App Key 与 Access Key',
};

/** The form in which credentials are stored; incomplete ones are refused. */
export function normalizeCredentials(
  provider: CredentialProvider,
  input: unknown,
  checks: CredentialChecks,
): Credentials {
  const given = asRecord(input);
  if (provider === 'context-text') return normalizeContextText(given, checks);
  const credentials: Credentials = Object.fromEntries(
    ALLOWED_FIELDS[provider]
      .map((field) => [field, plainString(given[field], field === 'sessionCookie' ? 16_384 : 4096)])
      .filter(([, text]) => text),
  );
  if (provider === 'vodivezi') return checks.validateVodIveziCredentials(credentials);
  if (!configuredCredentials(provider, credentials)) throw new Error(INCOMPLETE[provider]);
  // No request could carry it, and the test of the connection could not say why.
  if (Object.values(credentials).some((text) => !/^[ -~]*$/.test(text)))
    throw new Error('密钥里混进了别的字，请只复制密钥本身');
  return credentials;
}

function isComplete(provider: CredentialProvider, credentials: Credentials, checks: CredentialChecks): boolean {
  try {
    normalizeCredentials(provider, credentials, checks);
    return true;
  } catch {
    // A status is only yes or no. The reason is reported when the credentials are saved or used.
    return false;
  }
}

export function credentialStatus(
  provider: CredentialProvider,
  stored: StoredCredentials | null,
  checks: CredentialChecks,
): CredentialStatus {
  const { credentials = {}, updatedAt = '' } = stored ?? {};
  const configured = isComplete(provider, credentials, checks);
  const authMode = credentials.apiKey ? 'api-key' : 'legacy';
  return {
    configured,
    authMode: configured ? authMode : 'none',
    presentFields: ALLOWED_FIELDS[provider].filter((field) => credentials[field]),
    updatedAt,
  };
}
