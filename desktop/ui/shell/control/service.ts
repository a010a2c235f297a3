// Who translates: the platform or the seller's own keys, and which of the saved connections.
import { PROVIDERS } from '../../../src/shared/providers/provider-types.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { CONNECTION_NOT_SAVED } from '../../messages/workbench-refusals.ts';
import type { PageContext } from '../../state/records/account-record.ts';
import { SERVICE_NOT_SAVED } from '../snapshot/checks.ts';
import { requireChoice, type ControlPorts } from './control-ports.ts';
import type { ShellControl } from './shell-control.ts';

export function serviceControl({ state, account, reader, getSnapshot }: ControlPorts) {
  const { service, settings } = state;

  /** The form is saved as a whole, and would take a source along that was only tried in the workbench. */
  function requireSourceInForm(source: string): void {
    if (reader.apiSource() !== source) throw new Error('服务来源有未保存的修改，请先保存或取消修改。');
  }

  /** For settings from before there were connections, with one key for each provider. */
  async function selectProvider(id: string, context: PageContext): Promise<void> {
    if (account.hasUnsavedConnectionEdits()) throw new Error(CONNECTION_NOT_SAVED);
    const provider = PROVIDERS.find((known) => id === `legacy:${known}`);
    if (!provider) throw new Error('请选择可用的翻译服务。');
    await account.switchProvider(provider, context);
  }

  async function selectConnection(id: string, context: PageContext): Promise<void> {
    await account.selectUnifiedConnection(id);
    state.account.requireCurrent(context);
    const connection = account.resolvedApiConnections().translation;
    if (connection?.id !== id) throw new Error('服务选择未保存，请重新选择。');
    // Until the settings have followed, they disagree with the connections. A failure leaves the mark.
    service.setUnsavedServiceAccount(context.accountId);
    requireSourceInForm('byok');
    const stored = await account.saveSettingsFromForm(false);
    state.account.requireCurrent(context);
    if (stored.provider !== connection.provider || stored.apiSource !== 'byok') throw new Error(SERVICE_NOT_SAVED);
  }

  async function selectTranslationService(id: string): Promise<void> {
    const context = state.account.capturePageContext();
    const { apiSource } = settings.loaded;
    requireSourceInForm(apiSource);
    if (apiSource === 'platform') {
      if (id !== 'platform') throw new Error('平台当前提供千问，无法切换为自备接口。');
      return;
    }
    requireChoice(getSnapshot().service.choices, id, '所选服务尚未配置或已不可用，请先检查服务设置。');
    const select = service.apiConnectionState.connections.length > 0 ? selectConnection : selectProvider;
    await select(id, context);
    service.setUnsavedServiceAccount(null);
  }

  return {
    setService: (id) => account.runSettingsMutation(() => selectTranslationService(id)),
    setServiceSource: (source) =>
      account.runSettingsMutation(async () => {
        if (!isOneOf(source, ['platform', 'byok'])) throw new Error('请选择可用的服务来源。');
        requireSourceInForm(settings.loaded.apiSource);
        await account.switchServiceSource(source, state.account.capturePageContext());
      }),
  } satisfies Partial<ShellControl>;
}
