// The saved transcripts. An answer for one account never reaches the next.
import type { ControlPorts } from './control-ports.ts';
import type { ShellControl } from './shell-control.ts';

/**
 * Passes each request to the host through `askForAccount`, with the sentence to fail with when the
 * account has changed before the answer is in.
 */
const STALE_READ = '登录状态已变化，请重新打开翻译记录。';
const STALE_ACTION = '登录状态已变化。';

export function historyControl({ host, state: { account } }: ControlPorts) {
  return {
    listTranslationHistory: () => account.askForAccount(() => host.listTranslationHistory(), STALE_READ),
    getTranslationHistory: (...page) => account.askForAccount(() => host.getTranslationHistory(...page), STALE_READ),
    // The sentence refuses the answer, not the request: the host may have removed the record all
    // the same.
    removeTranslationHistory: (id) => account.askForAccount(() => host.removeTranslationHistory(id), STALE_ACTION),
    exportTranslationHistory: (id) => account.askForAccount(() => host.exportTranslationHistory(id), STALE_ACTION),
  } satisfies Partial<ShellControl>;
}
