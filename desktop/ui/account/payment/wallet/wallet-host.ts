// What the wallet panel and the top-up dialog ask of the host, and their sentences for its refusals.
import type { HostBridge } from '../../../../src/shared/bridge/bridge-sides.ts';
import type {
  WalletAction,
  WalletErrorCode,
  WalletInput,
  WalletResult,
} from '../../../../src/shared/membership/membership-money-types.ts';
import { MoneyRefusal } from '../money-action.ts';

export interface WalletHost extends Pick<HostBridge, 'hostedWallet' | 'openPaymentOrder' | 'openModelAgreement'> {
  openPricing(): Promise<unknown>;
  openMembershipTerms(): Promise<unknown>;
}

const REFUSALS: Readonly<Record<WalletErrorCode, string>> = {
  ORDER_NOT_PAYABLE: '这笔充值已不能付款，请重新下单。',
  RECHARGE_POLICY_CHANGED: '充值规则已更新，请重新阅读并勾选协议后再充值。',
  TOPUP_INTENT_UNRESOLVED: '上一笔充值还没有确认结果，请先继续那一笔。',
  TOPUP_INTENT_STORAGE_UNAVAILABLE: '本机暂时无法保存充值记录，没有下单。请检查磁盘空间，或重启软件后再试。',
  RECHARGE_REFUND_FULL_REQUIRED: '这笔充值只能整笔退款，请填写它的全部金额。',
  REFUND_ACTIVE_SESSION: '同传进行中不能退款，请结束本场后再申请。',
};

export async function askWallet<Action extends WalletAction>(
  host: Pick<WalletHost, 'hostedWallet'>,
  action: Action,
  ...input: WalletInput<Action>
): Promise<WalletResult<Action>> {
  const reply = await host.hostedWallet(action, input[0]);
  if (reply && 'walletError' in reply) throw new MoneyRefusal(REFUSALS[reply.walletError]);
  // The bridge has one type for the replies of all actions.
  return reply as WalletResult<Action>;
}
