// What the money screens use of the rest of the account's panels.
import type { AccountPorts, ComplianceResources, MembershipHub } from '../account-panel-types.ts';
import type { SettingsPanels } from '../settings-panel-types.ts';

export interface MoneyPorts
  extends
    Pick<AccountPorts, 'host' | 'elements' | 'state' | 'messages' | 'shell'>,
    Pick<MembershipHub, 'applyMembershipState'>,
    Pick<SettingsPanels, 'currentPriceItems'> {
  readonly complianceResources: Pick<ComplianceResources, 'pricing'>;
  /** Reads the membership again after money has moved, until an answer comes. Never rejects. */
  refreshMembership(): Promise<void>;
  /** Says for a while, in every view, what became of a payment. */
  announcePayment(text: string, shownMs?: number): void;
}
