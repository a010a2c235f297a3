// The subtitle window's card and commands. A refusal by the host leaves the card as it was.
import { on } from '../../dom/listeners.ts';
import { setText } from '../../dom/update.ts';
import type { Port, WorkbenchPorts } from '../workbench-ports.ts';

type Ports = Pick<WorkbenchPorts, 'elements'> &
  Port<'host', 'showOverlay' | 'hideOverlay' | 'setOverlayClickThrough'> &
  Port<'state', 'live' | 'settings'>;

export function createOverlayCommands({ host, elements, state }: Ports) {
  async function showSubtitleOverlay(): Promise<void> {
    await host.showOverlay();
    setText(elements.overlayState, '显示中');
  }

  async function hideSubtitleOverlay(): Promise<void> {
    await host.hideOverlay();
    state.live.currentSession?.cancelExpectedSubtitleRender();
    setText(elements.overlayState, '未显示');
  }

  function renderClickThrough(): void {
    elements.clickThrough.checked = state.settings.currentSettings?.overlayClickThrough ?? false;
  }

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
    renderClickThrough,
    listeners: [
      ...[elements.showOverlay, elements.quickShowOverlay].map((button) => on(button, 'click', showSubtitleOverlay)),
      ...[elements.hideOverlay, elements.quickHideOverlay].map((button) => on(button, 'click', hideSubtitleOverlay)),
      on(elements.clickThrough, 'change', switchClickThrough),
    ],
  };
}
