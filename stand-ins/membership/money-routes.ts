// Nothing is sold here: the lists are empty, and whatever would move money is refused.
import { PRIVACY_VERSION } from '../../desktop/src/shared/host/agreements.ts';
import { documentAddress } from './legal-routes.ts';
import { member, refuse, type Routes } from './routes.ts';

const closed = member(() => refuse('PAYMENT_NOT_CONFIGURED', 409));

export const moneyRoutes: Routes = {
  'GET plans': (call) => ({
    plans: [],
    payment_providers: [],
    agreement_url: documentAddress(call, 'membership'),
    agreement_version: PRIVACY_VERSION,
  }),
  'GET wallet': member((account, call) => ({
    available_micro: account.walletMicro,
    agreement: { version: PRIVACY_VERSION, url: documentAddress(call, 'membership') },
  })),
  'GET orders': member(() => ({ orders: [] })),
  'GET orders/:id': member(() => refuse('ORDER_NOT_FOUND', 404)),
  'GET refunds': member(() => ({ refunds: [] })),
  'GET refunds/:id': member(() => refuse('REFUND_NOT_FOUND', 404)),
  'POST orders': closed,
  'POST orders/:id/refresh': closed,
  'POST refunds': closed,
  'POST refunds/preview': closed,
  'POST refunds/:id/withdraw': closed,
};
