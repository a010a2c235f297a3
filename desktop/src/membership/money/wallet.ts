// The model wallet. It can be read; topping it up and refunding it stay closed until payments are switched on.
import type { Wallet } from '../../shared/membership/membership-money-types.ts';
import { text, webAddress, whole } from '../../shared/readers.ts';
import { reply } from '../readers.ts';
import { failure } from '../service/errors.ts';
import type { Ask } from '../service/http.ts';

const wallet = reply<Wallet>({
  // A session may run on into its grace, which leaves a debt.
  availableMicro: whole(Number.MIN_SAFE_INTEGER),
  agreement: reply({ version: text(80), url: webAddress }),
});

export function createWallet(ask: Ask) {
  return {
    async hostedWallet(action: unknown): Promise<Wallet> {
      if (action !== 'wallet') throw failure('PAYMENT_NOT_CONFIGURED');
      return ask('GET wallet', wallet);
    },
  };
}
