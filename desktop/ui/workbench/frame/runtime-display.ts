// The header's pill and buttons, and the settings that a session locks, as the runtime state has them.
import { setDisabled } from '../../dom/busy.ts';
import { catchFocus } from '../../dom/focus-key.ts';
import { on } from '../../dom/listeners.ts';
import { shellElement } from '../../dom/shell-element.ts';
import { clicksInARow } from '../../dom/stray-clicks.ts';
import { setAttributes, setClass, setHidden, setText } from '../../dom/update.ts';
import { readPageMark, writePageMark } from '../../state/page-marks.ts';
import type { RuntimeState } from '../../state/view-states.ts';
import type { ReadinessCard } from '../readiness/readiness-card.ts';
import type { Port, WorkbenchPorts } from '../workbench-ports.ts';
import { liveTuningText } from './live-tuning.ts';

type Ports = Pick<WorkbenchPorts, 'elements'> &
  Port<'state', 'live'> &
  Port<'session', 'startLiveTranslation' | 'toggleTranslationPause'> &
  Port<'account', 'renderServiceSource'> & {
    readonly card: Pick<ReadinessCard, 'setReadiness' | 'problemArea' | 'renderStartControls' | 'closeReadinessDetail'>;
    /** The draws of everything else that depends on whether a session runs. */
    readonly runtimeStateRenderers: readonly (() => void)[];
    renderSetupGuide(): void;
  };

/**
 * Keys of the elements that a session locks as soon as it begins to start. A key may stand for one
 * control or a list of them.
 */
const LOCKED_FROM_THE_START = [
  'save',
  'connectionMode',
  'proxy',
  'probe',
  'microphone',
  'output',
  'device',
  'provider',
  'language',
  'outputModeChoices',
  'voice',
  'voicePreset',
  'voicePreview',
  'rate',
  'liveMixEnabled',
  'sourceVolume',
  'translatedVolume',
  'subtitleDisplayMode',
  'businessMarket',
] as const;
/**
 * The two style controls stay open during the start and are locked only once the session runs.
 */
const LOCKED_WHILE_RUNNING = [...LOCKED_FROM_THE_START, 'presenterStyle', 'customStyle'] as const;
type LockedControl = (typeof LOCKED_WHILE_RUNNING)[number];

function commandStatus(runtime: RuntimeState, label: string): string {
  if (runtime === 'running') return `${label} · 应急操作始终可用`;
  return runtime === 'error' ? `${label} · 可安全停止或查看状态` : '未运行 · 可先检查';
}

export function createRuntimeDisplay(ports: Ports) {
  const { elements, session, card } = ports;
  const { live } = ports.state;
  // The keys disabled by the last call of lockControls, which the next call needs to know what it
  // may enable again.
  let locked: readonly LockedControl[] = [];
  // The label last given to showState. It is kept apart from the pill's text, so that the pill can
  // return to it when a held input is released.
  let stateLabel = '未运行';

  /** Enables only what it had disabled itself: a panel may have its own reason to keep a control disabled. */
  function lockControls(controls: readonly LockedControl[]): void {
    // Goes through the old and the new locks together: a key in the new list is disabled, one only
    // in the old list is enabled. From running to stopped, the new list is empty and all 21 keys
    // open; from starting to running, the two style controls are added to the 19 already locked.
    for (const key of new Set([...locked, ...controls]))
      for (const control of [elements[key]].flat()) setDisabled(control, controls.includes(key));
    locked = controls;
  }

  function renderLiveTuningStatus(): void {
    setText(elements.liveTuningStatus, liveTuningText(live));
  }

  /** A held input leaves the session as it is, and its state would read as if it translated. */
  function renderPill(): void {
    const label = live.inputHeld ? '翻译已暂停' : stateLabel;
    // The pill holds a dot and a text, and textContent sees only the text. An unchanged label
    // therefore leaves the nodes alone.
    if (elements.runtime.textContent !== label)
      elements.runtime.replaceChildren(shellElement('span', 'state-dot'), label);
  }

  // Reads the runtime state from the page mark, so showState has to write that mark first, as
  // setRuntimeState does.
  function renderPauseButton(): void {
    renderPill();
    const { pauseTranslation: button } = elements;
    const settings = live.activeSessionSettings;
    const pausable = settings?.apiSource !== 'platform' && settings?.outputMode !== 'original';
    // A held input keeps the button in view even for a session that could not be paused, so that
    // there is a way to continue. The other three conditions limit it to a session that fully
    // runs.
    const shown =
      (pausable || live.inputHeld) &&
      readPageMark('runtime-state') === 'running' &&
      live.liveRunning &&
      !live.liveStarting;
    setHidden(button, !shown);
    // Once a stop is requested or a pause is stopping, the button stays visible but takes no
    // press.
    setDisabled(button, !shown || live.translationPauseGate.stopping || live.liveStopRequested);
    setText(button, live.paused ? '继续翻译' : '暂停翻译');
    setAttributes(button, { 'aria-pressed': live.paused });
  }

  function showState(runtime: RuntimeState, label: string): void {
    writePageMark('runtime-state', runtime);
    setClass(elements.runtime, `state-pill ${runtime}`);
    stateLabel = label;
    renderPill();
    card.renderStartControls();
  }

  // A lighter step than setRuntimeState: it runs none of the runtime renderers. The stop button is
  // enabled here and serves as cancel until setRuntimeState gives it its usual text back.
  function showStarting(): void {
    showState('starting', '正在启动');
    lockControls(LOCKED_FROM_THE_START);
    setText(elements.start, '正在启动…');
    setText(elements.stop, '取消');
    setDisabled(elements.stop, false);
    catchFocus(elements.workbenchMain);
  }

  // The detail is used only for the error state. If it is empty, the readiness card shows the
  // label followed by a request to check again.
  function setRuntimeState(runtime: RuntimeState, label: string, detail = ''): void {
    const running = runtime === 'running';
    if (running) card.closeReadinessDetail();
    showState(runtime, label);
    renderLiveTuningStatus();
    renderPauseButton();
    setText(elements.start, running ? '同传运行中' : '开始直播翻译');
    setText(elements.stop, '停止直播翻译');
    for (const button of [elements.stop, elements.quickStop]) setDisabled(button, !running);
    setClass(elements.commandBar, `live-command-bar ${runtime}`);
    setText(elements.commandStatus, commandStatus(runtime, label));
    // A state other than running may be reported while a start is still under way; the controls
    // then stay locked as at its beginning. Otherwise the empty list opens them all.
    if (running) lockControls(LOCKED_WHILE_RUNNING);
    else lockControls(live.liveStarting ? LOCKED_FROM_THE_START : []);

    // By now the page mark, the button texts and the locks have their new values, so a renderer
    // that reads them sees the new state.
    for (const render of ports.runtimeStateRenderers) render();
    if (running) card.setReadiness('running');
    if (runtime === 'error') card.setReadiness('error', detail || `${label}，请重新检查。`, card.problemArea());
    ports.renderSetupGuide();
    ports.account.renderServiceSource();
  }

  return {
    setRuntimeState,
    showStarting,
    // Only blocks a second press. The next showStarting or setRuntimeState decides anew whether
    // the button is enabled.
    showStopping: () => setDisabled(elements.stop, true),
    renderLiveTuningStatus,
    renderPauseButton,
    listeners: [
      on(elements.start, 'click', () => session.startLiveTranslation()),
      // The second half of a double click would go on with what the first has paused.
      on(elements.pauseTranslation, 'click', (event) =>
        clicksInARow(event) <= 1 ? session.toggleTranslationPause() : undefined,
      ),
    ],
  };
}
