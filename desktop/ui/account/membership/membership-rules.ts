// What a membership allows, and how it is worded.
import type { OutputMode } from '../../../src/shared/host/settings.ts';
import type { Membership, MembershipSnapshot, ServiceMode } from '../../../src/shared/membership/membership-types.ts';
import type { AgreementStatus } from '../../state/records/account-record.ts';

const STATUS_LABELS: Readonly<Record<Membership['status'], string>> = {
  NONE: '尚未开通会员',
  ACTIVE: '有效会员',
  EXPIRED: '会员已到期',
  PAUSED: '会员已暂停',
  FROZEN: '账号已冻结',
};

export function membershipStatusLabel(status?: Membership['status'] | null): string {
  return STATUS_LABELS[status ?? 'NONE'];
}

/** Null while signed out, and while the membership is unknown. */
export function serviceMode(snapshot: MembershipSnapshot | null): ServiceMode | null {
  return (snapshot?.authenticated && snapshot.membership?.servicePolicy?.mode) || null;
}

export interface MembershipFacts {
  readonly snapshot: MembershipSnapshot | null;
  readonly agreementState: AgreementStatus;
  readonly platformSource: boolean;
  readonly outputMode: OutputMode;
}

/** Without an active membership, only a translation on the platform route may start. */
export function allowsStart({ snapshot, agreementState, platformSource, outputMode }: MembershipFacts): boolean {
  if (agreementState !== 'accepted' || !snapshot?.configured || !snapshot.authenticated) return false;
  const { membership, serverReachable } = snapshot;
  if (membership?.status === 'ACTIVE') return true;
  return platformSource && outputMode !== 'original' && serverReachable === true && membership?.hostedAllowed === true;
}
