// The bridge's request members for the member's account, the platform and the member's own connections.
import type { VerificationError } from '../bridge/bridge-checks.ts';
import type { DocumentKind } from '../host/agreements.ts';
import type { OutputMode } from '../host/settings.ts';
import type { ProviderProbeResult } from '../providers/provider-probe.ts';
import type {
  ApiConnectionRequest,
  ApiConnectionSelection,
  ApiConnectionSnapshot,
  CredentialProvider,
  CredentialStatus,
  CredentialStatuses,
  Credentials,
  DirectStatuses,
  ProviderId,
} from '../providers/provider-types.ts';
import type {
  AutoRenewChange,
  CreatedOrder,
  Order,
  OrderRequest,
  PagePaymentRequest,
  PlanCatalog,
  Refund,
  RefundOutcome,
  RefundPreview,
  RefundRequest,
  WalletAction,
  WalletInput,
  WalletReply,
} from './membership-money-types.ts';
import type {
  HostedCatalog,
  HostedQuoteRequest,
  PlatformConnectionView,
  PlatformQuote,
  PlatformSettlement,
} from './membership-platform-types.ts';
import type {
  AgreementAcceptance,
  AgreementState,
  AutoRenewContract,
  Cancellation,
  CancellationRequest,
  ConsentChange,
  ConsentState,
  EmailBindingRequest,
  LegalResource,
  LegalResourceAction,
  LoginRequest,
  MemberProfile,
  MembershipSnapshot,
  NotificationPreferences,
  PasswordResetRequest,
  RegistrationPolicy,
  RegistrationRequest,
  ServiceTemplates,
  Ticket,
  TicketAttachment,
  TicketImage,
  TicketRequest,
  VerificationChallenge,
  VerificationRequest,
} from './membership-types.ts';

/**
 * Tells only whether something was opened. What the user then does there, such as paying, has to
 * be learned through another call.
 */
interface Opened {
  readonly opened: boolean;
}

/** What belongs to the account that is signed in now. */
export interface AccountChange {
  /**
   * These four fields have the types that `getMembershipStatus`, `getCredentialStatuses` and
   * `getApiConnections` return, plus the direct statuses. Coming in one reply, they let a page
   * replace the old account's data in one step.
   */
  readonly state: MembershipSnapshot;
  readonly credentialStatuses: CredentialStatuses;
  readonly directStatuses: DirectStatuses;
  readonly apiConnections: ApiConnectionSnapshot;
}

/**
 * The probe result names its connection and provider, so an answer can be matched to the
 * connection that was asked about.
 */
export interface ApiConnectionProbe extends ProviderProbeResult {
  readonly connectionId: string;
  readonly provider: ProviderId;
  readonly status: DirectStatuses & { readonly build: 'desktop-direct-connection' };
}

export interface MembershipCalls {
  // Membership account and compliance
  getMembershipStatus(): MembershipSnapshot;
  getMembershipRegistrationPolicy(): RegistrationPolicy;
  openMembershipRegistrationDocument(documentKind: DocumentKind): Opened;
  /**
   * A verification error can arrive as an ordinary reply and not as a rejection. Check for
   * `verificationError` before reading the challenge.
   */
  requestMembershipVerification(
    request: VerificationRequest,
  ): VerificationChallenge | { verificationError: VerificationError };
  /**
   * The reply may lack an account id and holds no membership state; that comes with the
   * `AccountChange` of `loginMembership`.
   */
  registerMembership(request: RegistrationRequest): { accountId: string | null };
  resetMembershipPassword(request: PasswordResetRequest): { passwordReset: true };
  loginMembership(request: LoginRequest): AccountChange;
  /**
   * Brings the membership snapshot alone, unlike signing in or out, which also return the
   * credential statuses and connections.
   */
  refreshMembership(): MembershipSnapshot;
  logoutMembership(): AccountChange;
  getMembershipProfile(): MemberProfile;
  bindMembershipEmail(request: EmailBindingRequest): MemberProfile;
  /**
   * The cancellation is merged into the snapshot, so the reply also fits wherever a
   * `MembershipSnapshot` is expected.
   */
  cancelMembershipAccount(request: CancellationRequest): MembershipSnapshot & { cancellation: Cancellation };
  getMembershipNotificationPreferences(): NotificationPreferences;
  /**
   * A request may name just the preferences that change; the reply is the full set.
   */
  updateMembershipNotificationPreferences(request: Partial<NotificationPreferences>): NotificationPreferences;
  getAccountAgreements(): AgreementState;
  acceptAccountAgreements(agreements: readonly AgreementAcceptance[]): AgreementState;
  /**
   * The signature does not tie the action to its input or to the kind of reply, so the compiler
   * accepts a wrong pairing and the caller has to narrow the result.
   */
  getComplianceResource(action: LegalResourceAction, input?: AutoRenewChange): LegalResource | AutoRenewContract;
  getSeparateConsents(): ConsentState;
  setSeparateConsent(input: ConsentChange): ConsentState;

