// The registry: every element of the markup that the window's code reads or writes, found once.
import { BUSINESS_ELEMENTS } from './business-elements.ts';
import { CHAT_ELEMENTS } from './chat-elements.ts';
import { findElements } from './element-table.ts';
import { FRAME_ELEMENTS } from './frame-elements.ts';
import { LIVE_ELEMENTS } from './live-elements.ts';
import { MEMBERSHIP_ELEMENTS } from './membership-elements.ts';
import { SETTINGS_ELEMENTS } from './settings-elements.ts';

export const UI_ELEMENTS = {
  ...FRAME_ELEMENTS,
  ...MEMBERSHIP_ELEMENTS,
  ...SETTINGS_ELEMENTS,
  ...LIVE_ELEMENTS,
  ...CHAT_ELEMENTS,
  ...BUSINESS_ELEMENTS,
};

/** A panel names those that it uses: `Pick<UiElements, 'start' | 'preflight'>`. */
export type UiElements = Readonly<ReturnType<typeof createUiElements>>;

/** Call it before the shell moves the dialogs out of the workbench. The lists never grow afterwards. */
export function createUiElements() {
  const elements = findElements(UI_ELEMENTS);
  // Not from the document: the body carries `data-workspace-view` too.
  const all = <Kind extends HTMLElement>(selector: string): readonly Kind[] =>
    Array.from(elements.legacyWorkbench.querySelectorAll<Kind>(selector));
  return {
    ...elements,
    workspaceButtons: all<HTMLButtonElement>('button[data-workspace-target]'),
    workspaceSections: all('[data-workspace-view]'),
    settingsButtons: all<HTMLButtonElement>('button[data-settings-target]'),
    livePanelButtons: all<HTMLButtonElement>('button[data-live-panel-target]'),
    membershipDialogCloseButtons: all<HTMLButtonElement>(
      'button:is(.membership-dialog-close, .membership-dialog-cancel)',
    ),
    setupGuideSteps: all('[data-guide-step]'),
    setupGuideTargets: all<HTMLButtonElement>('button[data-guide-target]'),
    publicChatViewButtons: all<HTMLButtonElement>('button[data-public-chat-view]'),
    outputModeChoices: all<HTMLInputElement>('input[name="output-mode"]'),
  };
}
