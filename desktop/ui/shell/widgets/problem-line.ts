// What keeps the seller from starting, with the button that leads on. Home, the set-up and the account screen share it.
import { setBusy } from '../../dom/busy.ts';
import { shellButton } from '../../dom/controls.ts';
import { withFocusKey } from '../../dom/focus-key.ts';
import { setHidden, setText } from '../../dom/update.ts';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import type { ShellViewContext } from '../frame/screen.ts';
import { openProblem, type ShellCheck, type ShellSnapshot } from '../snapshot/shell-snapshot.ts';
import { shellBanner } from './blocks.ts';

type Remedy = NonNullable<ShellCheck['remedy']>;

const LABELS: Readonly<Record<Remedy, string>> = {
  recheck: SHELL_TEXT.recheck,
  agreements: '查看协议',
  account: '查看账号',
  service: '去设置',
};

/** `idle` is the remedy that leads nowhere from the screen at hand, and gets no button. */
export function createProblemLine(context: ShellViewContext, idle?: Remedy) {
  const { facade, getSnapshot, go, isRunning, run } = context;
  const recheck = () => run('devices', facade.recheckDevices);
  const remedies: Readonly<Record<Remedy, () => unknown>> = {
    recheck,
    agreements: () => run('agreements', facade.reviewAgreements),
    account: () => go('account'),
    service: () => go('settings', 'translation'),
  };
  const follow = () => void remedies[openProblem(getSnapshot())?.remedy ?? 'recheck']();
  const action = withFocusKey(shellButton(null, follow, 'text'), 'problem-remedy');
  // A member may have just renewed, in a browser or on the phone.
  const recheckAccount = withFocusKey(
    shellButton(SHELL_TEXT.recheck, () => void recheck(), 'text'),
    'problem-recheck',
  );
  const element = shellBanner('', 'warning', action);
  const text = element.querySelector('p')!;
  action.before(recheckAccount);

  function update(snapshot: ShellSnapshot): void {
    const problem = openProblem(snapshot);
    setHidden(element, !problem);
    if (!problem?.remedy) return;
    const rechecking = isRunning('devices');
    setText(text, problem.detail);
    setText(action, LABELS[problem.remedy]);
    setHidden(action, problem.remedy === idle);
    setHidden(recheckAccount, problem.remedy !== 'account');
    setBusy(action, rechecking && problem.remedy === 'recheck', snapshot.locked);
    setBusy(recheckAccount, rechecking, snapshot.locked);
  }

  return { element, update };
}
