// The seller's own API connections: choosing one, and saving or removing it and its key.
import {
  PROVIDERS,
  type ApiConnectionSelection,
  type ApiConnectionSnapshot,
  type ApiConnectionView,
  type ProviderId,
} from '../../../src/shared/providers/provider-types.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { on } from '../../dom/listeners.ts';
import { askConfirmation } from '../../dom/questions.ts';
import { setValue } from '../../dom/update.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';
import { CONNECTION_NOT_SAVED } from '../../messages/workbench-refusals.ts';
import { writeMessage } from '../../state/message-line.ts';
import type { SettingsPanelPorts } from '../settings-panel-types.ts';
import type { ConnectionEditor } from './connection-editor.ts';
import type { ServicePanel } from './service-panel.ts';
import type { ChosenService } from './service-readers.ts';
import { apiConnectionLabel } from './service-rules.ts';

/**
 * Derived from the function, so the type follows whatever it returns.
 */
export type Connections = ReturnType<typeof createConnections>;

type Ports = Pick<SettingsPanelPorts, 'host' | 'elements' | 'state' | 'messages' | 'workbench' | 'shell'>;

/**
 * The parts that this one works with: `readers` answer what is in use, `editor` holds the inputs,
 * and `panel` draws and locks the controls.
 */
interface Neighbours {
  readonly readers: ChosenService;
  readonly editor: ConnectionEditor;
  readonly panel: ServicePanel;
  /** Draws everything that depends on the connections. */
  redraw(): void;
}

/**
 * Carries out changes to the connections. A change goes to the host, the returned snapshot passes
 * through `applyApiConnections`, and the earlier preflight is then invalidated. What the seller
 * has typed or chosen but not saved is kept across snapshots.
 */
