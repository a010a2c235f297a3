// Saves the settings form, after the consents that it needs and together with the connection that was edited.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { ENDPOINT_KEYS, validateRealtimeWsUrl } from '../../../src/shared/providers/provider-endpoints.ts';
import { ENDPOINT_PURPOSES, PROVIDERS } from '../../../src/shared/providers/provider-types.ts';
import { CHAT_NOT_AGREED } from '../../messages/workbench-refusals.ts';
import type { ConnectionEditor } from '../service/connection-editor.ts';
import type { Connections } from '../service/connections.ts';
import type { ChosenService } from '../service/service-readers.ts';
import type { SettingsPanelPorts } from '../settings-panel-types.ts';
import type { SettingsForm } from './settings-form.ts';
import type { VoicePanel } from './voice-panel.ts';

type Ports = Pick<SettingsPanelPorts, 'host' | 'state' | 'messages' | 'workbench' | 'ensureVodIvezi'>;

interface Neighbours {
  readonly form: SettingsForm;
  readonly readers: Pick<ChosenService, 'resolvedApiConnections'>;
  readonly editor: Pick<ConnectionEditor, 'typedCredentials' | 'differsFromSaved' | 'checkTypedText'>;
  readonly connections: Pick<Connections, 'saveProviderSecrets' | 'changeConnections' | 'useChosenProvider'>;
  readonly voices: Pick<VoicePanel, 'changedVoice'>;
}

const SAVED_TEXTS = {
  platform: '平台线路已保存；开始前会确认本场计费。',
  byok: '设置已保存；接口密钥由本机加密保管。',
};

export function createSettingsSave(ports: Ports, { form, readers, editor, connections, voices }: Neighbours) {
  const { host, state, messages, workbench } = ports;

  /** An address that the saved record has confirmed is not asked about again: every preflight saves twice. */
  async function confirmCustomEndpoints(settings: Settings): Promise<Settings> {
    let configs = settings.providerConfigs;
    for (const provider of PROVIDERS)
      for (const purpose of ENDPOINT_PURPOSES) {
        const { urlKey, confirmedKey } = ENDPOINT_KEYS[purpose];
        const saved = state.settings.loaded.providerConfigs[provider];
        const verdict = validateRealtimeWsUrl(configs[provider][urlKey], { provider, advancedConfirmed: true });
        if (!verdict.ok) throw new Error(verdict.error);
        if (!verdict.advancedConfirmed || (saved[confirmedKey] && saved[urlKey] === verdict.value)) continue;
        const { granted } = await host.requestAdvancedEndpointConsent({ provider, purpose, url: verdict.value });
        if (!granted) throw new Error('已取消保存：自定义接口尚未授权');
        configs = { ...configs, [provider]: { ...configs[provider], [confirmedKey]: true } };
      }
    return { ...settings, providerConfigs: configs };
  }

  async function saveVoiceIntoConnection(voice: string): Promise<void> {
    const connection = readers.resolvedApiConnections().voice;
    if (!connection) return;
    const { id, name, protocolKind, rechargeUrl, provider } = connection;
    const config = { ...connection.config, [provider === 'qwen' ? 'voice' : 'ttsVoice']: voice };
    await connections.changeConnections(host.saveApiConnection({ id, name, protocolKind, rechargeUrl, config }));
  }

  /** "保存设置" is the only visible way to save a connection, so it also saves a change without a new key. */
  const editorNeedsSaving = () => Object.keys(editor.typedCredentials()).length > 0 || editor.differsFromSaved();

  async function store(withConnection: boolean, choice: () => Partial<Settings>): Promise<Settings> {
    const context = state.account.capturePageContext();
    function requireSameAccount(): void {
      if (!state.account.isAccountUnchanged(context)) throw new Error('账号已切换，请重新保存当前设置。');
    }

    let settings = form.collectSettings();
    const voice = voices.changedVoice();
    if (settings.publicChat.enabled && !(await ports.ensureVodIvezi())) throw new Error(CHAT_NOT_AGREED);
    if (settings.apiSource === 'byok') {
      if (withConnection) editor.checkTypedText();
      settings = await confirmCustomEndpoints(settings);
      requireSameAccount();
      if (withConnection && settings.connectionMode === 'direct' && editorNeedsSaving())
        await connections.saveProviderSecrets();
      if (voice) await saveVoiceIntoConnection(voice);
      // The first connection, saved just now, has become the translation connection.
      settings = { ...settings, provider: readers.resolvedApiConnections().translation?.provider ?? settings.provider };
    }
    requireSameAccount();
    const stored = await host.saveSettings({ ...settings, ...choice() });
    requireSameAccount();
    return stored;
  }

  async function saveSettingsFromForm(showMessages = true): Promise<Settings> {
    const before = workbench.preflightFingerprint(state.settings.loaded);
    const saving = form.beginSave();
    const stored = await store(showMessages, saving.choice);
    saving.apply(stored);
    if (workbench.preflightFingerprint(stored) !== before) workbench.invalidatePreflight();
    if (showMessages) messages.showWorkbenchMessage(SAVED_TEXTS[stored.apiSource], 'success');
    workbench.renderSetupGuide();
    return stored;
  }

  /** Only the save button switches: the chosen provider may fail its test, and the sale needs the one that works. */
  async function saveSettingsAndProvider(): Promise<void> {
    await saveSettingsFromForm();
    // After the message, because the other provider may not speak the language, and the form then says so.
    if (await connections.useChosenProvider()) await saveSettingsFromForm(false);
  }

  return { saveSettingsFromForm, saveSettingsAndProvider };
}
