// The member's phone number and e-mail address. The shell shows the number as the account's name.
import { Generation, type Mark } from '../../../src/shared/generation.ts';
import { on } from '../../dom/listeners.ts';
import { setText } from '../../dom/update.ts';
import { writeMessage } from '../../state/message-line.ts';
import type { AccountPorts } from '../account-panel-types.ts';
import { maskedPhone } from '../masked-phone.ts';
import { runPanelAction } from '../panel-action.ts';

interface ProfilePorts extends Pick<AccountPorts, 'host' | 'elements' | 'state'> {
  /**
   * Runs at the end of every draw, so on reset as well as after a load. It must cope with an
   * account that has no profile.
   */
  profileChanged(): void;
}

export function createProfileSection({ host, elements, state: { account }, profileChanged }: ProfilePorts) {
  const { membershipProfileDetails: details, membershipProfileSummary: summary } = elements;
  // Each load and each reset advances this, which makes the mark of an earlier load stale.
  const loads = new Generation();
  let loading: Mark | null = null;

  function draw(): void {
    const profile = account.membershipProfile;
    const unverified = profile?.email && !profile.emailVerified ? '（未验证）' : '';
    const phone = maskedPhone(profile?.phone ?? '');
    // The summary is also the line where a failed load is reported, so the next draw replaces that
    // text with the number.
    writeMessage(summary, phone);
    setText(elements.membershipProfilePhone, phone || '—');
    setText(elements.membershipProfileEmail, profile ? (profile.email ?? '未绑定') + unverified : '—');
    profileChanged();
  }

  async function loadProfile(): Promise<void> {
    const mark = loads.advance();
    loading = mark;
    await runPanelAction({ mark, line: summary, failureText: '账号资料读取失败。' }, async (fresh) => {
      account.keepProfile(await fresh(host.getMembershipProfile()));
      draw();
    });
    // A newer load may have put its own mark here. Clearing that one would let loadMissingProfile
    // start another load beside it.
    if (loading === mark) loading = null;
  }

  return {
    /** For every snapshot, so that a read that failed is made up for. */
    loadMissingProfile(): void {
      // After a reset the old mark may still be set, but it is no longer current, so it does not
      // hold up the load for the next account.
      if (!account.membershipProfile && !loading?.isCurrent()) void loadProfile();
    },
    reset(): void {
      loads.advance();
      details.open = false;
      draw();
    },
    listeners: [on(details, 'toggle', () => details.open && loadProfile())],
  };
}
