// What the account screen says, and its rule for the way into support mode.
import type { UpdateStatus } from '../../../../src/shared/host/updates.ts';
import { playableText } from '../../../../src/shared/membership/bean-pricing.ts';
import { formatLocalTime } from '../../../dom/local-time.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { ShellAccount, ShellSnapshot } from '../../snapshot/shell-snapshot.ts';

const SUPPORT_TAPS = 5;
const LONGEST_TAP_GAP_MS = 3000;

export function expiryText({ membershipPermanent, membershipEndsAt }: ShellAccount): string {
  if (membershipPermanent) return '永久有效（测试资格）';
  const endsAt = Date.parse(membershipEndsAt ?? '');
  return Number.isNaN(endsAt) ? '待核对' : formatLocalTime(endsAt);
}

export function balanceHint({ service, balance }: ShellSnapshot): string {
  if (service.source === 'byok') return SHELL_TEXT.byokBilling;
  return playableText(balance.micro, balance.pricingItems ?? []) || SHELL_TEXT.pricePending;
}

/** Null stands for a check that failed. */
export function updateCheckText(update: UpdateStatus | null): string {
  if (update?.status === 'latest') return `已是最新版本（${update.currentVersion}）`;
  return update?.status === 'available' ? `有新版本 ${update.latestVersion}` : '暂时无法检查，请稍后再试';
}

/** The returned function counts a tap, and says whether it completes a quick run of five. */
export function createTapCounter(): (nowMs: number) => boolean {
  let taps = 0;
  let lastTapMs = -Infinity;
  return (nowMs) => {
    taps = nowMs - lastTapMs > LONGEST_TAP_GAP_MS ? 1 : taps + 1;
    lastTapMs = nowMs;
    return taps % SUPPORT_TAPS === 0;
  };
}
