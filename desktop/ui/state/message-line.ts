// The workbench's message line, where every outcome of an action is told. The shell shows its errors and warnings.
import { isOneOf } from '../../src/shared/values.ts';
import { LatestLifetime, runAfter } from '../dom/lifetime.ts';
import type { ReportFailure } from '../dom/listeners.ts';
import { setHidden, setText } from '../dom/update.ts';
import { LIVE_NOTICES } from '../messages/live-notices.ts';
import type { Notice } from '../messages/notice.ts';
import { failureNotice, readStringField, userMessage } from '../messages/user-message.ts';
import type { UiElements } from './elements/ui-elements.ts';
import { readPageMark } from './page-marks.ts';

const MOMENT_SHOWN_MS = 20_000;
/** Told again with every bit of the voice that the microphone hears. */
const ECHO_NOTICES = [LIVE_NOTICES.voiceInMicrophone, LIVE_NOTICES.voicePastHeadphones];
const TONES = ['normal', 'success', 'warning', 'error'] as const;
export type MessageTone = (typeof TONES)[number];

export interface MessageLine {
  shown(): { readonly notice: Notice; readonly tone: MessageTone };
  /** A text is the outcome of an action. */
  showWorkbenchMessage(message: string | Notice, tone?: MessageTone): void;
  /** A note on how a session goes. The shell does not show it, so it leaves what the seller has yet to read. */
  showProgress(text: string, tone?: 'normal' | 'success'): void;
  /** Also writes the membership panel's own line. */
  showMemberMessage(text: string, tone?: MessageTone): void;
  /**
   * For the moment when a cause may have been mended: what was complained of is no longer true. With an ending, only a
   * failure whose text ends so.
   */
  withdrawFailure(ending?: string): void;
  /** For whoever has just changed what such a notice tells of. */
  withdrawNotice(about: NonNullable<Notice['about']>): void;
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
  writeOwnMessage(line, text, tone);
  // A mere note may come while the seller types further up.
  if (tone !== 'normal') line.scrollIntoView({ block: 'nearest' });
}

export function createMessageLine(
  elements: Pick<UiElements, 'message' | 'settingsMessage' | 'serviceSetupStatus' | 'memberMessage'>,
): MessageLine {
  const lifetimes = new LatestLifetime();
  let shown: ReturnType<MessageLine['shown']> = { notice: failureNotice(''), tone: 'normal' };

  /** The text stays for support. Without its tone it leaves the shell's banner, where it would stand for hours. */
  function fade(): void {
    shown = { ...shown, tone: 'normal' };
    writeOwnMessage(elements.message, elements.message.textContent);
  }

  function showWorkbenchMessage(message: string | Notice, tone: MessageTone = 'normal'): void {
    const outputChanged = shown.notice === LIVE_NOTICES.outputFollowed && shown.tone !== 'normal';
    // Loudspeakers that took over bring both. That the viewers may hear nothing any more is worse than an echo.
    if (outputChanged && isOneOf(message, ECHO_NOTICES)) return;
    const notice = typeof message === 'string' ? failureNotice(message) : message;
    // The workbench shows all but a failure as it was written.
    const text = typeof message === 'string' && tone !== 'error' ? message : notice.running;
    shown = { notice, tone };
    const signal = lifetimes.renew();
    if (notice.tellsOf === 'moment') runAfter(MOMENT_SHOWN_MS, fade, { signal });
    const inSetup = readPageMark('workspace-view') === 'setup';
    const inServiceSetup = inSetup && readPageMark('settings-section') === 'service';
    writeOwnMessage(elements.message, text, tone);
    writeOwnMessage(elements.settingsMessage, text, tone);
    setHidden(elements.settingsMessage, !inSetup || inServiceSetup);
    if (inServiceSetup) writeOutcomeInView(elements.serviceSetupStatus, text, tone);
  }

  return {
    shown: () => shown,
    showWorkbenchMessage,
    showProgress(text, tone = 'normal') {
      // The voice tells itself when it is back, and that is a success.
      const reconnects = shown.notice === LIVE_NOTICES.voiceReconnecting && tone === 'normal';
      const waits = shown.notice.tellsOf === 'moment' || reconnects;
      // What has lost its tone was there for long enough.
      if (shown.tone === 'normal' || !waits) showWorkbenchMessage(text, tone);
    },
    showMemberMessage(text, tone) {
      writeMessage(elements.memberMessage, text, tone);
      showWorkbenchMessage(text, tone);
    },
    withdrawFailure(ending = '') {
      if (shown.tone === 'error' && shown.notice.running.endsWith(ending)) fade();
    },
    withdrawNotice(about) {
      if (shown.notice.about === about) showWorkbenchMessage('');
    },
    showFailure(error, failureText = '') {
      showWorkbenchMessage(readStringField(error, 'message') || failureText, 'error');
    },
  };
}
