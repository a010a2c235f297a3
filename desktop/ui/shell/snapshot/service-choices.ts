// The translation services among which the seller may choose, under the ids that `selectTranslationService` takes.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { ApiConnectionView, CredentialStatuses } from '../../../src/shared/providers/provider-types.ts';
import { apiConnectionLabel } from '../../account/service/service-rules.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';
import { paymentsUiEnabled } from '../../state/payment-flags.ts';
import type { ShellService } from './shell-snapshot.ts';

export interface ServiceChoiceFacts {
  readonly settings: Pick<Settings, 'apiSource' | 'connectionMode' | 'provider'>;
  readonly signedIn: boolean;
  readonly connections: readonly ApiConnectionView[];
  /** The connection that translates. */
  readonly resolved: ApiConnectionView | null;
  /** Of the keys that are saved outside any connection. */
  readonly credentials: Partial<CredentialStatuses> | null;
}

type OwnKeys = Pick<ServiceChoiceFacts, 'connections' | 'credentials'>;

/**
 * Serves twice in platform mode: spread into the result for its id and label, and as the only
 * entry of `choices`. It has no `disabled`, so it can be picked even while nobody is signed in.
 */
const PLATFORM = { id: 'platform', label: '平台翻译服务' };
/**
 * These two are offered even when no key exists for them, in this order. A connection to another
 * provider is still listed, but only once it has been saved.
 */
const LISTED_PROVIDERS = ['volcengine', 'qwen'] as const;

/**
 * The default matters: a credential status that is absent arrives as undefined and counts as not
 * configured, so the entry is marked 待配置 and disabled.
 */
const choice = (id: string, label: string, configured = false) => ({
  id,
  label: configured ? label : `${label}（待配置）`,
  disabled: !configured,
});

/**
 * The form of the id tells where the key lies: a bare connection id for a saved connection,
 * `legacy:` for a key outside any connection, `missing:` for a listed provider without a
 * connection. Once a single connection exists, `credentials` is no longer looked at.
 */
function ownKeyChoices({ connections, credentials }: OwnKeys) {
  if (connections.length === 0)
    return LISTED_PROVIDERS.map((provider) =>
      choice(`legacy:${provider}`, providerDisplayName(provider), credentials?.[provider]?.configured),
    );
  const byProvider = Map.groupBy(connections, ({ provider }) => provider);
  const saved = connections.map((connection) => {
    // One connection of a provider reads 千问; two read 千问 · 账号1 and 千问 · 账号2, since they could not
    // be told apart otherwise. The group cannot be undefined, because the map was built from these
    // same connections.
    const ownName = byProvider.get(connection.provider)!.length > 1 ? ` · ${apiConnectionLabel(connection)}` : '';
    const label = providerDisplayName(connection.provider) + ownName;
    return choice(connection.id, label, connection.credentialStatus.configured);
  });
  const missing = LISTED_PROVIDERS.filter((provider) => !byProvider.has(provider));
  return [...saved, ...missing.map((provider) => choice(`missing:${provider}`, providerDisplayName(provider)))];
}

/**
 * Asks only whether a key is configured. Being signed out or using a proxy disables the choices in
 * `describeServiceChoices`, but changes nothing here.
 */
export const hasOwnKey = (keys: OwnKeys) => ownKeyChoices(keys).some(({ disabled }) => !disabled);

/** The seller cannot enter a key here, and would look for the place in vain. */
function ownKeyHint(choices: ShellService['choices']): string {
  return choices.every(({ disabled }) => disabled)
    ? '自备接口还没有填好。请把“服务来源”改回“平台服务”，或联系客服填写密钥。'
    : '使用已配置的自备接口；费用由服务商按接口用量结算，不扣平台余额。';
}

export function describeServiceChoices(facts: ServiceChoiceFacts): ShellService {
  const { settings, signedIn, resolved } = facts;
  if (settings.apiSource === 'platform') {
    const hint = paymentsUiEnabled() ? '按开始前确认的报价使用平台余额。' : '';
    return { ...PLATFORM, source: 'platform', choices: [PLATFORM], hint };
  }
  const direct = settings.connectionMode === 'direct';
  // The hint is judged on this list, before sign-in and proxy disable entries further down. A
  // signed-out seller with a working key is therefore not told that the key is missing.
  const choices = ownKeyChoices(facts);
  return {
    id: resolved?.id ?? `legacy:${settings.provider}`,
    label: providerDisplayName(resolved?.provider ?? settings.provider),
    source: 'byok',
    choices: choices.map((one) => ({ ...one, disabled: one.disabled || !signedIn || !direct })),
    hint: direct ? ownKeyHint(choices) : '当前使用企业翻译接口；费用由接口服务方结算。',
  };
}
