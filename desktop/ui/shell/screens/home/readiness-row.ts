// The three things that must be ready before going live, each with its one-click fix.
import { setDisabled } from '../../../dom/busy.ts';
import { shellButton } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { LatestLifetime, runAfter } from '../../../dom/lifetime.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes, setHidden, setText, setTextOrHide } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { ShellViewContext } from '../../frame/screen.ts';
import type { ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { showMark, stateMark } from '../../widgets/blocks.ts';
import { microphoneLevelMeter, showLevel } from '../../widgets/level-meter.ts';
import type { Readiness } from './home-view.ts';

export const MICROPHONE_KEY = 'ready-microphone';

/** Above this share of the level bar somebody speaks. Only above half of it does the microphone count as heard. */
const FAINT_LEVEL = 0.3;
/** Whoever was asked for a word has said it by then. */
const WORD_WITHIN_MS = 6000;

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

export function createReadinessRow({ facade, go, run }: ShellViewContext) {
  const fix = (label: string, key: string, action: () => Promise<void>) =>
    withFocusKey(
      shellButton(label, () => void run(key, action), 'text'),
      `ready-${key}`,
    );
  const meter = microphoneLevelMeter();
  const speakNow = setAttributes(shellElement('span', 'tf-ready-prompt'), { role: 'status' });
  const recheck = fix(SHELL_TEXT.recheck, 'devices', () => facade.recheckDevices());
  const openOverlay = fix('打开', 'overlay', () => facade.showOverlay());
  const routingDetail = shellElement('span', 'tf-muted tf-ellipsis');
  const routingLink = shellTextElement('span', SHELL_TEXT.settings, 'tf-ready-link');

  const microphone = withFocusKey(shellElement('div'), MICROPHONE_KEY);
  const routing = withFocusKey(
    shellButton(null, () => go('settings', 'routing'), 'ready'),
    'ready-routing',
  );
  const subtitles = shellElement('div');
  const waits = new LatestLifetime();
  let waitsForWord = false;
  let faint = false;
  let silent = false;
  const drawMicrophone = readinessItem(microphone, SHELL_TEXT.microphone, meter, speakNow, recheck);
  const drawRouting = readinessItem(routing, SHELL_TEXT.liveSoftware, routingDetail, routingLink);
  const drawSubtitles = readinessItem(subtitles, '字幕', openOverlay);
  const element = shellElement('div', 'tf-readiness', microphone, routing, subtitles);

  function drawPrompt(): void {
    const request = silent ? '请说句话；音量条不动时，请检查静音键和音量' : '请说句话确认音量条';
    const prompt = faint ? '声音太小，请调高麦克风音量' : request;
    setTextOrHide(speakNow, waitsForWord ? prompt : '');
  }

  function beginOrEndWait(): void {
    waitsForWord = !waitsForWord;
    faint = silent = false;
    const signal = waits.renew();
    const noteSilence = () => {
      silent = true;
      drawPrompt();
    };
    if (waitsForWord) runAfter(WORD_WITHIN_MS, noteSilence, { signal });
  }

  return {
    element: setAttributes(element, { role: 'group', 'aria-label': '准备状态' }),
    draw(items: Items, { locked, microphoneLevel, microphoneListening, subtitle }: ShellSnapshot): void {
      const { detail } = items.routing;
      drawMicrophone(items.microphone);
      drawRouting(items.routing);
      drawSubtitles(items.subtitles);
      showLevel(meter, microphoneLevel);
      if (items.microphone.state !== 'neutral') setAttributes(microphone, { 'data-highlighted': null });
      // A press on start goes no further until the microphone was heard, and the seller must know what it waits for.
      const unheard = microphoneListening && items.microphone.state === 'neutral';
      if (unheard !== waitsForWord) beginOrEndWait();
      faint ||= microphoneLevel > FAINT_LEVEL;
      drawPrompt();
      setText(routingDetail, detail);
      setAttributes(routing, { 'aria-label': `${SHELL_TEXT.liveSoftware}：${detail}，打开直播软件接入设置` });
      setHidden(recheck, items.microphone.state === 'ready');
      setHidden(openOverlay, subtitle.visible);
      for (const button of [recheck, openOverlay]) setDisabled(button, locked);
    },
  };
}
