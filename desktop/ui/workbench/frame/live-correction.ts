// The live correction panel. The correction itself is the session's work.
import { setDisabled, whileBusy } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { setAttributes, setText, setValue } from '../../dom/update.ts';
import { selectedOutputMode } from '../../state/form-readers.ts';
import type { Port, WorkbenchPorts } from '../workbench-ports.ts';
import { correctedTerm, correctionView } from './correction-view.ts';
import type { Navigation } from './navigation.ts';

type Ports = Pick<WorkbenchPorts, 'elements'> &
  Port<'state', 'live' | 'probe'> &
  Port<'messages', 'showWorkbenchMessage'> &
  Port<'session', 'submitLiveCorrection'> &
  Pick<Navigation, 'showWorkspace'>;

export function createLiveCorrection(ports: Ports) {
  const { elements, messages, session, showWorkspace } = ports;
  const { live, probe } = ports.state;
  const { liveCorrectionPanel: panel, liveCorrectionSource: source, liveCorrectionTarget: target } = elements;

  // A given text stands in for the standard sentence until the next call; an empty one falls back
  // to it. Availability is worked out afresh either way.
  function renderLiveCorrectionAvailability(givenText?: string): void {
    const settings = live.activeSessionSettings;
    // A pause that is still being carried out counts as paused, so no correction is offered while
    // translation is stopping.
    const paused = live.translationPaused || live.translationPauseGate.stopping;
    // The provider found by the probe takes precedence over the one in the session's settings,
    // which serves when checkedProvider is null or undefined. Without settings or a checked
    // provider, usesQwen is false and the controls stay disabled.
    const { available, stateText } = correctionView({
      running: live.liveRunning,
      translating: !paused && live.currentSession !== null && live.runtimeSessionId !== '',
      onPlatform: settings?.apiSource === 'platform',
      usesQwen: (probe.checkedProvider ?? settings?.provider) === 'qwen',
      originalOnly: selectedOutputMode(elements) === 'original',
    });
    for (const control of [source, target, elements.liveCorrectionButton, elements.quickCorrection])
      setDisabled(control, !available);
    panel.classList.toggle('available', available);
    setText(elements.liveCorrectionState, givenText || stateText);
  }

  // The workspace is shown and the panel opened first, since a field that is not displayed cannot
  // take the focus. preventScroll keeps the focus call from jumping to the field and disturbing
  // the smooth scroll.
  function focusLiveCorrection(): void {
    showWorkspace('anchor');
    panel.open = true;
    panel.scrollIntoView({ behavior: 'smooth', block: 'center' });
    source.focus({ preventScroll: true });
  }

  // The outcome decides the tone, but an empty message shows nothing, whether or not the
  // correction was applied.
  async function submit(): Promise<void> {
    const { applied, message } = await session.submitLiveCorrection();
    if (message) messages.showWorkbenchMessage(message, applied ? 'success' : 'error');
  }

  const calls = {
    renderLiveCorrectionAvailability,
    // A suggestion must not overwrite what the seller is typing, so it is dropped while the source
    // field has the focus.
    suggestCorrectionSource(text: string): void {
      if (document.activeElement !== source) setValue(source, text);
    },
    // The saved phrases let a term such as "Dr." keep its mark; without a memory context
    // correctedTerm falls back to an empty map. The target is merely trimmed, so its punctuation
    // is kept.
    readLiveCorrection: () => ({
      sourceText: correctedTerm(source.value, live.sessionMemoryContext?.phrases),
      targetText: target.value.trim(),
    }),
    /** Undefined while an earlier correction is under way. */
    whileCorrecting: <Result>(work: () => Promise<Result>) => whileBusy(elements.liveCorrectionButton, work),
    // The source field is left as it is.
    clearCorrectionTarget: () => setValue(target, ''),
    // False is passed on as null, so the attribute is not given the text "false".
    markCorrectionRisk: (highRisk: boolean) => void setAttributes(panel, { 'data-high-risk': highRisk || null }),
  };

  return {
    calls,
    listeners: [
      on(elements.quickCorrection, 'click', focusLiveCorrection),
      on(elements.liveCorrectionButton, 'click', submit),
    ],
  };
}
