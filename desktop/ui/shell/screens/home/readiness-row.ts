// The three things that must be ready before going live, each with its one-click fix.
import { setBusy, setDisabled } from '../../../dom/busy.ts';
import { shellButton } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes, setHidden, setText, setTextOrHide } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { ShellViewContext } from '../../frame/screen.ts';
import type { ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { showMark, stateMark } from '../../widgets/blocks.ts';
import { microphoneLevelMeter, showLevel } from '../../widgets/level-meter.ts';
import { createMicrophoneChange } from '../../widgets/microphone-change.ts';
import { createWordRequest } from '../../widgets/word-request.ts';
import type { Readiness } from './home-view.ts';

/**
 * Shared with the home screen, which highlights the item by this key after a start that could not
 * go on.
 */
export const MICROPHONE_KEY = 'ready-microphone';

/**
 * The keys match those of `homeView`, so its result can be passed to `draw` as it is.
 */
type Items = Readonly<Record<'microphone' | 'routing' | 'subtitles', Readiness>>;

/** Fills `element`, and returns the function that draws it. */
function readinessItem(element: HTMLElement, label: string, ...extras: HTMLElement[]): (item: Readiness) => void {
  const mark = stateMark('neutral');
  element.classList.add('tf-ready-item');
  element.append(mark, shellTextElement('strong', label), ...extras);
  return ({ state, detail }) => {
    showMark(mark, state);
    setAttributes(element, { 'data-state': state, title: detail });
  };
}

export function createReadinessRow(context: ShellViewContext) {
  const { facade, go, isRunning, run } = context;
  // One key serves two ends: 'devices' names the run, which `draw` looks up with
  // `isRunning('devices')`, and becomes 'ready-devices' as the focus key.
  const fix = (label: string, key: string, action: () => Promise<void>) =>
    withFocusKey(
      shellButton(label, () => void run(key, action), 'text'),
      `ready-${key}`,
    );
  const meter = microphoneLevelMeter();
  const speakNow = setAttributes(shellElement('span', 'tf-ready-prompt'), { role: 'status' });
  const change = createMicrophoneChange(context);
  const recheck = fix(SHELL_TEXT.recheck, 'devices', () => facade.recheckDevices());
  const openOverlay = fix('打开', 'overlay', () => facade.showOverlay());
  const routingDetail = shellElement('span', 'tf-muted tf-ellipsis');
  const routingLink = shellTextElement('span', SHELL_TEXT.settings, 'tf-ready-link');

  const microphone = withFocusKey(shellElement('div'), MICROPHONE_KEY);
  // The whole item is a button here, while the other two are plain blocks with buttons inside.
  // HTML allows no button within a button, which is why the link to the settings is a mere span.
  const routing = withFocusKey(
    shellButton(null, () => go('settings', 'routing'), 'ready'),
    'ready-routing',
  );
  const subtitles = shellElement('div');
  // The start that asked for the word has ended, and whoever has said it may believe that the sale runs.
  const startAgain = () =>
    microphone.matches('[data-highlighted][data-state=ready]') ? '听到了，请再点“开始翻译”' : '';
  const drawRequest = createWordRequest((text, inVain) => {
    // The request for a word goes first. Only when it is empty can the line ask for another press
    // on start, and only if the item is both highlighted and ready.
    setTextOrHide(speakNow, text || startAgain());
    // Comes before the recheck button is shown or hidden, because that depends on whether the
    // change is on offer.
    change.offer(inVain);
    // There is room for one of them.
    setHidden(recheck, microphone.dataset.state === 'ready' || !change.element.hidden);
  });
  const drawMicrophone = readinessItem(microphone, SHELL_TEXT.microphone, meter, speakNow, recheck, change.element);
  const drawRouting = readinessItem(routing, SHELL_TEXT.liveSoftware, routingDetail, routingLink);
  const drawSubtitles = readinessItem(subtitles, '字幕', openOverlay);
  const element = shellElement('div', 'tf-readiness', microphone, routing, subtitles);

  return {
    element: setAttributes(element, { role: 'group', 'aria-label': '准备状态' }),
    draw(items: Items, { locked, microphoneLevel, microphoneListening, subtitle }: ShellSnapshot): void {
      const { detail } = items.routing;
      // Draws the microphone before the word request below, whose callback reads the state back
      // from `data-state` on the element. The other way round it would judge by the state of the
      // draw before.
      drawMicrophone(items.microphone);
      drawRouting(items.routing);
      drawSubtitles(items.subtitles);
      showLevel(meter, microphoneLevel);
      // The highlight must outlive the change from neutral to ready, or the hint to press start
      // again would never show. It ends when the microphone needs attention or a session locks the
      // settings, as the hint would then be wrong.
      if (items.microphone.state === 'alert' || locked) setAttributes(microphone, { 'data-highlighted': null });
      // A neutral mark stands for a microphone not yet heard. The word is asked for only while
      // something listens, since nobody could hear the answer otherwise.
      drawRequest(microphoneListening && items.microphone.state === 'neutral', microphoneLevel);
      setText(routingDetail, detail);
      // An `aria-label` replaces the content of the button for a screen reader, so the detail has
      // to be repeated in it.
      setAttributes(routing, { 'aria-label': `${SHELL_TEXT.liveSoftware}：${detail}，打开直播软件接入设置` });
      setHidden(openOverlay, subtitle.visible);
      // Busy only for a run under 'devices', the one this button begins.
      setBusy(recheck, isRunning('devices'), locked);
      setDisabled(openOverlay, locked);
    },
  };
}
