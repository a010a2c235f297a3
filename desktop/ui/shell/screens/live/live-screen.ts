// What the seller sees during a broadcast. It is updated several times a second, always in place.
import { paymentFeaturesVisible } from '../../../account/payment/payment-features.ts';
import { setDisabled } from '../../../dom/busy.ts';
import { shellButton } from '../../../dom/controls.ts';
import { withFocusKey, withoutRepeatedClick } from '../../../dom/focus-key.ts';
import { shellIcon } from '../../../dom/icons.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { clicksInARow } from '../../../dom/stray-clicks.ts';
import { setAttributes, setHidden, setText, setTextOrHide } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import type { ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { createCommentsPanel } from '../../widgets/comments.ts';
import { microphoneLevelMeter, showLevel } from '../../widgets/level-meter.ts';
import { createPrimaryAction, stopSession } from '../../widgets/primary-action.ts';
import { createSettingSwitch, SUBTITLE_WINDOW_SETTING } from '../../widgets/setting-switch.ts';
import { openCorrectionDialog } from '../terms/term-dialog.ts';
import { openFaqBoard } from './faq-board.ts';
import { createBillingBlock, createCaptionArea, createStatusLine } from './live-parts.ts';
import { liveView, NEVER_INTERRUPTED, nextRecovery } from './live-view.ts';

export function renderLiveView(context: ShellViewContext): Screen {
  const title = shellElement('h1');
  const clock = shellElement('span', 'tf-live-clock');
  const dot = setAttributes(shellElement('span', 'tf-live-dot'), { 'aria-hidden': true });
  const audience = createStatusLine('tf-audience', { 'caught-up': 'check', behind: null, 'slow-down': 'alert' }, [
    'caught-up',
    'behind',
  ]);
  const billing = paymentFeaturesVisible() ? createBillingBlock(context) : null;
  const strip = createStatusLine(
    'tf-connection',
    { reconnecting: 'alert', missed: 'alert', restored: 'check', held: null, slow: 'alert' },
    // The banner is read aloud, and says more.
    ['missed'],
  );
  const captions = createCaptionArea();
  const comments = context.getSnapshot().publicChat.enabled ? createCommentsPanel() : null;
  const footer = createFooter(context);
  const stage = shellElement(
    'div',
    'tf-stage',
    strip.element,
    shellTextElement('span', 'AI生成', 'tf-ai-label'),
    captions.element,
  );
  const element = shellElement(
    'div',
    'tf-live',
    shellElement('div', 'tf-live-header', dot, title, clock, audience.element),
    billing?.element,
    shellElement('div', 'tf-live-body', stage, comments?.element),
    footer.element,
  );
  let recovery = NEVER_INTERRUPTED;

  function update(snapshot: ShellSnapshot): void {
    // First, because it measures its list: whatever was written before would be laid out in this task, beside the audio.
    comments?.update(snapshot.comments, snapshot.publicChat.notice);
    const now = performance.now();
    recovery = nextRecovery(recovery, snapshot, now);
    const view = liveView(snapshot, recovery, now);
    setAttributes(element, { 'data-activity': view.activity, 'data-strip': view.strip, 'data-fault': snapshot.fault });
    setText(title, view.title);
    setText(clock, view.clock);
    audience.draw(view.audienceLevel, view.audienceText);
    strip.draw(view.strip, view.stripText);
    billing?.draw(snapshot);
    footer.draw(view, snapshot);
    // The session clears its texts before it has ended, and the seller would be invited to speak.
    if (snapshot.phase !== 'stopping' || snapshot.captions.length > 0) captions.draw(snapshot.captions);
  }

  return { element, update };
}

function createFooter(context: ShellViewContext) {
  const { facade, getSnapshot, run } = context;
  const meter = microphoneLevelMeter();
  const subtitleSwitch = createSettingSwitch(context, SHELL_TEXT.subtitle, SUBTITLE_WINDOW_SETTING);
  const voiceName = shellElement('span', 'tf-ellipsis');
  const voice = shellElement('span', 'tf-live-voice', shellIcon('voice'), voiceName);
  const output = shellElement('span', 'tf-ellipsis');
  const primary = createPrimaryAction(() => stopSession(context), true);
  const hold = withFocusKey(shellButton(null, null), 'input-hold');
  let answeredAtMs = 0;
  hold.addEventListener('click', (event) => {
    // The second half of a double click would let the viewers hear what the seller wants to keep from them. So would a second
    // press while the page stood still, and the button had not shown its answer to the first one.
    if (clicksInARow(event) > 1 || event.timeStamp < answeredAtMs) return;
    void run('input-hold', () => facade.setInputHeld(!getSnapshot().inputHeld, event.timeStamp));
    answeredAtMs = Infinity;
    // The first frame draws the answer, and the second one begins when it is on the display.
    requestAnimationFrame(() => requestAnimationFrame(() => (answeredAtMs = performance.now())));
  });
  const faq = withFocusKey(
    shellButton(SHELL_TEXT.faq, () => openFaqBoard(context)),
    'live-faq',
  );
  const correction = withFocusKey(
    shellButton(SHELL_TEXT.correction, () => openCorrectionDialog(context), 'text'),
    'live-correction',
  );
  const tools = shellElement(
    'div',
    'tf-live-tools',
    shellElement('span', 'tf-live-level', shellIcon('mic'), meter),
    subtitleSwitch.element,
    shellElement('div', 'tf-live-route', voice, output),
  );
  const actions = shellElement('div', 'tf-live-actions', hold, faq, correction);

  return {
    element: withoutRepeatedClick(shellElement('footer', 'tf-live-footer', tools, primary.element, actions)),
    draw(view: ReturnType<typeof liveView>, snapshot: ShellSnapshot): void {
      primary.update(snapshot);
      showLevel(meter, snapshot.microphoneLevel);
      subtitleSwitch.update(snapshot);
      setText(voiceName, view.voice);
      setHidden(voice, !view.voice);
      setTextOrHide(output, view.output);
      setAttributes(output, { title: view.output });
      setTextOrHide(hold, view.holdLabel);
      setAttributes(hold, { 'aria-pressed': snapshot.inputHeld });
      setHidden(correction, !snapshot.correctionAllowed);
      setDisabled(correction, !snapshot.correctionAllowed);
    },
  };
}
