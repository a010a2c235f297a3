// Closing the main window ends a running sale, and a stray click must not: the seller is asked first.
import type { Dialogs, PageWindow } from '../../platform/platform.ts';
import { SingleFlight } from '../../shared/async.ts';
import { LAST_WORDS_LIMIT_MS } from '../../shared/session-control/start-and-stop.ts';
import type { Timers } from '../../shared/timers.ts';
import { appName } from '../about-application.ts';

/** The sound of the last words may take some seconds more. */
const PAGE_LIMIT_MS = LAST_WORDS_LIMIT_MS + 30_000;

export interface CloseQuestionPorts {
  readonly dialogs: Dialogs;
  readonly window: () => PageWindow | null;
  readonly isQuitting: () => boolean;
  readonly liveSessionId: () => string | null;
  /** The page is to end the session with its last sentence, and then to close the window. */
  readonly onConfirmed: () => void;
  /** For a page that hangs: its session would go on, and cost money. */
  readonly quit: () => void;
  readonly timers: Timers;
}

/** For the window's `closing` event. After a yes, a second try closes at once, whatever the page does. */
export function createCloseQuestion({ dialogs, window, onConfirmed, timers, ...host }: CloseQuestionPorts) {
  const question = new SingleFlight<void>();
  let confirmedId: string | null = null;

  async function ask(sessionId: string): Promise<void> {
    // The task bar also closes a minimized window, which would hide its question.
    window()?.present();
    const answer = await dialogs.ask({
      over: window(),
      kind: 'question',
      title: appName,
      message: '这场翻译还没有结束，要结束并退出吗？',
      detail: '退出后，观众听不到译音，也看不到字幕。直播不会停，要下播请到直播软件里操作。',
      // The live screen's words for the end of a pause would promise that here, too.
      buttons: ['不退出', '结束并退出'],
      defaultButton: 0,
      cancelButton: 0,
    });
    if (answer !== 1) return;
    confirmedId = sessionId;
    onConfirmed();
    timers.setTimer(() => host.liveSessionId() === sessionId && host.quit(), PAGE_LIMIT_MS);
  }

  return (keep: () => void): void => {
    const sessionId = host.liveSessionId();
    if (host.isQuitting() || sessionId === null || sessionId === confirmedId) return;
    keep();
    void question.run(() => ask(sessionId));
  };
}
