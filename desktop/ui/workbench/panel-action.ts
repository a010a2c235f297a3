// The one form of a panel's action: its controls are busy meanwhile, and its outcome goes to the message line.
import type { SavedFile } from '../../src/shared/bridge/saved-file.ts';
import { whileBusy, type Control } from '../dom/busy.ts';
import type { MessageLine } from '../state/message-line.ts';

export interface WorkbenchAction {
  /** While one of them is busy already, as at a double click, the action does not run. */
  readonly controls?: Control | readonly Control[];
  /** Shown for a failure that has no message of its own. */
  readonly failureText: string;
}

/** Neither rejects. */
export interface PanelActions {
  /** `work` asks, requests and applies. It returns the success text, or nothing after a "no" or a cancelled dialog. */
  runAction(action: WorkbenchAction, work: () => Promise<string | void>): Promise<void>;
  /** For a request that asks where to save a file. A cancelled dialog shows nothing. */
  saveToFile<More>(
    action: WorkbenchAction,
    save: () => Promise<SavedFile<More>>,
    successText: (saved: { readonly filePath: string } & More) => string,
  ): Promise<void>;
}

export function createPanelActions(messages: Pick<MessageLine, 'showWorkbenchMessage' | 'showFailure'>): PanelActions {
  async function runAction({ controls = [], failureText }: WorkbenchAction, work: () => Promise<string | void>) {
    try {
      const successText = await whileBusy(controls, work);
      if (successText) messages.showWorkbenchMessage(successText, 'success');
    } catch (error) {
      messages.showFailure(error, failureText);
    }
  }

  return {
    runAction,
    saveToFile: (action, save, successText) =>
      runAction(action, async () => {
        const saved = await save();
        return saved.canceled ? undefined : successText(saved);
      }),
  };
}
