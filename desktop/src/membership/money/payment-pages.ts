// Opens the pages for paying and signing in the default browser. Their addresses reach no window and no log.
import { buildConfig } from '../../base/build-config.ts';
import { MEMBERSHIP_NOTICES } from '../../shared/membership/membership-notices.ts';
import type { AutoRenewContract } from '../../shared/membership/membership-types.ts';
import { failure } from '../service/errors.ts';
import type { createPaymentPageRequests } from './payment-page-requests.ts';

interface PageOptions {
  /** Its requests fail when the account changes meanwhile, so no page of a former account is opened. */
  readonly client: ReturnType<typeof createPaymentPageRequests>;
  openExternal(address: string): Promise<unknown>;
}

/** Returns the address in the form that was checked, or null. */
function trustedAddress(address: string): string | null {
  const url = URL.parse(address);
  const isPlain = url?.protocol === 'https:' && !url.username && !url.password && !url.port;
  return isPlain && buildConfig.paymentHosts.includes(url.hostname) ? url.href : null;
}

async function open({ openExternal }: PageOptions, address: string): Promise<void> {
  await openExternal(address).catch(() => {
    // Without its cause, which may quote the address.
    throw new Error(MEMBERSHIP_NOTICES.browserNotOpened);
  });
}

export function createPagePaymentOpener(options: PageOptions) {
  return async (input: unknown) => {
    const address = trustedAddress(await options.client.getPaymentPageAddress(input));
    if (!address) throw failure('MEMBERSHIP_RESPONSE_INVALID');
    await open(options, address);
    return { opened: true };
  };
}

/** Makes or ends the contract, and opens its page when it waits for a signature. */
export async function changeAutoRenew(options: PageOptions, input: unknown): Promise<AutoRenewContract> {
  const { contract, signingUrl } = await options.client.changeAutoRenew(input);
  if (signingUrl === null) return contract;
  const address = trustedAddress(signingUrl);
  if (!address) throw new Error('签约页面未通过校验，暂时无法打开。');
  await open(options, address);
  return { ...contract, signing_opened: true };
}
