// The optional connection test. It saves the form first, so that it tests what a session would use.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { ApiConnectionView, ProviderId } from '../../../src/shared/providers/provider-types.ts';
import { on } from '../../dom/listeners.ts';
import { setText } from '../../dom/update.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';
import { readStringField } from '../../messages/user-message.ts';
import { KEY_REFUSED, WORKSPACE_ID_MISSING } from '../../messages/workbench-refusals.ts';
import type { SettingsPanelPorts, SettingsPanels } from '../settings-panel-types.ts';
import type { ConnectionEditor } from './connection-editor.ts';
import type { Connections } from './connections.ts';
import type { ServicePanel } from './service-panel.ts';
import { connectionsInUse } from './service-rules.ts';

type Ports = Pick<SettingsPanelPorts, 'host' | 'elements' | 'state' | 'messages' | 'workbench'>;

type Neighbours = Pick<SettingsPanels, 'saveSettingsFromForm' | 'resolvedApiConnections'> &
  Pick<ConnectionEditor, 'editedConnection' | 'editorProtocolProvider' | 'hasUnsavedConnectionEdits'> &
  Pick<Connections, 'confirmForAccount'> &
  Pick<ServicePanel, 'whileSwitching'>;

const REPLACES_SAVED =
  '测试会先用刚填的内容替换原来保存的密钥和设置，替换后不能恢复。原来的密钥已经失效时，可以放心继续。';

/** The host names neither the provider, nor the field that the seller overlooks. */
function explained(message: string, provider: ProviderId): string {
  // Both tests go by the wording of the host's message, so they must change together with it. A
  // message that matches neither is shown as it came.
  if (message.includes('需要填写业务空间 ID')) return WORKSPACE_ID_MISSING;
  return /^(?:鉴权失败|服务开通或资源权限失败)/.test(message) ? KEY_REFUSED[provider] : message;
}

export function createServiceProbe({ host, elements, state, messages, workbench }: Ports, calls: Neighbours) {
  // Null means that the test goes by the settings and not by a saved connection: in proxy mode, or
  // when no connection has been saved at all.
  function connectionToProbe({ connectionMode }: Settings): ApiConnectionView | null {
    if (connectionMode !== 'direct' || state.service.apiConnectionState.connections.length === 0) return null;
    const edited = calls.editedConnection();
    // A new connection is saved together with its key, so this one has none.
    if (!edited) throw new Error('翻译服务尚未设置，请检查服务设置。');
    return edited;
  }

  async function dial(settings: Settings, connection: ApiConnectionView | null) {
    const { provider, targetLanguage, outputMode, connectionMode, proxyBaseUrl } = settings;
    const result = connection
      ? await host.probeApiConnection({ connectionId: connection.id, targetLanguage, outputMode })
      : await host.probeConnection({ provider, targetLanguage, outputMode, connectionMode, proxyBaseUrl });
    // A direct test of translation counts only if the provider really answered. A proxy, or a
    // session with the original sound alone, is let through without that.
    if (connectionMode === 'direct' && outputMode !== 'original' && !result.actualProviderCall)
      throw new Error('接口测试没有得到翻译服务的真实响应');
    // A proxy does not tell the key from the address: what it has configured is ready.
    const statusOf = (id: Settings['provider']) => {
      const status = result.status[id];
      // The spread comes last, so readiness that the host reports itself wins over the value
      // derived from `configured`. A bare `{ configured: true }` becomes ready in both respects.
      return { connectionReady: status.configured, credentialReady: status.configured, ...status };
    };
    return { result, directStatuses: { qwen: statusOf('qwen'), volcengine: statusOf('volcengine') } };
  }

  async function probe(): Promise<void> {
    // Taken before anything is saved, so that a change of page or account during any of the waits
    // below is noticed.
    const context = state.account.capturePageContext();
    try {
      const settings = await calls.saveSettingsFromForm();
      const connection = connectionToProbe(settings);
      // Resolved after the save, which may have changed the connections.
      const inUse = connectionsInUse(calls.resolvedApiConnections(), settings);
      // The edited connection need not be the one a session uses. If translation runs on A and the
      // voice on B, a passed test of A proves nothing about the session, and `proves` stays null.
      const provesSession = !connection || inUse.every((used) => used?.id === connection.id);
      // Computed before the call, so that the proof describes the settings that were tested, even
      // if others apply by the time the answer comes.
      const fingerprint = workbench.preflightFingerprint(settings);
      messages.showWorkbenchMessage('正在测试接口…');
      const answer = await dial(settings, connection);
      if (!state.account.isPageContextCurrent(context)) return;
      // Null for the original sound alone, where no provider takes part; the outcome below then
      // says that no test was needed.
      const provider = settings.outputMode === 'original' ? null : (connection?.provider ?? settings.provider);
      // First, because it forgets the probe: it takes the error of an earlier test off the card.
      workbench.invalidatePreflight();
      state.probe.notePassed({
        ...answer,
        provider,
        proves: provesSession ? { fingerprint, passedAt: Date.now() } : null,
      });
      const outcome = provider ? `${providerDisplayName(provider)}接口测试通过。` : '仅原声无需测试接口。';
      setText(elements.proxySummary, '当前接口已测试');
      setText(elements.proxyDetail, outcome);
      messages.showWorkbenchMessage(outcome, 'success');
      workbench.renderSetupGuide();
    } catch (error) {
      // A failure that belongs to a page context left behind must not mark the present one as
      // broken.
      if (!state.account.isPageContextCurrent(context)) return;
      workbench.invalidatePreflight();
      // The provider comes from the editor, because the failure may precede the saved settings,
      // for instance when saving itself throws.
      const reason = explained(readStringField(error, 'message'), calls.editorProtocolProvider());
      workbench.setReadiness('error', reason);
      setText(elements.proxySummary, '测试未通过');
      messages.showFailure(new Error(reason));
    }
  }

  async function probeTranslationService(): Promise<void> {
    // Asks only if a saved key and unsaved edits come together. A new connection has nothing to
    // replace, and an unchanged form replaces nothing.
    const replaces = calls.editedConnection()?.credentialStatus.configured && calls.hasUnsavedConnectionEdits();
    if (replaces && !(await calls.confirmForAccount(REPLACES_SAVED))) return;
    // Begins after the question is answered, so the controls are not locked by this call while the
    // question is open.
    await calls.whileSwitching(probe);
  }

  return { listeners: [on(elements.probe, 'click', probeTranslationService)] };
}
