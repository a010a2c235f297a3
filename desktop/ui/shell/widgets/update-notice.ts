// The offer of a newer version, and its three buttons.
import type { UpdateStatus } from '../../../src/shared/host/updates.ts';
import { shellButton } from '../../dom/controls.ts';
import { openDialog } from '../../dom/dialog.ts';
import { withFocusKey } from '../../dom/focus-key.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes, setHidden } from '../../dom/update.ts';
import type { ShellViewContext } from '../frame/screen.ts';
import { shouldShowUpdateNotice } from './update-notice-state.ts';

/**
 * Shows a notice while the snapshot offers a newer version and no session is active, and hides it
 * otherwise. It draws itself once on creation and again at each `update` call. The content is
 * rebuilt only when the version differs from the one last drawn, so repeated updates keep the
 * buttons and their focus. The buttons come from `updateActions`, which can also be used without
 * the notice.
 */
export function createUpdateNotice(context: ShellViewContext): { element: HTMLElement; update(): void } {
  const element = setAttributes(shellElement('aside', 'tf-update-notice'), { 'aria-label': '版本更新' });
  let drawnVersion: string | null = null;

  function update(): void {
    const { phase, update: offer } = context.getSnapshot();
    const shown = shouldShowUpdateNotice(phase, offer);
    setHidden(element, !shown);
    if (!shown || !offer || offer.latestVersion === drawnVersion) return;
    drawnVersion = offer.latestVersion;
    element.replaceChildren(shellTextElement('strong', `有新版本 ${drawnVersion}`), updateActions(context, offer));
  }

  update();
  return { element, update };
}

/**
 * Builds the three buttons for the given update. The two that call the facade go through `run`
 * under their own key, which is the focus key too; the release notes open directly.
 */
export function updateActions({ facade, run }: ShellViewContext, update: UpdateStatus): HTMLElement {
  const dismiss = async () => {
    // Awaited before the row is hidden, so the buttons stay if the call fails. Without a version
    // there is nothing to put off, and the row is just hidden.
    if (update.latestVersion) await facade.dismissUpdate(update.latestVersion);
    // Hides the buttons only. The notice around them depends on the snapshot and changes in its
    // own `update`.
    setHidden(row, true);
  };
  const button = (label: string, key: string, action: () => Promise<void>) =>
    withFocusKey(
      shellButton(label, () => void run(key, action), 'text'),
      key,
    );
  const row = shellElement(
    'div',
    'tf-actions tf-update-actions',
    withFocusKey(
      shellButton('更新说明', () => openReleaseNotes(update), 'text'),
      'update-notes',
    ),
    button('去下载', 'update-download', () => facade.openUpdateDownload()),
    button('稍后', 'update-dismiss', dismiss),
  );
  return row;
}

function openReleaseNotes({ latestVersion, releaseNotes }: UpdateStatus): void {
  // An empty list of notes gets a sentence saying so, and not an empty dialog.
  const notes =
    releaseNotes.length > 0
      ? shellElement('ul', 'tf-dialog-points', ...releaseNotes.map((note) => shellTextElement('li', note)))
      : shellTextElement('p', '此版本未提供更新说明。', 'tf-muted');
  // A tab stop, so that long notes can be scrolled by keyboard.
  openDialog(
    `更新说明 · ${latestVersion}`,
    setAttributes(shellElement('div', 'tf-dialog-content', notes), { tabindex: 0 }),
  );
}
