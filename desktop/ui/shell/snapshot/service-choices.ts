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

const PLATFORM = { id: 'platform', label: '平台翻译服务' };
const LISTED_PROVIDERS = ['volcengine', 'qwen'] as const;

const choice = (id: string, label: string, configured = false) => ({
  id,
  label: configured ? label : `${label}（待配置）`,
  disabled: !configured,
});

function ownKeyChoices({ connections, credentials }: ServiceChoiceFacts) {
  if (connections.length === 0)
    return LISTED_PROVIDERS.map((provider) =>
      choice(`legacy:${provider}`, providerDisplayName(provider), credentials?.[provider]?.configured),
    );
  const byProvider = Map.groupBy(connections, ({ provider }) => provider);
  const saved = connections.map((connection) => {
    const ownName = byProvider.get(connection.provider)!.length > 1 ? ` · ${apiConnectionLabel(connection)}` : '';
    const label = providerDisplayName(connection.provider) + ownName;
    return choice(connection.id, label, connection.credentialStatus.configured);
  });
  const missing = LISTED_PROVIDERS.filter((provider) => !byProvider.has(provider));
  return [...saved, ...missing.map((provider) => choice(`missing:${provider}`, providerDisplayName(provider)))];
}

export function describeServiceChoices(facts: ServiceChoiceFacts): ShellService {
  const { settings, signedIn, resolved } = facts;
  if (settings.apiSource === 'platform') {
    const hint = paymentsUiEnabled() ? '按开始前确认的报价使用平台余额。' : '';
    return { ...PLATFORM, source: 'platform', choices: [PLATFORM], hint };
  }
  const direct = settings.connectionMode === 'direct';
  return {
    id: resolved?.id ?? `legacy:${settings.provider}`,
    label: providerDisplayName(resolved?.provider ?? settings.provider),
    source: 'byok',
    choices: ownKeyChoices(facts).map((one) => ({ ...one, disabled: one.disabled || !signedIn || !direct })),
    hint: direct
      ? '使用已配置的自备接口；费用由服务商按接口用量结算，不扣平台余额。'
      : '当前使用企业翻译接口；费用由接口服务方结算。',
  };
}
