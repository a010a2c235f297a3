// Signing in, verification codes, registration and the profile.
import { PROVIDER_CATALOG } from '../../desktop/src/providers/catalog/provider-catalog.ts';
import { DEFAULT_PROVIDER_CONFIGS } from '../../desktop/src/shared/providers/provider-configs.ts';
import type { ProviderId } from '../../desktop/src/shared/providers/provider-types.ts';
import { textOf } from '../../desktop/src/shared/values.ts';
import { acceptedDigests } from './legal-routes.ts';
import { isoTime, loginOf, member, newId, newToken, refuse, type Call, type Routes } from './routes.ts';
import { digestOf, newAccount, passwordDigestOf, VERIFICATION_CODE, type Account } from './state.ts';

/**
 * Counted separately for each pair of target and purpose.
 */
const COOLDOWN_SECONDS = 60;
const CODE_VALID_MS = 300_000;

/**
 * Cancelled accounts stay in the list, and a phone can be registered again after one. Searching
 * from the end finds the newest account.
 */
const accountAt = ({ state }: Call, target: unknown) =>
  state.accounts.findLast(({ phone, email }) => [phone, email].includes(textOf(target)));

/**
 * An unknown account and a wrong password get the same refusal, so the answer does not tell which
 * it was. The digest takes in the account id, so it cannot be compared between accounts.
 */
function assertPassword(account: Account | undefined, password: unknown): asserts account {
  if (!account || account.passwordDigest !== passwordDigestOf(account.id, textOf(password)))
    refuse('INVALID_CREDENTIALS', 401);
}

/**
 * Needs a Latin letter, a digit and 8 to 64 characters: "abcdefg1" passes, "abcdefgh" does not.
 */
function newPassword(password: unknown): string {
  return /^(?=.*[A-Za-z])(?=.*\d).{8,64}$/.test(textOf(password)) ? textOf(password) : refuse('INVALID_PASSWORD');
}

/**
 * A code works once, and only for the purpose and target it was requested for. Callers run their
 * other checks first, since a refusal after this call costs the user a new code.
 */
function useCode({ state, body, now }: Call, purpose: string, target: unknown): void {
  const challenge = state.challenges.find(({ id }) => id === body.challenge_id);
  const fits = challenge?.purpose === purpose && challenge.target === target;
  // At exactly 300,000 ms the code still holds. Each failure gives the same refusal, and a wrong
  // code does not use the challenge up.
  if (!fits || challenge.used || now - challenge.sentAt > CODE_VALID_MS || body.verification_code !== VERIFICATION_CODE)
    refuse('VERIFICATION_INVALID');
  challenge.used = true;
}

/**
 * Logins are marked, not removed, so a later call can be told why. The first reason stays: a login
 * that was replaced keeps saying so after the account is cancelled. Without `keptInstallId` all of
 * the account's logins end.
 */
function endLogins({ state }: Call, account: Account, refusal: string, keptInstallId?: string): void {
  for (const login of state.logins)
    if (login.accountId === account.id && login.installId !== keptInstallId) login.refusal ??= refusal;
}

/**
 * An address is bound only with a code sent to it, so having one counts as verified.
 */
const profileOf = ({ id, phone, email }: Account) => ({ account_id: id, phone, email, email_verified: email !== null });

const templateOf = (provider: ProviderId) => ({
  protocol_kind: PROVIDER_CATALOG[provider].protocol,
  config: DEFAULT_PROVIDER_CONFIGS[provider],
});

