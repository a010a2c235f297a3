// Draws the service section and the live service bar, holds their locks, and runs their actions.
import { PROVIDERS, type CredentialStatuses } from '../../../src/shared/providers/provider-types.ts';
import { setDisabled } from '../../dom/busy.ts';
import { setHidden, setOptions, setText, setValue, type SelectOption } from '../../dom/update.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';
import { errorText } from '../../messages/user-message.ts';
import { readSelectOptions } from '../../state/form-readers.ts';
import { writeOutcomeInView } from '../../state/message-line.ts';
import type { SettingsPanelPorts } from '../settings-panel-types.ts';
import type { ConnectionEditor } from './connection-editor.ts';
import type { ChosenService } from './service-readers.ts';
import { apiConnectionLabel, usableRoutes } from './service-rules.ts';

export type ServicePanel = ReturnType<typeof createServicePanel>;

interface Neighbours {
  readonly readers: ChosenService;
  readonly editor: ConnectionEditor;
  /** Draws the locks of the neighbouring panels, which follow the same state. */
  renderOtherLocks(): void;
}

const PLATFORM_LABEL = '平台 · 千问';
const PROVIDER_VOICE = { id: 'provider-default', label: '同传原声' };
const savedText = (configured: boolean | undefined) => (configured ? '已保存' : '未保存');

