// The workbench's message line, where every outcome of an action is told. The shell shows its errors and warnings.
import { isOneOf } from '../../src/shared/values.ts';
import { LatestLifetime, runAfter } from '../dom/lifetime.ts';
import type { ReportFailure } from '../dom/listeners.ts';
import { setHidden, setText } from '../dom/update.ts';
import { isPassingNotice, LIVE_NOTICES } from '../messages/live-notices.ts';
import { readStringField, userMessage } from '../messages/user-message.ts';
import type { UiElements } from './elements/ui-elements.ts';
import { readPageMark } from './page-marks.ts';

const PASSING_NOTICE_MS = 20_000;
/** Told again with every bit of the voice that the microphone hears. */
const ECHO_NOTICES = [LIVE_NOTICES.voiceInMicrophone, LIVE_NOTICES.voicePastHeadphones];
const TONES = ['normal', 'success', 'warning', 'error'] as const;
export type MessageTone = (typeof TONES)[number];

export interface MessageLine {
  showWorkbenchMessage(text: string, tone?: MessageTone): void;
  /** A note on how a session goes. The shell does not show it, so it leaves what the seller has yet to read. */
  showProgress(text: string, tone?: 'normal' | 'success'): void;
  /** Also writes the membership panel's own line. */
  showMemberMessage(text: string, tone?: MessageTone): void;
  /**
   * For the moment when a cause may have been mended: what was complained of is no longer true. With an ending, only a
   * failure whose text ends so.
   */
  withdrawFailure(ending?: string): void;
  /** Shows the error's message, or else the failure text, as an error. It fits `attachListeners`. */
  readonly showFailure: ReportFailure;
}

/** Writes any status line, with the tone as a class. An error passes the user-message lookup first. */
export function writeMessage(line: HTMLElement, text: string, tone: MessageTone = 'normal'): void {
  writeOwnMessage(line, tone === 'error' ? userMessage(text) : text, tone);
}

/** The same without the lookup, for a sentence that the panel wrote itself or has looked up already. */
export function writeOwnMessage(line: HTMLElement, text: string, tone: MessageTone = 'normal'): void {
  setText(line, text);
  for (const other of TONES) line.classList.toggle(other, other === tone);
}

/** Below a long form. In a low window, a refused save or a failed test would otherwise look as if nothing had happened. */
export function writeOutcomeInView(line: HTMLElement, text: string, tone: MessageTone = 'normal'): void {
  writeMessage(line, text, tone);
  // A mere note may come while the seller types further up.
  if (tone !== 'normal') line.scrollIntoView({ block: 'nearest' });
}

export function readMessage(line: HTMLElement): { text: string; tone: MessageTone } {
  return { text: line.textContent, tone: TONES.find((tone) => line.classList.contains(tone)) ?? 'normal' };
}

export function createMessageLine(
  elements: Pick<UiElements, 'message' | 'settingsMessage' | 'serviceSetupStatus' | 'memberMessage'>,
): MessageLine {
  const shown = new LatestLifetime();

  /** The text stays for support. Without its tone it leaves the shell's banner, where it would stand for hours. */
  const fade = () => writeOwnMessage(elements.message, elements.message.textContent);

  function fadeIfPassing(): void {
    const signal = shown.renew();
    if (isPassingNotice(elements.message.textContent)) runAfter(PASSING_NOTICE_MS, fade, { signal });
  }

  function showWorkbenchMessage(text: string, tone?: MessageTone): void {
    const shownNow = readMessage(elements.message);
    const outputChanged = shownNow.text === LIVE_NOTICES.outputFollowed && shownNow.tone !== 'normal';
    // Loudspeakers that took over bring both. That the viewers may hear nothing any more is worse than an echo.
    if (outputChanged && isOneOf(text, ECHO_NOTICES)) return;
    const inSetup = readPageMark('workspace-view') === 'setup';
    const inServiceSetup = inSetup && readPageMark('settings-section') === 'service';
    writeMessage(elements.message, text, tone);
    fadeIfPassing();
    writeMessage(elements.settingsMessage, text, tone);
    setHidden(elements.settingsMessage, !inSetup || inServiceSetup);
    if (inServiceSetup) writeOutcomeInView(elements.serviceSetupStatus, text, tone);
  }

  return {
    showWorkbenchMessage,
    showProgress(text, tone = 'normal') {
      const shownNow = readMessage(elements.message);
      // The voice tells itself when it is back, and that is a success.
      const reconnects = shownNow.text === LIVE_NOTICES.voiceReconnecting && tone === 'normal';
      const waits = isPassingNotice(shownNow.text) || reconnects;
      // What has lost its tone was there for long enough.
      if (shownNow.tone === 'normal' || !waits) showWorkbenchMessage(text, tone);
    },
    showMemberMessage(text, tone) {
      writeMessage(elements.memberMessage, text, tone);
      showWorkbenchMessage(text, tone);
    },
    withdrawFailure(ending = '') {
      const { text, tone } = readMessage(elements.message);
      if (tone === 'error' && text.endsWith(ending)) fade();
    },
    showFailure(error, failureText = '') {
      showWorkbenchMessage(readStringField(error, 'message') || failureText, 'error');
    },
  };
}
