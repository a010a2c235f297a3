// The microphone, the output, and whether the streaming software is known to receive the voice.
import { setBusy } from '../../../dom/busy.ts';
import { shellButton } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import { shellIcon } from '../../../dom/icons.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import { playsNothing } from '../../../state/streamed-microphone.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import { speakerWarning } from '../../snapshot/output.ts';
import { canSpeak, checkOf, type ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { actionButton } from '../../widgets/action-button.ts';
import { shellBanner } from '../../widgets/blocks.ts';
import { MICROPHONE_SETTING, OUTPUT_SETTING } from '../../widgets/selector.ts';
import { note, rowCard, section, selectorRow, settingRow } from '../../widgets/setting-rows.ts';
import { openRoutingGuideDialog } from '../routing/routing-guide.ts';

/**
 * Builds the section for the microphone and the output, with a speaker warning when there is one,
 * a card for the subtitles-only mode, and the routing card. The routing card tells whether the
 * streaming software is confirmed to receive the voice, and offers the steps to get there. The
 * recheck button is made here and handed to that card, because the returned update has to reach it
 * later. That update touches nothing but this button, so the other texts and cards stand as the
 * snapshot had them at building.
 */
export function renderDevicesSection(context: ShellViewContext): Screen {
  const { facade, getSnapshot, isRunning } = context;
  const { outputMode } = getSnapshot();
  const warning = speakerWarning(getSnapshot());
  const recheck = actionButton(context, SHELL_TEXT.recheck, 'devices', facade.recheckDevices);
  const update = ({ locked }: ShellSnapshot) => setBusy(recheck, isRunning('devices'), locked);
  const element = section(
    '声音设备',
    rowCard(
      selectorRow(context, SHELL_TEXT.microphone, MICROPHONE_SETTING, 'settings-microphone'),
      selectorRow(context, '译音输出', OUTPUT_SETTING, 'settings-output'),
    ),
    warning && shellBanner(warning),
    outputMode === 'subtitles' && subtitlesOnlyCard(context),
    routingCard(context, recheck),
  );
  // A recheck may already be running when the section is built anew, so the new button takes on
  // its state at once instead of at the next snapshot.
  update(getSnapshot());
  return { element, update };
}

function subtitlesOnlyCard(context: ShellViewContext): HTMLElement {
  const snapshot = context.getSnapshot();
  // During a session, or when canSpeak denies a voice, the row merely states the mode and offers
  // no button. The tests expect this for the language 'uk'.
  if (snapshot.locked || !canSpeak(snapshot)) return rowCard(settingRow(SHELL_TEXT.subtitleOnly));
  const enable = actionButton(context, SHELL_TEXT.enableVoice, 'voice-output', context.facade.enableVoiceOutput);
  return rowCard(settingRow(SHELL_TEXT.subtitleOnly, enable), note(SHELL_TEXT.enableVoiceNote));
}

function routingCard(context: ShellViewContext, recheck: HTMLElement): HTMLElement {
  const { facade, getSnapshot } = context;
  const { locked, output, checks } = getSnapshot();
  const hasVoice = !playsNothing(getSnapshot());
  // A ready check counts only while there is a voice to receive. Without one the card is never
  // confirmed, and its text falls to the advice for the seller's own voice.
  const confirmed = hasVoice && checkOf({ checks }, 'audio')?.status === 'ready';
  const voiceAdvice = output.isVirtual ? SHELL_TEXT.routeManual : SHELL_TEXT.localPlaybackNote;
  const advice = hasVoice ? voiceAdvice : SHELL_TEXT.routeOwnVoiceDetail;
  // The snapshot is read at the click, so the guide opens on the output of that moment and not on
  // the one the card was built with.
  const guide = shellButton(SHELL_TEXT.routingSteps, () => openRoutingGuideDialog(getSnapshot()));
  const status = shellTextElement(
    'p',
    confirmed ? '✓ 直播软件接入已确认' : '⚠ 待确认直播软件接入',
    'tf-routing-status',
  );
  // Confirming takes its button away, so the status line inherits the focus.
  if (confirmed) setAttributes(withFocusKey(status, 'route-confirm'), { tabindex: -1 });
  // The status, the route test and the confirm button all need a voice, while the recheck and the
  // guide are there without one. The test is switched off during a session; confirming is not.
  const card = shellElement(
    'section',
    'tf-card tf-routing-card',
    shellElement('header', '', shellTextElement('h3', SHELL_TEXT.routing), hasVoice && status),
    shellTextElement('p', confirmed ? SHELL_TEXT.routeReconfirm : advice, 'tf-muted'),
    signalPath(),
    shellElement(
      'div',
      'tf-actions',
      recheck,
      withFocusKey(guide, 'routing-guide'),
      hasVoice && actionButton(context, SHELL_TEXT.routeTest, 'route-test', facade.runRouteTest, 'secondary', locked),
      hasVoice &&
        !confirmed &&
        actionButton(context, SHELL_TEXT.routeDone, 'route-confirm', facade.confirmRoute, 'primary'),
    ),
  );
  // A tabindex of -1 lets code focus the card, as when home leads here, without adding a stop for
  // the Tab key. signalPath is told nothing of the confirmation, so data-confirmed on the card is
  // what carries it.
  setAttributes(card, { tabindex: -1, 'aria-label': SHELL_TEXT.routing, 'data-confirmed': confirmed });
  return withFocusKey(card, 'settings-routing');
}

/** Decoration: the way of the sound, whose last stretch is dotted until it is confirmed. */
function signalPath(): HTMLElement {
  const picture = (src: string, width: number) => setAttributes(shellElement('img'), { src, width, alt: '' });
  const station = (drawing: Element, name: string) =>
    shellElement('figure', '', drawing, shellTextElement('figcaption', name));
  const cargo = shellElement('span', '', shellIcon('voice'), shellIcon('caption'));
  const path = shellElement(
    'div',
    'tf-signal-path',
    station(shellElement('span', 'tf-icon-tile', shellIcon('mic')), SHELL_TEXT.microphone),
    shellElement('div', 'tf-signal-arrow'),
    station(picture('app-icon.png', 68), SHELL_TEXT.brand),
    shellElement('div', 'tf-signal-arrow tf-signal-arrow--out', cargo),
    station(picture('assets/routing/live-software.svg', 146), SHELL_TEXT.liveSoftware),
  );
  // This hides the captions from screen readers too, so nothing that must be read or focused
  // belongs inside.
  return setAttributes(path, { 'aria-hidden': true });
}
