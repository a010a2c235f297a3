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
import { askOrFind } from '../../ask-or-find.ts';
import type { NoticeDialog } from '../../compliance/notice-dialog.ts';
import { MoneyRefusal, runMoneyAction } from '../money-action.ts';
import { POLL_MS } from '../polling.ts';

type Contract = AutoRenewContract | null;

const NO_CONTRACT = { text: '自动续费未开通', verb: '开通按月自动续费', ends: false };
/** It may still take money, so the member can end it, but not sign a second one. */
const UNKNOWN_STATE = { text: '自动续费状态待核对，如有疑问请联系客服', verb: '关闭自动续费', ends: true };
const SIGNING = { text: '等待签约，请在浏览器中完成', verb: '重新打开签约页面', ends: false };
/** The dialog has not opened the page: it was closed since, or the answer with the page's address was lost. */
const UNOPENED = { text: '等待签约，请点击“打开签约页面”，在浏览器中完成', verb: '打开签约页面', ends: false };
const STATES = new Map([
  ['ACTIVE', { text: '自动续费已开通', verb: '关闭自动续费', ends: true }],
  ['CANCELLED', NO_CONTRACT],
]);

const waitsForSignature = (contract: Contract) => contract?.state === 'PENDING_SIGNATURE';

function viewOf(contract: Contract, pageOpened: boolean) {
  if (waitsForSignature(contract)) return pageOpened ? SIGNING : UNOPENED;
  return contract ? (STATES.get(contract.state) ?? UNKNOWN_STATE) : NO_CONTRACT;
}

export function appendAutoRenew(
  host: Pick<HostBridge, 'getComplianceResource'>,
  dialog: NoticeDialog,
  first: Contract,
) {
  const { signal, mark, line } = dialog;
  const status = setAttributes(shellElement('strong'), { role: 'status' });
  const button = shellButton('', () => void (contract && viewOf(contract, pageOpened).ends ? end(contract) : sign()));
  const answers = new Generation();
  let contract: Contract = null;
  let pageOpened = false;

  /** Undefined when the answer is none. */
  async function read(): Promise<Contract | undefined> {
    const resource = await host.getComplianceResource('autoRenew');
    return 'paragraphs' in resource ? (resource.contract ?? null) : undefined;
  }

  /** The signature is given in the browser, so a contract that waits for it is read again and again. */
  function show(next: Contract): void {
    contract = next;
    // Only the answer to the creation tells it, and not those to the polls after it.
    pageOpened = waitsForSignature(next) && (pageOpened || next?.signing_opened === true);
    const { text, verb, ends } = viewOf(next, pageOpened);
    setText(status, text);
    setText(button, verb);
    setDisabled(button, next?.available === false && !ends);
    const latest = answers.advance();
    async function poll(): Promise<void> {
      // After a failure the state shown is still the last one known, and the next poll follows.
      const polled = await read().catch(() => undefined);
      if (latest.isCurrent()) show(polled === undefined ? next : polled);
    }
    if (waitsForSignature(next)) runAfter(POLL_MS, () => void poll(), { signal });
  }

  function change(input: AutoRenewChange, failureText: string): Promise<void> {
    const before = contract?.state;
    return runMoneyAction({ mark, line, controls: button, failureText }, async (fresh) => {
      const ask = async () => {
        const answer = await host.getComplianceResource('autoRenew', input);
        return 'state' in answer ? answer : null;
      };
      const findChange = async () => {
        const found = await read();
        return found?.state === before ? undefined : found;
      };
      show(await fresh(askOrFind<Contract>(ask, findChange)));
      if (waitsForSignature(contract) && !pageOpened) throw new MoneyRefusal('签约页面没有打开，请重试。');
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
