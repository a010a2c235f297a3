// The bridge handlers for the account: signing in, the profile, agreements and consents, tickets.
import { checkedMembershipTicketAttachmentRequest, retryHint } from '../../shared/bridge/bridge-checks.ts';
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import { markValue } from '../../shared/generation.ts';
import { DOCUMENT_KINDS, DOCUMENT_NAMES } from '../../shared/host/agreements.ts';
import { fieldsOf } from '../../shared/unchecked.ts';
import { isOneOf } from '../../shared/values.ts';
import { consentChange } from '../account/compliance.ts';
import { openAfterConfirmation } from '../dialogs.ts';
import { read } from '../readers.ts';
import { failure, MembershipClientError } from '../service/errors.ts';
import type { MembershipServices } from './services.ts';

export function createAccountHandlers(services: MembershipServices) {
  const { client, vault, gateway, publicChat } = services;
  const { compliance } = client;

  // Throws directly, before the calling handler has started any request or touched other state.
  function refuseWhenSignedIn(message: string): void {
    if (client.snapshot().authenticated) throw new Error(message);
  }

  /** Keys and connections belong to an account, so the page gets them again whenever the account changes. */
  async function changeAccount(change: () => Promise<unknown>) {
    // Cancelled before the change starts, so that a preflight begun under the old account does not
    // run on into the next.
    publicChat.cancelPreflight();
    // If the change fails, its error goes to the page and none of the statuses below are read.
    await change();
    // These must be read after the change, or they would describe the previous account. They do
    // not depend on each other, so they are fetched together.
    const [credentialStatuses, directStatuses, apiConnections] = await Promise.all([
      vault.statuses(),
      gateway.statuses(),
      services.apiConnectionSnapshot(),
    ]);
    return { state: client.snapshot(), credentialStatuses, directStatuses, apiConnections };
  }

  /** Stops the chat locally first, so that it is off even when the service is unreachable. */
  async function withdrawChatChannel(): Promise<void> {
    // The mark is taken before the first wait. Later checks can then tell whether the member
    // signed out or switched accounts while a step was running.
    const account = markValue(client.accountScope);
    const assertAccount = () => {
      if (!account.isCurrent()) throw new Error('账号状态已变化，请重新操作。');
    };
    // Without an account there is no consent to withdraw, so this fails before the chat is
    // touched.
    if (!client.accountScope()) throw failure('MEMBERSHIP_SESSION_REQUIRED');
    await publicChat.stop('consent_revoked');
    publicChat.cancelPreflight();
    // Read after the stop has finished, so that settings changed during that wait are not
    // overwritten with older ones.
    const settings = services.settings();
    await services.saveSettings({ ...settings, publicChat: { ...settings.publicChat, enabled: false } });
    // Otherwise the next account's chat login would be removed.
    assertAccount();
    // Removed only after the chat has stopped and its disabled setting is saved.
    await vault.remove('vodivezi');
    // The account may also change during the removal. Failing here keeps setSeparateConsent from
    // sending the withdrawal in another account's name.
    assertAccount();
  }

  // Many client methods are passed on directly, without their object, so they must not depend on
  // this. Those of createAccount and createCompliance use only the variables they close over.
  return {
    getMembershipStatus: client.snapshot,
    refreshMembership: client.refreshStatus,
    getMembershipRegistrationPolicy: client.getRegistrationPolicy,
    getMembershipProfile: client.getProfile,
    bindMembershipEmail: client.bindEmail,
    cancelMembershipAccount: client.cancelAccount,
    getMembershipNotificationPreferences: client.getNotificationPreferences,
    updateMembershipNotificationPreferences: client.updateNotificationPreferences,
    getAccountAgreements: compliance.getAgreements,
    acceptAccountAgreements: compliance.acceptAgreements,
    getSeparateConsents: compliance.getConsents,
    listMembershipTickets: client.listTickets,
    createMembershipTicket: client.createTicket,
    getMembershipTicket: client.getTicket,
    closeMembershipTicket: client.closeTicket,
    // A missing request gives two undefined arguments instead of a property access that throws
    // here.
    replyMembershipTicket: (request) => client.replyTicket(request?.ticketId, request?.body),
    logoutMembership: () => changeAccount(client.logout),

    loginMembership(request) {
      // Checked outside changeAccount, so a refused login does not cancel a running preflight.
      refuseWhenSignedIn('请先退出当前会员账号，再登录其他账号');
      // The settings are fitted as part of the change, so they are in place before the statuses
      // and connections are read.
      return changeAccount(() => client.login(request).then(services.fitSettingsToAccount));
    },

    // Registering does not sign in, so there is no account change and nothing for the page to get
    // again.
    registerMembership(request) {
      refuseWhenSignedIn('当前已登录会员账号，无需重复注册');
      return client.register(request);
    },

    resetMembershipPassword(request) {
      refuseWhenSignedIn('请先退出当前会员账号，再使用忘记密码');
      return client.resetPassword(request);
    },

    // A failure is returned as a value, not thrown, so that the page receives the code and the
    // retry delay along with the message.
    async requestMembershipVerification(request) {
      try {
        return { ok: true, data: await client.requestVerification(request) };
      } catch (error) {
        // Any other kind of error is reported as an unreachable service, and its own message does
        // not get to the page.
        const { code, message, retryAfterSeconds } =
          error instanceof MembershipClientError ? error : failure('MEMBERSHIP_UNREACHABLE');
        return { ok: false, error: { code, message, ...retryHint(retryAfterSeconds) } };
      }
    },

    async openMembershipRegistrationDocument(kind) {
      // An unknown kind is refused before the policy is requested, which leaves the lookup below
      // with known kinds only.
      if (!isOneOf(kind, DOCUMENT_KINDS)) throw new Error('请选择要查看的协议');
      const { documents } = await client.getRegistrationPolicy();
      // The lookup counts on the policy holding a document of every kind.
      const { url } = documents.find((document) => document.kind === kind)!;
      return openAfterConfirmation(services, `《${DOCUMENT_NAMES[kind]}》`, url);
    },

    async setSeparateConsent(input) {
      const change = read(consentChange, input);
      const { consent_type: type, granted } = change;
      // Membership matters only for granting. A withdrawal skips this request, so a member whose
      // membership has lapsed can still withdraw.
      if (type === 'voice_clone' && granted && !(await compliance.getConsents()).features.voice_clone)
        throw new Error('声音复刻需要有效会员资格。');
      // The local withdrawal must succeed first. If it throws, the service is not told and the
      // consent stays as it was there.
      if (type === 'vodivezi_channel' && !granted) await withdrawChatChannel();
      return compliance.setConsent(change);
    },

    uploadMembershipTicketAttachment(request) {
      // The request is checked as a whole before the ticket id is split from the image fields.
      const { ticketId, ...image } = fieldsOf(checkedMembershipTicketAttachmentRequest(request));
      return client.uploadTicketAttachment(ticketId, image);
    },

    getMembershipTicketAttachment(request) {
      const { ticketId, attachmentId } = fieldsOf(request);
      return client.getTicketAttachment(ticketId, attachmentId);
    },
  } satisfies Partial<BridgeHandlers>;
}
