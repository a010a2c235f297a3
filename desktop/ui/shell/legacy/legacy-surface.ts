// The workbench under the shell: its dialogs stay usable while it is hidden, and support mode shows all of it.
import { shellButton } from '../../dom/controls.ts';
import { elementById } from '../../dom/element-by-id.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { setHidden, setText } from '../../dom/update.ts';
import type { ShellPorts } from '../shell-ports.ts';
import { createProjection } from './projection.ts';

type Ports = Pick<ShellPorts, 'elements' | 'state' | 'account' | 'panels'>;

export function createLegacySurface({ elements, state, account, panels }: Ports) {
  const { legacyWorkbench, shellLegacyDialogRoot } = elements;
  let supportModeActive = false;
  const roots = [shellLegacyDialogRoot, elements.simpleTopupRoot, elements.paymentSecondary];
  const projection = createProjection(roots, () => supportModeActive);
  const exitButton = shellButton('退出支持模式', null, 'text');
  const warning = shellElement('strong', '');
  warning.role = 'alert';
  const banner = shellElement('aside', 'shell-support-banner', warning, '支持模式 · ', exitButton);

  function discardUnsavedEdits(): void {
    account.applySettings(state.settings.loaded);
    // The connection editor keeps its edits and a typed key when the settings are applied.
    account.fillConnectionEditor(account.resolvedApiConnections().translation);
    account.renderServiceSource();
    // The next save, of whatever setting, would put them in the place of the saved ones.
    panels.forgetTypedChatKeys();
  }

  function setSupportMode(on: boolean): void {
    if (!on) discardUnsavedEdits();
    supportModeActive = on;
    const shellRoot = elementById('shell-root');
    setHidden(shellRoot, on);
    setHidden(legacyWorkbench, !on);
    setHidden(banner, !on);
    document.body.classList.toggle('shell-support-active', on);
    projection.projectLegacyDialogTexts();
    // The control that was pressed has just been hidden.
    (on ? exitButton : shellRoot.querySelector('main'))?.focus();
  }

  return {
    exitButton,
    setSupportMode,
    supportModeActive: () => supportModeActive,
    /** The workbench's message line keeps no fault that lasts: "loud surroundings" took the place of "no microphone". */
    showStandingWarning: (text: string) => setText(warning, text),
    prepareLegacySurface(signal: AbortSignal): void {
      // A modal dialog inside a hidden element would block the window without being seen.
      shellLegacyDialogRoot.append(...legacyWorkbench.querySelectorAll('dialog'));
      setHidden(banner, true);
      document.body.prepend(banner);
      projection.follow(signal);
    },
  };
}
