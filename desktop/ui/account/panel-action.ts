// One action of an account panel: its controls are busy meanwhile, and its failure goes into the panel's own line.
import type { Mark } from '../../src/shared/generation.ts';
import { whileBusy, type Control } from '../dom/busy.ts';
import { errorText } from '../messages/user-message.ts';
import { writeMessage } from '../state/message-line.ts';
import type { RendererState } from '../state/renderer-state.ts';

export interface PanelAction {
  readonly mark: Mark;
  readonly line: HTMLElement;
  readonly failureText: string;
  /** Leave them out of a load that must also run while an earlier one is under way. */
  readonly controls?: Control | readonly Control[];
}

/** Awaits a request, and ends the action silently if its mark has become stale meanwhile. */
export type Fresh = <Reply>(request: Promise<Reply>) => Promise<Reply>;

/** Never rejects. */
export async function runPanelAction(action: PanelAction, work: (fresh: Fresh) => Promise<unknown>): Promise<void> {
  const { mark, line, failureText, controls = [] } = action;
  const fresh: Fresh = async (request) => {
    const reply = await request;
    if (!mark.isCurrent()) throw new Error('The answer is stale');
    return reply;
  };
  try {
    await whileBusy(controls, () => {
      writeMessage(line, '');
      return work(fresh);
    });
  } catch (error) {
    if (mark.isCurrent()) writeMessage(line, errorText(error, failureText), 'error');
  }
}

/** Current while the same sign-in lasts. Never current while signed out. */
export function markAccount(account: RendererState['account']): Mark {
  const context = account.capturePageContext();
  return { isCurrent: () => account.isPageContextCurrent(context) };
}

export function markLifetime(signal: AbortSignal): Mark {
  return { isCurrent: () => !signal.aborted };
}