  // Plans, orders, refunds and tickets
  getMembershipPlans(): PlanCatalog;
  openMembershipAgreement(): Opened;
  listMembershipOrders(): Order[];
  openPaymentOrder(input: PagePaymentRequest): Opened;
  createMembershipOrder(request: OrderRequest): CreatedOrder;
  getMembershipOrder(orderId: string): Order;
  refreshMembershipOrder(orderId: string): Order;
  /**
   * Takes the same request type as `submitMembershipRefund`, so the request that was previewed can
   * be submitted unchanged.
   */
  previewMembershipRefund(request: RefundRequest): RefundPreview;
  listMembershipRefunds(): Refund[];
  getMembershipRefund(refundId: string): Refund;
  submitMembershipRefund(request: RefundRequest): RefundOutcome;
  withdrawMembershipRefund(refundId: string): RefundOutcome;
  listMembershipTickets(): Ticket[];
  createMembershipTicket(request: TicketRequest): Ticket;
  getMembershipTicket(ticketId: string): Ticket;
  replyMembershipTicket(request: { ticketId: string; body: string }): Ticket;
  closeMembershipTicket(ticketId: string): Ticket;
  /**
   * The ticket id travels in the same object as the image fields. `getMembershipTicketAttachment`
   * later gives back a `TicketImage`, the type that was sent here, and needs the ids of both
   * ticket and attachment.
   */
  uploadMembershipTicketAttachment(request: TicketImage & { ticketId: string }): TicketAttachment;
  getMembershipTicketAttachment(request: { ticketId: string; attachmentId: string }): TicketImage;

  // Platform sessions and model wallet
  getHostedCatalog(): HostedCatalog;
  /**
   * Can resolve to null, so a caller must handle the case without a quote before going on.
   */
  confirmHostedQuote(request: HostedQuoteRequest): PlatformQuote | null;
  confirmHostedOpeningPlayed(sessionId: string): PlatformConnectionView;
  /**
   * Covers three cases that a caller must tell apart: a connection, a settlement, or null for
   * neither.
   */
  getHostedStatus(): PlatformConnectionView | PlatformSettlement | null;
  /**
   * One member serves all wallet actions. Since `input` is typed for the whole union, the compiler
   * does not check that it suits the given `action`.
   */
  hostedWallet(action: WalletAction, input?: WalletInput<WalletAction>[0]): WalletReply;
  openModelAgreement(version: string): Opened;

  // API connections and provider credentials
  getApiConnections(): ApiConnectionSnapshot;
  getClientServiceTemplates(): ServiceTemplates;
  openProviderConsole(provider: ProviderId): Opened;
  saveApiConnection(request: ApiConnectionRequest): ApiConnectionSnapshot;
  /**
   * A selection may be given in part, while the reply is the whole snapshot, as for the other
   * calls that change connections.
   */
  selectApiConnections(request: Partial<ApiConnectionSelection>): ApiConnectionSnapshot;
  saveApiConnectionCredentials(request: { connectionId: string; credentials: Credentials }): ApiConnectionSnapshot;
  removeApiConnectionCredentials(connectionId: string): ApiConnectionSnapshot;
  removeApiConnection(connectionId: string): ApiConnectionSnapshot;
  /**
   * The language and output mode are part of the request, so a result speaks for that combination
   * and not for the connection in general.
   */
  probeApiConnection(request: {
    connectionId: string;
    targetLanguage: string;
    outputMode: OutputMode;
  }): ApiConnectionProbe;
  openApiRecharge(connectionId: string): Opened;
  /**
   * Works by provider, where `saveApiConnectionCredentials` works by connection id. The reply
   * covers this one provider; `getCredentialStatuses` gives them together.
   */
  saveCredentials(provider: CredentialProvider, credentials: Credentials): CredentialStatus;
  removeCredentials(provider: CredentialProvider): CredentialStatus;
  getCredentialStatuses(): CredentialStatuses;
}
