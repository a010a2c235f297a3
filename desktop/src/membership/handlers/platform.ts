// The bridge handlers for platform sessions and for money.
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import { DOCUMENT_NAMES } from '../../shared/host/agreements.ts';
import type { Refund, RefundOutcome } from '../../shared/membership/membership-money-types.ts';
import { openAfterConfirmation } from '../dialogs.ts';
import { changeAutoRenew, createPagePaymentOpener } from '../money/payment-pages.ts';
import { failure } from '../service/errors.ts';
import type { MembershipServices } from './services.ts';

/**
 * Both agreement handlers use this title, though one takes its address from the plans and the
 * other from the wallet.
 */
const AGREEMENT = `《${DOCUMENT_NAMES.membership}》`;

/**
 * Many client and session methods are handed over as bare references, so they must not rely on
 * `this` being the object they came from.
 */
export function createPlatformHandlers(services: MembershipServices) {
  const { client, platformSessions } = services;
  const pages = { client, openExternal: (address: string) => services.dialogs.openAddress(address) };

  /** The refund is valid even when the membership cannot be read after it. */
  async function withRefreshedStatus(refund: Refund): Promise<RefundOutcome> {
    // The refund has already been accepted here, so a failed read becomes a null state and not an
    // error that would make the refund look failed.
    const state = await client.refreshStatus().catch(() => null);
    return { refund, state, statusRefreshRequired: state === null };
  }

  return {
    getHostedCatalog: client.getHostedCatalog,
    confirmHostedQuote: platformSessions.confirmPlatformQuote,
    getHostedStatus: platformSessions.getHostedStatus,
    hostedWallet: client.hostedWallet,
    getMembershipPlans: client.getPlans,
    createMembershipOrder: client.createOrder,
    listMembershipOrders: client.listOrders,
    getMembershipOrder: client.getOrder,
    refreshMembershipOrder: client.refreshOrder,
    previewMembershipRefund: client.previewRefund,
    listMembershipRefunds: client.listRefunds,
    getMembershipRefund: client.getRefund,
    // The submission is awaited before the helper is called, so its own failure still reaches the
    // caller.
    submitMembershipRefund: async (request) => withRefreshedStatus(await client.submitRefund(request)),
    withdrawMembershipRefund: async (refundId) => withRefreshedStatus(await client.withdrawRefund(refundId)),

    /** Only a session of the hosted route has an opening, and none is ever opened. */
    confirmHostedOpeningPlayed() {
      throw new Error('本场翻译已变化，请重新开始。');
    },

    openPaymentOrder: createPagePaymentOpener(pages),

    // Without an input, `autoRenew` only reads the resource; with one, it makes the change. An
    // input given with another action is ignored.
    getComplianceResource: (action, input) =>
      action === 'autoRenew' && input != null ? changeAutoRenew(pages, input) : client.compliance.resource(action),

    openMembershipAgreement: async () =>
      openAfterConfirmation(services, AGREEMENT, (await client.getPlans()).agreementUrl),

    async openModelAgreement(version) {
      const { agreement } = await client.getWallet();
      // The wallet is read again on each call, so the address opened belongs to the version the
      // caller named. A wallet without an agreement fails in the same way.
      if (!agreement || agreement.version !== version) throw failure('AGREEMENT_VERSION_MISMATCH');
      return openAfterConfirmation(services, AGREEMENT, agreement.url);
    },
  } satisfies Partial<BridgeHandlers>;
}
