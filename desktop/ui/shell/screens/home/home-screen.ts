// The translation desk between sessions: one big button, the choices of a broadcast, and what must be ready.
import { paymentFeaturesVisible } from '../../../account/payment/payment-features.ts';
import { shellButton } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes, setHidden, setText, setTextOrHide } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import { checkOf, type ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { shellBanner } from '../../widgets/blocks.ts';
import { createPrimaryAction, stopSession } from '../../widgets/primary-action.ts';
import { createProblemLine } from '../../widgets/problem-line.ts';
import { createSelector, LANGUAGE_SETTING, OUTPUT_SETTING, VOICE_SETTING } from '../../widgets/selector.ts';
import { createSettingSwitch, SUBTITLE_WINDOW_SETTING } from '../../widgets/setting-switch.ts';
import { createUpdateNotice } from '../../widgets/update-notice.ts';
import { homeView } from './home-view.ts';
import { isStartBlocked, prepareAndStart } from './prepare-and-start.ts';
import { createReadinessRow, MICROPHONE_KEY } from './readiness-row.ts';
import { createSilenceLine } from './silence-line.ts';

/** A start goes no further until the microphone was heard. */
const waitsForWord = (snapshot: ShellSnapshot) =>
  !isStartBlocked(snapshot) && checkOf(snapshot, 'microphone')?.status === 'pending';

/**
 * `shellBanner` is called once for each warning, and later draws only rewrite the paragraph inside
 * it. An empty text hides the whole banner, frame included, so a caller clears a warning by
 * passing ''.
 */
function drawWarning(banner: HTMLElement, text: string): void {
  setText(banner.querySelector('p')!, text);
  setHidden(banner, !text);
}

/**
 * Builds each element a single time and returns one `update` that redraws them in place, so focus
 * stays where it is between snapshots. `homeView` decides what is said; the widgets made here keep
 * their own elements and are handed the snapshot or their slice of the view.
 */
export function renderHomeView(context: ShellViewContext): Screen {
  const { facade, getSnapshot, go, highlight, isRunning, run } = context;
  const updateNotice = createUpdateNotice(context);
  const primary = createPrimaryAction((action) => (action === 'stop' ? stopSession(context) : void start()));
  const description = shellElement('p', 'tf-home-description');
  const speakerWarning = shellBanner('');
  const microphoneWarning = shellBanner('');
  const silence = createSilenceLine(context);
  const problem = createProblemLine(context);
  const language = createSelector(context, LANGUAGE_SETTING, 'language-selector', SHELL_TEXT.language);
  const voice = createSelector(context, VOICE_SETTING, 'voice-selector', '声音');
  const output = createSelector(context, OUTPUT_SETTING, 'output-selector', '译音输出');
  const subtitleSwitch = createSettingSwitch(context, SHELL_TEXT.subtitle, SUBTITLE_WINDOW_SETTING);
  const readiness = createReadinessRow(context);
  const billingNote = shellElement('p', 'tf-muted');
  // Made without a label, because its text changes with the state of the public chat: `update`
  // writes it, or hides the link when the text is empty.
  const chatLink = withFocusKey(
    shellButton(null, () => go('settings', 'comments'), 'text'),
    'home-comments',
  );

  async function start(): Promise<void> {
    // Taken at the press, before anything is awaited. `prepareAndStart` compares it with the
    // account of every later snapshot, so a change of account in between ends the sequence instead
    // of starting a session for someone else.
    const accountId = getSnapshot().account.id;
    // The key 'start' is the one that `update` asks for with `isRunning('start')`. Both must stay
    // the same, or the big button no longer knows that a start is under way.
    await run('start', async () => {
      // Over speech, the microphone that was taken instead is heard at once, and the seller may believe that the sale runs.
      if (await prepareAndStart(facade, accountId)) highlight(MICROPHONE_KEY);
    });
    // The snapshot is read afresh, since the one from before the run is outdated. It covers the
    // ending in which the microphone is still unheard and `prepareAndStart` gave no true. After a
    // start that succeeded, the active session counts as blocked, and nothing is highlighted.
    if (waitsForWord(facade.getSnapshot())) highlight(MICROPHONE_KEY);
  }

  function update(snapshot: ShellSnapshot): void {
    // All texts come from this one call, so the lines below agree with each other within a draw.
    const view = homeView(snapshot, paymentFeaturesVisible());
    updateNotice.update();
    primary.update(snapshot, isStartBlocked(snapshot), isRunning('start'));
    setTextOrHide(description, view.description);
    drawWarning(speakerWarning, view.speakerWarning);
    drawWarning(microphoneWarning, view.microphoneWarning);
    // The silence line has a button that changes a setting, so it also needs to know whether the
    // settings are locked.
    silence.draw(view.silence, snapshot.locked);
    problem.update(snapshot);
    for (const selector of [language, voice, output]) selector.update(snapshot);
    // `speaks` is false only for the output mode 'subtitles'. Voice and output device then have no
    // use, while the language selector stays, as subtitles are translated too. The hidden
    // selectors are still updated above and are current when they come back.
    for (const { element } of [voice, output]) setHidden(element, !view.speaks);
    subtitleSwitch.update(snapshot, snapshot.locked);
    readiness.draw(view, snapshot);
    setText(billingNote, view.billingNote);
    setTextOrHide(chatLink, view.chatLink);
    setAttributes(chatLink, { 'data-state': snapshot.publicChat.problem ? 'alert' : null });
    setAttributes(element, { 'aria-busy': snapshot.devicesRead ? null : true });
  }

  const warnings = shellElement(
    'div',
    'tf-home-warnings',
    silence.element,
    microphoneWarning,
    speakerWarning,
    problem.element,
  );
  const sky = shellElement('div', 'tf-sky', shellTextElement('h1', '同传翻译'), primary.element, description, warnings);
  const choices = [language, voice, output, subtitleSwitch].map(({ element }) => element);
  const sea = shellElement(
    'div',
    'tf-sea',
    shellElement('div', 'tf-card tf-home-choices', ...choices),
    readiness.element,
    shellElement('footer', 'tf-home-footer', billingNote, chatLink),
  );
  // `update` writes to this constant, so the first call has to stay below it: a call any earlier
  // would throw a ReferenceError.
  const element = shellElement('div', 'tf-home tf-horizon', updateNotice.element, sky, sea);
  // The frame gives the focus back before its first update, and a hidden or disabled control cannot take it.
  update(getSnapshot());
  return { element, update };
}