export function createServicePanel(
  { elements, state, messages }: Pick<SettingsPanelPorts, 'elements' | 'state' | 'messages'>,
  { readers, editor, renderOtherLocks }: Neighbours,
) {
  const { account, service, live } = state;
  const providerParts = {
    qwen: { inputs: elements.qwenConfig, status: elements.qwenCredentialStatus },
    volcengine: { inputs: elements.volcengineConfig, status: elements.volcengineCredentialStatus },
  };
  // A count and not a flag, because calls of `whileSwitching` may overlap.
  let switchesRunning = 0;

  const connectionOptions = (): SelectOption[] =>
    service.apiConnectionState.connections.map((saved) => ({ id: saved.id, label: apiConnectionLabel(saved) }));

  /** The choices of the live service bar, under the ids that `selectTranslationService` takes. */
  function serviceChoices(): { options: SelectOption[]; chosenId: string } {
    // The platform leaves nothing to choose, so the list has this one entry.
    if (readers.isPlatformSource())
      return { options: [{ id: 'platform', label: PLATFORM_LABEL }], chosenId: 'platform' };
    const { translation } = readers.resolvedApiConnections();
    // Saved connections are offered only once one is resolved for translation. Until then the
    // choices are the providers themselves, with the prefix `legacy:` to keep their ids apart from
    // those of connections, as in `legacy:qwen`.
    if (translation) return { options: connectionOptions(), chosenId: translation.id };
    const options = PROVIDERS.map((provider) => ({ id: `legacy:${provider}`, label: providerDisplayName(provider) }));
    return { options, chosenId: `legacy:${readers.ownKeyProvider()}` };
  }

  function renderActiveService(): void {
    const { options, chosenId } = serviceChoices();
    // Takes the label from the same choices as the selector, so the two agree. The bar stays empty
    // if the chosen id is not among the options.
    setText(elements.activeTranslationService, options.find(({ id }) => id === chosenId)?.label ?? '');
  }

  function renderServiceSelectors(): void {
    const { options, chosenId } = serviceChoices();
    const { selection } = service.apiConnectionState;
    // The empty id means no override. A null in the selection is therefore shown as following the
    // unified connection.
    const overrides = [{ id: '', label: '跟随统一连接' }, ...connectionOptions()];
    // Shows the service that is resolved for translation, whereas the two selects below show the
    // raw selection. With an override for translation, this select shows the overriding connection
    // as well.
    setOptions(elements.apiUnifiedConnection, options, chosenId);
    setOptions(elements.apiTranslationConnection, overrides, selection.translationConnectionId ?? '');
    setOptions(elements.apiVoiceConnection, overrides, selection.voiceConnectionId ?? '');
    // The languages come from the select of the form, so the live bar offers the same ones in the
    // same order.
    const languages = readSelectOptions(elements.language).map(({ id, label }) => ({ id, label }));
    setOptions(elements.liveLanguageSelect, languages, state.settings.currentSettings?.targetLanguage);
  }

  function renderCredentialStatuses(): void {
    const statuses = service.currentCredentialStatuses;
    const edited = editor.editedConnection();
    for (const provider of PROVIDERS) {
      // An edited connection speaks for its own provider only.
      const own = edited?.provider === provider ? edited.credentialStatus : undefined;
      // While the editor is in use, the statuses of the account are left out. With a saved Qwen
      // connection open, the Qwen line follows its key and the Volcengine line reads as not saved.
      setText(providerParts[provider].status, savedText((editor.isInUse() ? own : statuses?.[provider])?.configured));
    }
  }

  function renderConnectionModePanels(): void {
    const ownKeys = !readers.isPlatformSource();
    const proxy = elements.connectionMode.value === 'proxy';
    const edited = editor.editedConnection();
    const shown = editor.editorProtocolProvider();
    // With the platform as the source both panels are hidden; with own keys the connection mode
    // shows exactly one of them.
    setHidden(elements.proxyField, !ownKeys || !proxy);
    setHidden(elements.directPanel, !ownKeys || proxy);
    for (const provider of PROVIDERS) setHidden(providerParts[provider].inputs, provider !== shown);
    setValue(elements.serviceSetupProvider, shown);
    // The entry with the empty id is the new connection, and it is chosen when no saved one is
    // being edited.
    setOptions(elements.apiConnectionEdit, [...connectionOptions(), { id: '', label: '新连接' }], edited?.id ?? '');
    setText(elements.apiConnectionStatus, edited ? `密钥${savedText(edited.credentialStatus.configured)}` : '尚未保存');
    renderCredentialStatuses();
    // Comes last, as some locks depend on which connection is being edited.
    lockConnectionControls();
  }

  function renderHostedChoices(): void {
    // Filters by the same rule that sets `available` in the catalog, so the list is empty exactly
    // when the service is reported as unavailable.
    const routes = service.hostedCatalog ? usableRoutes(service.hostedCatalog) : [];
    const options = routes.map(({ id }) => ({ id, label: '千问同传' }));
    setOptions(elements.hostedRoute, options.length > 0 ? options : [{ id: '', label: '暂无可用线路' }]);
    // Must follow the drawing of the routes, because `selectedHostedRoute` reads the value of that
    // select. Asked earlier, it would judge the route that was chosen before.
    const speaks = readers.isProviderVoiceRoute(readers.selectedHostedRoute());
    setOptions(elements.hostedVoice, [speaks ? PROVIDER_VOICE : { id: '', label: '暂无可用声音', disabled: true }]);
  }

  // Ends with the connection panels, which set the locks after everything is drawn, those of the
  // neighbouring panels included.
  function renderServiceSource(): void {
    setHidden(elements.hostedPanel, !readers.isPlatformSource());
    renderHostedChoices();
    renderServiceSelectors();
    renderActiveService();
    renderConnectionModePanels();
  }

  function lockConnectionControls(): void {
    const occupied = service.busy || live.runningOrStarting;
    // Two degrees of lock: running work or a session locks everything here, while being signed out
    // locks only what needs an account.
    const locked = occupied || account.signedInAccountId === null;
    const edited = editor.editedConnection();
    const controls = [
      ...editor.controls,
      elements.serviceSetupProvider,
      elements.serviceAccountLink,
      elements.probe,
      elements.apiConnectionEdit,
      elements.apiConnectionName,
      elements.apiConnectionRecharge,
      elements.apiConnectionSave,
      elements.apiConnectionNew,
      elements.apiUnifiedConnection,
      elements.apiTranslationConnection,
      elements.apiVoiceConnection,
      elements.liveLanguageSelect,
      elements.qwenSaveCredentials,
      elements.qwenRemoveCredentials,
      elements.volcengineSaveCredentials,
      elements.volcengineRemoveCredentials,
    ];
    for (const control of controls) setDisabled(control, locked);
    // The host refuses another protocol for a saved connection.
    setDisabled(elements.apiConnectionProtocol, locked || edited !== null);
    // A new connection is not saved yet, so there is nothing to remove.
    setDisabled(elements.apiConnectionRemove, locked || !edited);
    setDisabled(elements.apiConnectionOpenRecharge, locked || !edited?.rechargeUrl);
    // These stay open to someone who is signed out, who can thus still move between the platform
    // and own keys.
    for (const select of [elements.apiSource, elements.hostedRoute, elements.hostedVoice])
      setDisabled(select, occupied);
    renderOtherLocks();
  }

  return {
    renderActiveService,
    renderServiceSelectors,
    renderConnectionModePanels,
    renderServiceSource,
    lockConnectionControls,

    applyCredentialStatuses(statuses: Partial<CredentialStatuses>): void {
      service.mergeCredentialStatuses(statuses);
      // Read from the state after the merge, not from `statuses`, which may be partial and lack
      // this entry.
      const chatSaved = service.currentCredentialStatuses?.vodivezi?.configured;
      setText(elements.publicChatCredentialStatus, savedText(chatSaved));
      // Removing needs a saved key, and is also held back while a session runs or starts.
      setDisabled(elements.publicChatRemoveCredentials, !chatSaved || live.runningOrStarting);
      renderCredentialStatuses();
    },

    /** Keeps `serviceSwitchBusy` set until the last of several overlapping calls has ended. */
    async whileSwitching<Result>(work: () => Promise<Result>): Promise<Result> {
      // The flag is set before the locks are drawn, because they are computed from the state of
      // the service. For two overlapping calls the count goes 1, 2, 1, 0, and the flag falls only
      // at 0.
      const count = (change: number) => {
        switchesRunning += change;
        service.setServiceSwitchBusy(switchesRunning > 0);
        lockConnectionControls();
      };
      count(1);
      try {
        return await work();
      } finally {
        // Runs after a failure as well; without it one rejected call would leave the flag set for
        // good. The error itself still reaches the caller.
        count(-1);
      }
    },

    // Failures end here as a message, so the returned promise resolves either way, and a caller
    // cannot tell from it whether the action succeeded.
    async runServiceAction(action: () => Promise<unknown>, toSetupStatus = false): Promise<void> {
      // Captured before the action starts, to tell afterwards whether the account has changed in
      // the meantime.
      const context = account.capturePageContext();
      try {
        await action();
      } catch (error) {
        // The failure belongs to an account that is no longer signed in.
        if (!account.isAccountUnchanged(context)) return;
        // The controls still show the choice that failed; these two lines put back what the state
        // holds.
        renderServiceSelectors();
        setValue(elements.serviceSetupProvider, editor.editorProtocolProvider());
        if (toSetupStatus) writeOutcomeInView(elements.serviceSetupStatus, errorText(error), 'error');
        else messages.showWorkbenchMessage(errorText(error), 'error');
      }
    },
  };
}
