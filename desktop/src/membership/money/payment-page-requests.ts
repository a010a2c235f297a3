// Asks the service for the pages on which a member pays or signs. Their addresses are not checked yet.
import { PLAN_CODES, type PagePaymentRequest } from '../../shared/membership/membership-money-types.ts';
import { identifier, oneOf, orElse, record, text, where } from '../../shared/readers.ts';
import { asRecord } from '../../shared/values.ts';
import { orderId, read, reply } from '../readers.ts';
import type { Ask } from '../service/http.ts';
import { autoRenewContract } from '../service/replies.ts';

const ORDER_PATHS = { MEMBERSHIP: 'orders', MODEL: 'wallet/orders' } as const;

const address = text(16_384);
const pageRequest = record<PagePaymentRequest>({ kind: oneOf(['MEMBERSHIP', 'MODEL']), orderId: identifier });
// Whether it has expired is for the service to judge: this computer's clock may be wrong.
const paymentPage = reply({ orderId, url: address });

const creation = record({ action: oneOf(['create']), planCode: oneOf(PLAN_CODES) });
const cancellation = record({ action: oneOf(['cancel']), contractId: text(96) });
const signing = reply({ signingUrl: orElse(address, '') });

export function createPaymentPageRequests(ask: Ask) {
  return {
    async getPaymentPageAddress(input: unknown): Promise<string> {
      const { kind, orderId } = read(pageRequest, input);
      const ownPage = where(paymentPage, (given) => given.orderId === orderId);
      return (await ask(`POST ${ORDER_PATHS[kind]}/${orderId}/page-payment`, ownPage)).url;
    },

    /** `signingUrl` is null when nothing is to be signed, and empty when the service has left it out. */
    async changeAutoRenew(input: unknown) {
      const creating = asRecord(input).action === 'create';
      const body = creating ? read(creation, input) : read(cancellation, input);
      const answer = (value: unknown) => ({ contract: autoRenewContract(value), ...signing(value) });
      const { contract, signingUrl } = await ask('POST compliance/auto-renew', answer, { body });
      return { contract, signingUrl: creating && contract.state === 'PENDING_SIGNATURE' ? signingUrl : null };
    },
  };
}
