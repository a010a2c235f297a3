// The workbench's views and settings sections. Leaving setup without saving brings the earlier settings back.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { whileBusy } from '../../dom/busy.ts';
import { catchFocus } from '../../dom/focus-key.ts';
import { on } from '../../dom/listeners.ts';
import { setAttributes, setHidden, setText, setValue } from '../../dom/update.ts';
import { readPageMark, writePageMark } from '../../state/page-marks.ts';
import {
  LIVE_PANELS,
  SETTINGS_SECTIONS,
  type LivePanel,
  type SettingsSection,
  type WorkspaceView,
} from '../../state/view-states.ts';
import type { Port, WorkbenchPorts } from '../workbench-ports.ts';

type Ports = Pick<WorkbenchPorts, 'elements'> &
  Port<'state', 'account' | 'settings'> &
  Port<'messages', 'showWorkbenchMessage'> &
  Port<
    'account',
    | 'applySettings'
    | 'saveSettingsAndProvider'
    | 'stopVoicePreview'
    | 'resolvedApiConnections'
    | 'editedConnectionId'
    | 'hasUnsavedConnectionEdits'
    | 'fillConnectionEditor'
    | 'runServiceAction'
    | 'openServiceSetup'
  > &
  Port<'panels', 'saveTypedChatKeys'> & { closeReadinessDetail(): void };

export type Navigation = ReturnType<typeof createNavigation>;

/**
 * Keys of the inputs that leaveSetup empties, so that typed keys and passwords do not stay in the
 * page once setup is left. An input for a new secret has to be listed here too.
 */
const SECRET_INPUTS = [
  'qwenApiKey',
  'volcengineApiKey',
  'volcengineAppId',
  'volcengineAppKey',
  'volcengineAccessKey',
  'publicChatApiKey',
  'publicChatSessionCookie',
  'memberPassword',
  'contextMemoryApiKey',
] as const;

const SERVICE_HEADING = ['翻译服务', '选择服务，填写一次密钥，保存后下次直接使用。'] as const;
const AUDIO_HEADING = ['声音与语言', '日常只需选择麦克风、语言和声音；保存后下次沿用。'] as const;

/**
 * Compares each button's own data attribute with the target and writes true or false to all of
 * them, so the button pressed before is released in the same pass.
 */
function markPressed(buttons: readonly HTMLElement[], dataKey: string, target: string): void {
  for (const button of buttons) setAttributes(button, { 'aria-pressed': button.dataset[dataKey] === target });
}