export function createConnections(ports: Ports, { readers, editor, panel, redraw }: Neighbours) {
  const { host, elements, messages, workbench } = ports;
  const { account, service } = ports.state;

  // Filling alone leaves the panels as they were, so they are redrawn along with it.
  function fillConnectionEditor(connection: ApiConnectionView | null): void {
    editor.fillConnectionEditor(connection);
    panel.renderConnectionModePanels();
  }

  /** Null unless the seller has chosen another one under "翻译接口", which otherwise shows the one in use. */
  function chosenProvider(): ProviderId | null {
    const { translation } = readers.resolvedApiConnections();
    const chosen = elements.provider.value;
    // Without a connection in use, on the platform source, or with an unknown select value, there
    // is no deviating choice.
    if (!translation || readers.isPlatformSource() || !isOneOf(chosen, PROVIDERS)) return null;
    return chosen === translation.provider ? null : chosen;
  }

  function applyApiConnections(snapshot: ApiConnectionSnapshot): void {
    // Asked before the snapshot is kept: what the host changed is no edit of the seller's.
    const unsaved = editor.hasUnsavedConnectionEdits();
    // Like the edits, this compares the select with the connection in use before the change, so it
    // must be read before the new snapshot is kept.
    const chosen = chosenProvider();
    service.keepConnections(snapshot);
    const { translation } = readers.resolvedApiConnections();
    // A differing choice survives the snapshot; otherwise the select follows the connection that
    // translates now.
    if (translation) setValue(elements.provider, chosen ?? translation.provider);
    // With unsaved edits the inputs stay as they are, even if the connection in use has changed.
    if (!unsaved) editor.fillConnectionEditor(translation);
    redraw();
  }

  // Takes a request that is already running. If it fails, neither the connections nor the
  // preflight are touched.
  async function changeConnections(request: Promise<ApiConnectionSnapshot>): Promise<void> {
    applyApiConnections(await account.askForAccount(() => request));
    workbench.invalidatePreflight();
  }

  const selectConnections = (selection: Partial<ApiConnectionSelection>) =>
    panel.whileSwitching(() => changeConnections(host.selectApiConnections(selection)));

  // Clears both overrides, so that one connection serves translation and voice.
  const selectUnifiedConnection = (id: string) =>
    selectConnections({ unifiedConnectionId: id, translationConnectionId: null, voiceConnectionId: null });

  /** Returns whether another provider translates now. */
  async function useChosenProvider(): Promise<boolean> {
    const chosen = chosenProvider();
    if (!chosen) return false;
    const { connections } = service.apiConnectionState;
    // The first connection of the chosen provider that has a key is taken. One without a key does
    // not count as usable.
    const usable = connections.find(
      ({ provider, credentialStatus }) => provider === chosen && credentialStatus.configured,
    );
    const name = providerDisplayName(chosen);
    if (!usable) throw new Error(`${name}还没有填写。请先在“要设置的服务”里选${name}，填好后再保存。`);
    // Selects it for both roles. A failure is thrown on, so true is returned only after the
    // change.
    await selectUnifiedConnection(usable.id);
    return true;
  }

  /** Saves the editor's connection, and its key when one was typed. */
  async function saveProviderSecrets(): Promise<void> {
    // Refuses a second save while one is running, since both could create the same new connection.
    if (service.connectionSaveBusy) throw new Error(CONNECTION_NOT_SAVED);
    // Draft and key are read before the first request, so what is saved is what stood in the
    // inputs when the save began.
    const draft = editor.connectionDraftFromEditor();
    const credentials = editor.typedCredentials();
    service.setConnectionSaveBusy(true);
    panel.lockConnectionControls();
    try {
      const stored = await account.askForAccount(() => host.saveApiConnection(draft));
      // A new connection has no id in its draft. It is looked up as the last entry of the returned
      // list, which relies on the host adding new ones at the end.
      const connectionId = draft.id ?? stored.connections.at(-1)!.id;
      applyApiConnections(stored);
      // From here on the editor refers to the stored connection. If saving the key fails below,
      // the next try sends this id and updates the connection instead of adding another.
      editor.noteDraftStored(connectionId);
      workbench.invalidatePreflight();
      // With no key typed, the second request is left out and a key that is already stored stays.
      if (Object.keys(credentials).length > 0)
        await changeConnections(host.saveApiConnectionCredentials({ connectionId, credentials }));
      // Reads the connection back from the latest snapshot and fills the editor with it, which
      // also empties the typed key.
      editor.fillConnectionEditor(readers.findApiConnection(connectionId));
    } finally {
      // Runs after a failure too, as the controls would otherwise stay locked.
      service.setConnectionSaveBusy(false);
      panel.renderConnectionModePanels();
    }
  }

  async function saveFromButton(): Promise<void> {
    await saveProviderSecrets();
    messages.showWorkbenchMessage('连接已保存；接口密钥由本机加密保管。', 'success');
  }

  /** A question counts only for the account that it was put to. */
  async function confirmForAccount(question: string): Promise<boolean> {
    const context = account.capturePageContext();
    // The account is compared after the answer. A yes given after a change of account returns
    // false, just as a no does.
    return (await askConfirmation(question)) && account.isPageContextCurrent(context);
  }

  async function removeProviderSecrets(provider: ProviderId): Promise<void> {
    // Remembered before the question, so the yes applies to the connection that was shown when it
    // was asked, even if the editor changes meanwhile.
    const edited = editor.editedConnection();
    if (!(await confirmForAccount(`确定删除本机保存的${providerDisplayName(provider)}密钥吗？`))) return;
    if (edited) await changeConnections(host.removeApiConnectionCredentials(edited.id));
    else {
      // With no saved connection in the editor, the key kept per provider is removed instead, and
      // only that provider's status is redrawn.
      const status = await account.askForAccount(() => host.removeCredentials(provider));
      panel.applyCredentialStatuses({ [provider]: status });
      workbench.invalidatePreflight();
    }
    messages.showWorkbenchMessage('本机密钥已删除。', 'success');
  }

  async function removeEditedConnection(): Promise<void> {
    const edited = editor.editedConnection();
    if (!edited || !(await confirmForAccount(`确定删除连接“${apiConnectionLabel(edited)}”和它的密钥吗？`))) return;
    await changeConnections(host.removeApiConnection(edited.id));
    // The removed connection may still stand in the editor, so it is replaced by the one in use,
    // or by the settings if none is left.
    fillConnectionEditor(readers.resolvedApiConnections().translation);
  }

  async function openConnectionRecharge(): Promise<void> {
    const edited = editor.editedConnection();
    if (edited) await host.openApiRecharge(edited.id);
  }

  async function fillSetup(provider: ProviderId): Promise<void> {
    const templates = await account.askForAccount(() => host.getClientServiceTemplates());
    const { translation } = readers.resolvedApiConnections();
    // The connection in use comes first in the search, so it wins over other connections of the
    // same provider. It can be null, hence the optional access.
    const saved = [translation, ...service.apiConnectionState.connections].find((one) => one?.provider === provider);
    if (saved) editor.fillConnectionEditor(saved);
    else editor.beginNewConnection(provider, templates.providers[provider].config);
  }

  function openServiceSetup(provider?: ProviderId): Promise<void> {
    return panel.whileSwitching(async () => {
      // The inputs hold one provider at a time, and a seller with a key for each would fill in both before he saves.
      if (!editor.holdsTypedText()) await fillSetup(provider ?? readers.ownKeyProvider());
      else if (provider && provider !== editor.editorProtocolProvider()) throw new Error(CONNECTION_NOT_SAVED);
      writeMessage(elements.serviceSetupStatus, '');
      panel.renderConnectionModePanels();
      workbench.showSettingsSection('service');
      workbench.showWorkspace('setup');
    });
  }

  function beginNewConnection(): void {
    // Keeps the protocol that is selected now, so a change in the protocol select starts a new
    // connection for that provider.
    editor.beginNewConnection(editor.editorProtocolProvider());
    panel.renderConnectionModePanels();
  }

  function editChosenConnection(): void {
    // A value that matches no connection starts a new one.
    const chosen = readers.findApiConnection(elements.apiConnectionEdit.value);
    if (chosen) fillConnectionEditor(chosen);
    else beginNewConnection();
  }

  function openChosenSetup(): Promise<void> {
    const provider = elements.serviceSetupProvider.value;
    // An unknown value becomes undefined, for which `openServiceSetup` takes the provider of the
    // seller's own key.
    return openServiceSetup(isOneOf(provider, PROVIDERS) ? provider : undefined);
  }

  async function switchService(): Promise<void> {
    await ports.shell.selectTranslationService(elements.apiUnifiedConnection.value);
    panel.renderServiceSelectors();
  }

  // Sends both overrides together with the current unified connection. An empty select means no
  // override and is sent as null: with '' for translation and a qwen id for voice, only the voice
  // leaves the unified connection.
  const selectOverrides = () =>
    selectConnections({
      unifiedConnectionId: service.apiConnectionState.selection.unifiedConnectionId,
      translationConnectionId: elements.apiTranslationConnection.value || null,
      voiceConnectionId: elements.apiVoiceConnection.value || null,
    });

  // Wraps an action as a listener, so that its errors are handled by the panel; the flag marks it
  // as an action of the setup.
  const inSetup = (action: () => Promise<unknown>) => () => panel.runServiceAction(action, true);
  const openConsole = () => host.openProviderConsole(editor.editorProtocolProvider());

  return {
    applyApiConnections,
    fillConnectionEditor,
    changeConnections,
    saveProviderSecrets,
    openServiceSetup,
    selectUnifiedConnection,
    useChosenProvider,
    confirmForAccount,
    listeners: [
      on(elements.serviceSetupProvider, 'change', inSetup(openChosenSetup)),
      on(elements.serviceAccountLink, 'click', inSetup(openConsole)),
      on(elements.apiUnifiedConnection, 'change', () => panel.runServiceAction(switchService)),
      on(elements.apiTranslationConnection, 'change', inSetup(selectOverrides)),
      on(elements.apiVoiceConnection, 'change', inSetup(selectOverrides)),
      on(elements.apiConnectionEdit, 'change', editChosenConnection),
      on(elements.apiConnectionNew, 'click', beginNewConnection),
      on(elements.apiConnectionProtocol, 'change', beginNewConnection),
      on(elements.apiConnectionSave, 'click', inSetup(saveFromButton)),
      on(elements.apiConnectionRemove, 'click', removeEditedConnection, '无法删除 API 连接'),
      on(elements.apiConnectionOpenRecharge, 'click', openConnectionRecharge, '无法打开充值网站'),
      on(elements.qwenSaveCredentials, 'click', inSetup(saveFromButton)),
      on(elements.volcengineSaveCredentials, 'click', inSetup(saveFromButton)),
      on(elements.qwenRemoveCredentials, 'click', () => removeProviderSecrets('qwen')),
      on(elements.volcengineRemoveCredentials, 'click', () => removeProviderSecrets('volcengine')),
    ],
  };
}