export const accountRoutes: Routes = {
  'POST auth/login'(call) {
    const account = accountAt(call, call.body.identifier);
    assertPassword(account, call.body.password);
    // Comes after the password, so only someone who knows it learns the state of the account.
    if (account.cancelled) refuse('ACCOUNT_CANCELLED', 403);
    if (account.membership.status === 'FROZEN') refuse('ACCOUNT_FROZEN', 403);
    const installId = textOf(call.headers['x-install-id']);
    const token = newToken();
    // Ends the logins on other installs. Earlier ones on the same install stay as they are.
    endLogins(call, account, 'SESSION_REPLACED', installId);
    // Only the digest is kept; the token itself leaves in this answer and cannot be looked up
    // later.
    call.state.logins.push({ tokenDigest: digestOf(token), accountId: account.id, installId, refusal: null });
    return { token, account_id: account.id, membership: account.membership };
  },

  'POST auth/logout'(call) {
    loginOf(call).refusal = 'SESSION_INVALID';
    return {};
  },

  'POST verifications/request'({ state, body, now, print }) {
    const [target, purpose] = [textOf(body.target), textOf(body.purpose)];
    const last = state.challenges.findLast((sent) => sent.target === target && sent.purpose === purpose);
    // Rounded up so that a client that waits this long is not refused again: 12.5 seconds after
    // the last code, 47.5 are left and 48 are reported.
    const waitSeconds = last ? Math.ceil(COOLDOWN_SECONDS - (now - last.sentAt) / 1000) : 0;
    if (waitSeconds > 0) refuse('VERIFICATION_COOLDOWN', 429, waitSeconds);
    const id = newId('challenge');
    state.challenges.push({ id, target, purpose, sentAt: now, used: false });
    print(`Verification code for ${target}: ${VERIFICATION_CODE}`);
    return { challenge_id: id, expires_at: isoTime(now + CODE_VALID_MS), retry_after_seconds: COOLDOWN_SECONDS };
  },

  'POST auth/register'(call) {
    const phone = textOf(call.body.phone);
    // `undefined` means no account and `true` a cancelled one; both leave the phone free.
    if (accountAt(call, phone)?.cancelled === false) refuse('ACCOUNT_EXISTS', 409);
    const account = newAccount({ id: newId('account'), phone, password: newPassword(call.body.password) });
    account.agreements = acceptedDigests(call.body.agreements);
    // Password and agreements have passed by now, so a mistake in either leaves the code usable
    // for the next try.
    useCode(call, 'REGISTER', phone);
    call.state.accounts.push(account);
    return { account_id: account.id };
  },

  'POST auth/password-reset'(call) {
    const password = newPassword(call.body.new_password);
    useCode(call, 'RESET_PASSWORD', call.body.target);
    // An unknown target gets the refusal of a bad code, which does not reveal that no account
    // exists.
    const account = accountAt(call, call.body.target) ?? refuse('VERIFICATION_INVALID');
    account.passwordDigest = passwordDigestOf(account.id, password);
    // No install is spared, so the user has to sign in again everywhere.
    endLogins(call, account, 'SESSION_INVALID');
    return { password_reset: true };
  },

  'POST account/email': member((account, call) => {
    assertPassword(account, call.body.current_password);
    // The lookup also finds the member's own address and those of cancelled accounts, so these are
    // refused too.
    if (accountAt(call, call.body.email)) refuse('EMAIL_IN_USE', 409);
    useCode(call, 'BIND_EMAIL', call.body.email);
    account.email = textOf(call.body.email);
    return profileOf(account);
  }),

  'POST account/cancel': member((account, call) => {
    assertPassword(account, call.body.password);
    // The target comes from the account; the body only chooses between its two addresses. A code
    // sent elsewhere therefore cannot cancel it.
    useCode(call, 'CANCEL_ACCOUNT', call.body.channel === 'EMAIL' ? account.email : account.phone);
    // Money in the wallet has to be paid back first, which support staff do by hand.
    if (account.walletMicro > 0) {
      // Due 15 days from now. The account is not marked and its logins go on; only the code is
      // spent.
      const completion_due_at = isoTime(call.now + 15 * 86_400_000);
      return { cancelled: false, status: 'SUBMITTED', requested_at: isoTime(call.now), completion_due_at };
    }
    account.cancelled = true;
    endLogins(call, account, 'ACCOUNT_CANCELLED');
    return { cancelled: true };
  }),

  'GET membership/status': member((account) => account.membership),
  'GET account/profile': member(profileOf),
  'GET notification-preferences': member((account) => account.preferences),
  'PATCH notification-preferences': member((account, { body }) => Object.assign(account.preferences, body)),
  'GET client-templates': member(() => ({
    revision: 1,
    providers: { qwen: templateOf('qwen'), volcengine: templateOf('volcengine') },
  })),
};
