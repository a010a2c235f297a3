// The contract for automatic renewal, below the service's text about it: its state, and the button that signs or ends it.
import type { HostBridge } from '../../../../src/shared/bridge/bridge-sides.ts';
import { Generation } from '../../../../src/shared/generation.ts';
import type { AutoRenewChange } from '../../../../src/shared/membership/membership-money-types.ts';
import type { AutoRenewContract } from '../../../../src/shared/membership/membership-types.ts';
import { setDisabled } from '../../../dom/busy.ts';
import { shellButton } from '../../../dom/controls.ts';
import { runAfter } from '../../../dom/lifetime.ts';
import { askConfirmation } from '../../../dom/questions.ts';
import { shellElement } from '../../../dom/shell-element.ts';
import { setAttributes, setText } from '../../../dom/update.ts';
import type { NoticeDialog } from '../../compliance/notice-dialog.ts';
import { runMoneyAction } from '../money-action.ts';
import { POLL_MS } from '../order/order-follower.ts';

type Contract = AutoRenewContract | null;

const NO_CONTRACT = { text: '自动续费未开通', verb: '开通按月自动续费' };
const STATES = new Map([
  ['PENDING_SIGNATURE', { text: '等待签约，请在浏览器中完成', verb: '重新打开签约页面' }],
  ['ACTIVE', { text: '自动续费已开通', verb: '关闭自动续费' }],
]);

export function appendAutoRenew(
  host: Pick<HostBridge, 'getComplianceResource'>,
  dialog: NoticeDialog,
  first: Contract,
) {
  const { signal, mark, line } = dialog;
  const status = setAttributes(shellElement('strong'), { role: 'status' });
  const button = shellButton('', () => void (contract?.state === 'ACTIVE' ? end(contract) : sign()));
  const answers = new Generation();
  let contract: Contract = null;

  /** The signature is given in the browser, so a contract that waits for it is read again and again. */
  function show(next: Contract): void {
    contract = next;
    const { text, verb } = STATES.get(next?.state ?? '') ?? NO_CONTRACT;
    setText(status, text);
    setText(button, verb);
    setDisabled(button, next?.available === false && next.state !== 'ACTIVE');
    const latest = answers.advance();
    async function poll(): Promise<void> {
      // After a failure the state shown is still the last one known, and the next poll follows.
      const read = await host.getComplianceResource('autoRenew').catch(() => null);
      if (latest.isCurrent()) show(read && 'paragraphs' in read ? (read.contract ?? null) : next);
    }
    if (next?.state === 'PENDING_SIGNATURE') runAfter(POLL_MS, () => void poll(), { signal });
  }

  function change(input: AutoRenewChange, failureText: string): Promise<void> {
    return runMoneyAction({ mark, line, controls: button, failureText }, async (fresh) => {
      const answer = await fresh(host.getComplianceResource('autoRenew', input));
      if ('state' in answer) show(answer);
    });
  }

  const sign = () => change({ action: 'create', planCode: 'MONTHLY' }, '签约页面暂时无法打开，请稍后重试。');

  async function end({ contract_id }: AutoRenewContract): Promise<void> {
    if (await askConfirmation('确定关闭自动续费吗？已付费的会员可以用到到期日。', signal))
      await change({ action: 'cancel', contractId: contract_id ?? '' }, '自动续费未能关闭，请重试。');
  }

  show(first);
  dialog.content.append(shellElement('div', 'money-summary', status, button));
}
