// A window that could not start says so in the place of its loading line. There is no retry.
import { shellTextElement } from '../dom/shell-element.ts';
import { setAttributes } from '../dom/update.ts';
import type { MainWindow } from './main-window.ts';

const FAILURE_SENTENCE = '暂时无法准备汀帆同传，请关闭后重新打开；仍无法继续时，请联系客服。';

/** The failure's own message goes only to the console, and to the workbench if that could be created. */
export function showStartupFailure(error: unknown, parts?: Pick<MainWindow, 'workbench' | 'messages'>): void {
  const paragraph = setAttributes(shellTextElement('p', FAILURE_SENTENCE, 'shell-loading'), { role: 'alert' });
  (document.getElementById('shell-root') ?? document.body).replaceChildren(paragraph);
  console.error(error);
  if (!parts) return;
  const message = error instanceof Error ? error.message : '桌面程序初始化失败';
  try {
    parts.messages.showWorkbenchMessage(message, 'error');
    parts.workbench.setReadiness('error', message);
    parts.workbench.setRuntimeState('error', '初始化失败', message);
  } catch {
    // The panel that broke the start-up may break again here, and the seller has been told already.
  }
}
