// What the wallet panel and the top-up dialog ask of the host, and their sentences for its refusals.
import type { HostBridge } from '../../../../src/shared/bridge/bridge-sides.ts';
import type {
  WalletAction,
  WalletErrorCode,
  WalletInput,
  WalletResult,
} from '../../../../src/shared/membership/membership-money-types.ts';
import { MEMBERSHIP_NOTICES } from '../../../../src/shared/membership/membership-notices.ts';
import { USER_MESSAGES_BY_CODE } from '../../../messages/code-messages.ts';
import { MoneyRefusal } from '../money-action.ts';

export interface WalletHost extends Pick<HostBridge, 'hostedWallet' | 'openPaymentOrder' | 'openModelAgreement'> {
  openPricing(): Promise<unknown>;
  openMembershipTerms(): Promise<unknown>;
}

const REFUSALS: Readonly<Record<WalletErrorCode, string>> = {
  ORDER_NOT_PAYABLE: '这笔充值已不能付款，请重新下单。',
  RECHARGE_POLICY_CHANGED: '充值规则已更新，请重新阅读并勾选协议后再充值。',
  TOPUP_INTENT_STORAGE_UNAVAILABLE: MEMBERSHIP_NOTICES.wishNotKept,
  RECHARGE_REFUND_FULL_REQUIRED: '这笔充值只能整笔退款，请填写它的全部金额。',
  REFUND_ACTIVE_SESSION: '同传进行中不能退款，请结束本场后再申请。',
  MODEL_REFUND_BELOW_CENT: USER_MESSAGES_BY_CODE.MODEL_REFUND_BELOW_CENT,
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
