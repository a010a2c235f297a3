// The view "ended": the summary of the session that the seller has just stopped, and its records.
import { steadyNow } from '../../../src/shared/timers.ts';
import { on } from '../../dom/listeners.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { setAttributes, setHidden, setText } from '../../dom/update.ts';
import type { WorkspaceView } from '../../state/view-states.ts';
import { createDetailView } from '../lists/detail-view.ts';
import type { Port, WorkbenchPorts } from '../workbench-ports.ts';
import { emptyListNote, type ListedSentence } from './sentence-rows.ts';
import { sessionEndTexts, summariseSession, type SessionEndSummary } from './session-end-summary.ts';

type Ports = Pick<WorkbenchPorts, 'elements'> &
  Port<'state', 'live' | 'lastSession'> &
  Port<'session', 'startLiveTranslation'> &
  Port<'panels', 'sessionChatItems'> & {
    sentences(): readonly ListedSentence[];
    showWorkspace(view: WorkspaceView): void;
  };

function recordRow({ title, detail, state }: SessionEndSummary['records'][number]): HTMLElement {
  const texts = shellElement('div', '', shellTextElement('strong', title), shellTextElement('small', detail));
  return setAttributes(shellElement('div', 'session-record', texts, shellTextElement('span', state)), {
    role: 'listitem',
  });
}

/**
 * Building and showing a summary are separate steps: the caller can build it while the sentences
 * and chat items are still there, and show it later.
 */
export function createSessionEndPanel({ elements, state, session, panels, sentences, showWorkspace }: Ports) {
  const { sessionEndDetailList: list } = elements;
  const { sessionEndTitle, sessionEndCounts, source, translation, preview } = elements;
  const lines = [sessionEndTitle, sessionEndCounts, source, translation, preview];
  // The texts that the lines had when the panel was created. It must therefore be created before a
  // session writes to them, or forgetLastSession would bring that session's texts back.
  const idleTexts = lines.map((line) => line.textContent);
  // The summary whose records the detail view lists. Null before the first session end and after a
  // drop, and opening the detail then does nothing.
  let currentSessionEndSummary: SessionEndSummary | null = null;
  const detail = createDetailView({
    card: elements.sessionEndPanel,
    view: elements.sessionEndDetailView,
    back: elements.sessionEndDetailBack,
    opener: elements.sessionEndDetail,
    // Hides the summary and returns the function that brings it back, so the detail view needs to
    // know nothing of what it covers.
    cover() {
      setHidden(elements.sessionEndSummary, true);
      return () => setHidden(elements.sessionEndSummary, false);
    },
  });

  // Reads the sentences, the chat items and the start time at the moment of the call, so it must
  // run before any of them is cleared for the next session.
  function buildSessionEndSummary(): SessionEndSummary {
    return summariseSession({
      startedAtEpochMs: state.live.sessionStartedAtEpochMs,
      nowEpochMs: steadyNow(),
      sentences: sentences(),
      chatItems: panels.sessionChatItems(),
    });
  }

  /** Keeps and draws the summary, and shows the view "ended". */
  function showSessionEnd(summary: SessionEndSummary): void {
    // The account may have changed while the stop was under way.
    if (!state.lastSession.belongsToAccount) return;
    currentSessionEndSummary = summary;
    const { title, counts, recordCount } = sessionEndTexts(summary);
    setText(elements.sessionEndTitle, title);
    setText(elements.sessionEndCounts, counts);
    setText(elements.sessionEndDetailCount, recordCount);
    // Closing the detail first makes the view open on the new summary, even if the records of an
    // earlier session were still open.
    detail.close();
    showWorkspace('ended');
  }

  /** The rows are built only now: a long session has thousands, and most sellers never see this panel. */
  function openSessionEndDetail(): void {
    if (!currentSessionEndSummary) return;
    const { records } = currentSessionEndSummary;
    // The rows of an earlier opening may still be here, since closing the detail does not remove
    // them. Without this, each opening would add the records again.
    list.replaceChildren();
    for (const record of records) list.append(recordRow(record));
    if (records.length === 0) list.append(emptyListNote('本场没有可显示的记录'));
    detail.open();
  }

  // Forgets the summary and frees its rows, but leaves the view and the summary's texts as they
  // are. Callers that want another view have to change it themselves.
  function dropSessionEnd(): void {
    currentSessionEndSummary = null;
    detail.close();
    list.replaceChildren();
  }

  /** Also takes away the last sentence, which stays on the card after a stop. */
  function forgetLastSession(): void {
    dropSessionEnd();
    // The two lists run in parallel, so each line gets back the text stored under its own index.
    for (const [index, line] of lines.entries()) setText(line, idleTexts[index]!);
  }

  // The summary is dropped before the view changes, so nothing of it can be opened afterwards.
  function finish(): void {
    dropSessionEnd();
    showWorkspace('anchor');
  }

  // The ended view is left before the start begins, so even a failed start finds the user on the
  // anchor view. The start's promise is passed on to the caller.
  function restart(): Promise<void> {
    finish();
    return session.startLiveTranslation();
  }

  return {
    buildSessionEndSummary,
    showSessionEnd,
    dropSessionEnd,
    forgetLastSession,
    listeners: [
      on(elements.sessionEndFinish, 'click', finish),
      on(elements.sessionEndRestart, 'click', restart),
      on(elements.sessionEndDetail, 'click', openSessionEndDetail),
      on(elements.sessionEndDetailBack, 'click', detail.close),
    ],
  };
}