export function createNavigation({ elements, state, messages, account, panels, closeReadinessDetail }: Ports) {
  // What leaving setup goes back to. It is set on entering setup, replaced by noteSettingsSaved,
  // and null once a save has made the form's values the valid ones.
  let setupSettingsSnapshot: Settings | null = null;
  // The view that was open before setup; both cancel and a finished save go there.
  let returnWorkspace: WorkspaceView = 'anchor';
  // The save under way, or null. untilSaved awaits it, and awaiting null simply goes on.
  let saving: Promise<unknown> | null = null;

  /** The voice controls belong to the connection in use. Returns false when that would overwrite unsaved edits. */
  function editConnectionInUse(): boolean {
    const { translation } = account.resolvedApiConnections();
    // Comparing the ids first means that unsaved edits to the connection in use itself block
    // nothing; only a switch to another connection would lose them.
    if (!translation || translation.id === account.editedConnectionId()) return true;
    if (account.hasUnsavedConnectionEdits()) {
      messages.showWorkbenchMessage('当前接口有未保存的修改，请先保存接口，或取消设置后重新进入。', 'error');
      return false;
    }
    account.fillConnectionEditor(translation);
    return true;
  }

  // Returns false when the audio section is refused. That check comes before the page mark is
  // written, so a refusal leaves the section, its heading and the pressed button as they were.
  function showSettingsSection(section: SettingsSection): boolean {
    if (section !== 'audio') account.stopVoicePreview();
    else if (!editConnectionInUse()) return false;
    writePageMark('settings-section', section);
    const [title, description] = section === 'service' ? SERVICE_HEADING : AUDIO_HEADING;
    setText(elements.configurationTitle, title);
    setText(elements.configurationDescription, description);
    // The service source may sit in a folded details element, which is opened here so that its
    // choice can be seen.
    if (section === 'service') elements.apiSource.closest('details')?.setAttribute('open', '');
    elements.deliverySettings.scrollTop = 0;
    setHidden(elements.settingsMessage, true);
    markPressed(elements.settingsButtons, 'settingsTarget', section);
    return true;
  }

  // Runs while the page mark still says setup. The earlier settings are applied before the
  // connection editor is refilled, so that the editor is filled from what holds after the return,
  // not from the abandoned form.
  function leaveSetup(): void {
    account.stopVoicePreview();
    if (setupSettingsSnapshot) {
      // This one setting is taken from the loaded settings, not from the snapshot, so cancelling
      // setup does not turn it back.
      const { contextMemoryEnabled } = state.settings.loaded;
      account.applySettings({ ...setupSettingsSnapshot, contextMemoryEnabled });
      setupSettingsSnapshot = null;
    }
    for (const key of SECRET_INPUTS) setValue(elements[key], '');
    account.fillConnectionEditor(account.resolvedApiConnections().translation);
  }

  // The old mark is read before the new one is written, because entering and leaving setup are
  // told apart by comparing the two. Going from setup to setup does neither, and so keeps the
  // first snapshot and the way back.
  function showWorkspace(view: WorkspaceView): void {
    const from = readPageMark('workspace-view');
    if (from === 'setup' && view !== 'setup') leaveSetup();
    if (from !== 'setup' && view === 'setup') {
      // Opening setup from "ended" makes cancel return to "ended". With no mark yet, the value
      // held so far stays, at first "anchor".
      returnWorkspace = from ?? returnWorkspace;
      setupSettingsSnapshot = state.settings.currentSettings;
    }
    closeReadinessDetail();
    writePageMark('workspace-view', view);
    markPressed(elements.workspaceButtons, 'workspaceTarget', view);
    for (const section of elements.workspaceSections)
      section.classList.toggle('workspace-hidden', section.dataset.workspaceView !== view);
    catchFocus(elements.workbenchMain);
    if (view !== 'setup') return window.scrollTo({ top: 0 });
    elements.deliverySettings.open = true;
    // Reopens the section that the page mark names, or audio when there is none.
    showSettingsSection(readPageMark('settings-section') ?? 'audio');
  }

  /** For the end of its content: neither the view nor the way back to it stays. */
  function leaveEndedView(): void {
    // Without this, a cancel in setup would lead back to a view whose content is gone.
    if (returnWorkspace === 'ended') returnWorkspace = 'anchor';
    if (readPageMark('workspace-view') === 'ended') showWorkspace('anchor');
  }

  function showLivePanel(panel: LivePanel): void {
    writePageMark('anchor-panel', panel);
    markPressed(elements.livePanelButtons, 'livePanelTarget', panel);
  }

  // The section is chosen first because showWorkspace reads its mark to decide what to open; the
  // other way round, the former section would be opened first. The focus is set last, after the
  // change of view.
  function openMembershipSettings(): void {
    showSettingsSection('membership');
    showWorkspace('setup');
    (state.account.membershipState?.authenticated ? elements.memberRefresh : elements.memberIdentifier).focus();
  }

  function pressWorkspaceButton({ dataset }: HTMLElement): void {
    const view = dataset.workspaceTarget === 'setup' ? 'setup' : 'anchor';
    // The setup button does not reopen the service section but turns to audio first. If unsaved
    // connection edits forbid that, the press ends here and the view stays.
    if (view === 'setup' && readPageMark('settings-section') === 'service' && !showSettingsSection('audio')) return;
    showWorkspace(view);
  }

  // Service goes through the account's own action. Other targets are checked against the known
  // sections, and an unknown one does nothing.
  async function pressSettingsButton({ dataset: { settingsTarget } }: HTMLElement): Promise<void> {
    if (settingsTarget === 'service') await account.runServiceAction(() => account.openServiceSetup());
    else if (isOneOf(settingsTarget, SETTINGS_SECTIONS)) showSettingsSection(settingsTarget);
  }

  function pressLivePanelButton({ dataset: { livePanelTarget } }: HTMLElement): void {
    if (isOneOf(livePanelTarget, LIVE_PANELS)) showLivePanel(livePanelTarget);
  }

  // The order matters: leaving setup empties the secret inputs, so both saves have to be over by
  // then. If either rejects, the view stays on setup and the snapshot is kept, so cancel still
  // works.
  async function saveAndReturn(): Promise<void> {
    await panels.saveTypedChatKeys();
    await account.saveSettingsAndProvider();
    // Must come before showWorkspace, or leaveSetup would put the old settings over those just
    // saved.
    setupSettingsSnapshot = null;
    showWorkspace(returnWorkspace);
  }

  /** The service is asked before the form is read to its end, and whoever left meanwhile would empty it. */
  async function save(): Promise<void> {
    // The workspace buttons are held busy along with save and cancel, since they too lead out of
    // setup.
    saving = whileBusy([elements.save, elements.settingsCancel, ...elements.workspaceButtons], saveAndReturn);
    try {
      await saving;
    } finally {
      saving = null;
    }
  }

  return {
    /** Rejects when the save that is under way fails. */
    async untilSaved(): Promise<void> {
      await saving;
    },
    showWorkspace,
    leaveEndedView,
    showSettingsSection,
    showLivePanel,
    openMembershipSettings,
    /** For every record that the host has stored: leaving setup must never bring back an older one. */
    noteSettingsSaved(settings: Settings): void {
      // Outside setup there is nothing to note, because the next entry takes its own snapshot.
      if (readPageMark('workspace-view') === 'setup') setupSettingsSnapshot = settings;
    },
    listeners: [
      ...elements.workspaceButtons.map((button) => on(button, 'click', () => pressWorkspaceButton(button))),
      ...elements.settingsButtons.map((button) => on(button, 'click', () => pressSettingsButton(button))),
      ...elements.livePanelButtons.map((button) => on(button, 'click', () => pressLivePanelButton(button))),
      on(elements.headerMembership, 'click', openMembershipSettings),
      on(elements.save, 'click', save),
      on(elements.settingsCancel, 'click', () => showWorkspace(returnWorkspace)),
    ],
  };
}
