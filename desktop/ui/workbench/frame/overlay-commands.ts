// The subtitle window's card and commands. A refusal by the host leaves the card as it was.
import { on } from '../../dom/listeners.ts';
import { setText } from '../../dom/update.ts';
import type { Port, WorkbenchPorts } from '../workbench-ports.ts';

type Ports = Pick<WorkbenchPorts, 'elements'> &
  Port<'host', 'showOverlay' | 'hideOverlay' | 'setOverlayClickThrough'> &
  Port<'messages', 'withdrawNotice'> &
  Port<'state', 'live' | 'settings'>;

export function createOverlayCommands({ host, elements, messages, state }: Ports) {
  // Follows the host's answers: it changes only after a show or hide call has succeeded.
  let shown = false;

  function noteShown(now: boolean): void {
    shown = now;
    setText(elements.overlayState, shown ? '显示中' : '未显示');
  }

  async function showSubtitleOverlay(): Promise<void> {
    await host.showOverlay();
    noteShown(true);
    // Whoever is still asked to open it presses again, and closes it.
    messages.withdrawNotice('subtitles');
  }

  // A rejected hide ends the method at the first line, so the session goes on expecting its
  // subtitle render and the card still says shown.
  async function hideSubtitleOverlay(): Promise<void> {
    await host.hideOverlay();
    state.live.currentSession?.cancelExpectedSubtitleRender();
    noteShown(false);
  }

  function renderClickThrough(): void {
    // Unchecked as long as no settings are there.
    elements.clickThrough.checked = state.settings.currentSettings?.overlayClickThrough ?? false;
  }

  // The checkbox has already changed when this runs. The host's answer, not the checkbox, goes
  // into the settings, and the redraw in the finally block sets the checkbox back when the host
  // refuses.
  async function switchClickThrough(): Promise<void> {
    try {
      const { enabled } = await host.setOverlayClickThrough(elements.clickThrough.checked);
      state.settings.patch({ overlayClickThrough: enabled });
    } finally {
      renderClickThrough();
    }
  }

  return {
    showSubtitleOverlay,
    hideSubtitleOverlay,
    // A function, because a plain value would stay at false, as it was on creation.
    subtitleOverlayShown: () => shown,
    renderClickThrough,
    listeners: [
      ...[elements.showOverlay, elements.quickShowOverlay].map((button) => on(button, 'click', showSubtitleOverlay)),
      ...[elements.hideOverlay, elements.quickHideOverlay].map((button) => on(button, 'click', hideSubtitleOverlay)),
      on(elements.clickThrough, 'change', switchClickThrough),
    ],
  };
}
