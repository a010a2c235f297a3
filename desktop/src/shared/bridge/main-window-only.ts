// The sender rule for a handler that needs the main window only for some of its requests.
import type { RequestSender } from './bridge-sides.ts';

export const MAIN_WINDOW_ONLY = '该操作只允许由主控制窗口发起';

export function requireMainWindow({ window }: RequestSender): void {
  if (window !== 'main') throw new Error(MAIN_WINDOW_ONLY);
}
