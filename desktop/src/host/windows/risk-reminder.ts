// A short warning that only the seller sees: its window is kept out of every screen capture and takes no input.
import { backgroundTimers } from '../../base/background-timers.ts';
import { MAX_SCANNED_LENGTH } from '../../business/checks/risk-scan.ts';
import { speechRiskReminder } from '../../business/checks/speech-risk-reminder.ts';
import type { Display, PageWindow, Windows } from '../../platform/platform.ts';
import type { Rectangle } from '../../shared/geometry.ts';
import type { Timer, Timers } from '../../shared/timers.ts';
import { clamp, textOf } from '../../shared/values.ts';
import { DEFAULT_PROFILE } from './page-security.ts';
import { REMINDER_TITLE, riskReminderMarkup } from './risk-reminder-markup.ts';

export const RISK_REMINDER_MS = 6000;
export const NO_SPEECH_REMINDER = '好一会儿没听到说话了：看看麦克风有没有插好、选对，有没有被静音';

function reminderBounds(workArea: Rectangle): Rectangle {
  const width = clamp(workArea.width - 32, 320, 640);
  return { x: Math.round(workArea.x + (workArea.width - width) / 2), y: workArea.y + 16, width, height: 80 };
}

export interface RiskReminderOptions {
  readonly windows: Windows;
  readonly displayForMainWindow: () => Display;
  readonly isQuitting: () => boolean;
  readonly timers?: Timers;
}

export function createRiskReminder(options: RiskReminderOptions) {
  const { windows, displayForMainWindow, isQuitting, timers = backgroundTimers } = options;
  let current: PageWindow | null = null;
  let hideTimer: Timer | undefined;

  function createWindow(bounds: Rectangle): PageWindow {
    const window = windows.create({
      role: 'reminder',
      profile: DEFAULT_PROFILE,
      title: REMINDER_TITLE,
      bounds,
      scripts: false,
      transparent: true,
      alwaysOnTop: 'screen-saver',
      notice: true,
    });
    window.on('closed', () => (current = null));
    return window;
  }

  function showToSeller(window: PageWindow): void {
    // In this order: Windows 10 leaves it out of a capture only if clicks already pass through it when it is protected.
    window.setClickThrough(true);
    window.setContentProtection(true);
    window.show({ focus: false });
  }

  function showRiskReminder(text: string): void {
    if (!text || isQuitting()) return;
    const bounds = reminderBounds(displayForMainWindow().workArea);
    current?.setBounds(bounds);
    current ??= createWindow(bounds);
    timers.clearTimer(hideTimer);
    hideTimer = timers.setTimer(() => {
      hideTimer = undefined;
      current?.hide();
    }, RISK_REMINDER_MS);
    current.loadMarkup(riskReminderMarkup(text)).then(
      // If the page loaded after the reminder expired, do not show it: nothing would hide it again.
      () => hideTimer && current && showToSeller(current),
      // Ignored: a newer reminder replaced this one, or the window was closed.
      () => {},
    );
  }

  return Object.freeze({
    /** Takes a final source sentence as a page sent it. */
    speechRiskReminder(sentence: unknown): { shown: boolean } {
      const reminder = speechRiskReminder(textOf(sentence).slice(0, MAX_SCANNED_LENGTH));
      showRiskReminder(reminder);
      return { shown: reminder !== '' };
    },

    noSpeechReminder(): { shown: boolean } {
      showRiskReminder(NO_SPEECH_REMINDER);
      return { shown: true };
    },
  });
}

export type RiskReminder = ReturnType<typeof createRiskReminder>;
