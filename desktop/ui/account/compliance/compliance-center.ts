// The agreements and separate consents of the signed-in account. All of it is one object that a change replaces.
import { SingleFlight } from '../../../src/shared/async.ts';
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import { LatestLifetime, whenEnded } from '../../dom/lifetime.ts';
import type { ComplianceCenter, PrivacySettingsView } from '../account-panel-types.ts';
import { createAgreementCheck, type AgreementPorts } from './agreement-check.ts';
import { askConsent, hasConsent } from './consent-dialog.ts';
import { openNoticeDialog } from './notice-dialog.ts';
import { buildPrivacyView, type PrivacyPorts } from './privacy-view.ts';

interface CenterPorts extends AgreementPorts, Pick<PrivacyPorts, 'voiceCloneModel' | 'chatWithdrawn'> {
  readonly host: AgreementPorts['host'] & Pick<HostBridge, 'getSeparateConsents' | 'setSeparateConsent'>;
  /** Null while signed out. */
  account(): string | null;
}

interface Center extends ComplianceCenter {
  /** Ends when somebody signs in or out. */
  readonly accountLifetime: () => AbortSignal;
}

export function createComplianceCenter(ports: CenterPorts): Center {
  const { host } = ports;
  const lifetimes = new LatestLifetime();
  let current = begin(null);

  // Everything that belongs to one sign-in is made anew together, so neither a voice clone choice
  // nor a consent question that is still running passes to the next account.
  function begin(accountId: string | null) {
    const signal = lifetimes.renew();
    return {
      accountId,
      signal,
      refreshAgreements: createAgreementCheck(ports, signal),
      chatConsent: new SingleFlight<boolean>(),
      privacyDialog: new SingleFlight<void>(),
      voiceCloneSelected: false,
    };
  }

  function signedIn() {
    if (current.accountId === null) throw new Error('请先登录会员账号。');
    return current;
  }

  // The account is fixed before the first wait. If it has gone when the consents arrive, the
  // result is false and no question opens. A grant carries the `text_version` that was just read.
  async function ensureVodIvezi(): Promise<boolean> {
    const { chatConsent, signal } = signedIn();
    return chatConsent.run(async () => {
      const consents = await host.getSeparateConsents();
      if (signal.aborted) return false;
      const change = { consent_type: 'vodivezi_channel', granted: true, text_version: consents.text_version } as const;
      const grant = () => host.setSeparateConsent(change);
      return hasConsent(consents, change.consent_type) || askConsent(change.consent_type, grant, signal);
    });
  }

  // Asks for the model at each call: a choice without a model stays stored but does not count.
  const voiceCloneRequested = () => current.voiceCloneSelected && ports.voiceCloneModel() !== null;

  async function createPrivacySettingsView(): Promise<PrivacySettingsView> {
    const owner = signedIn();
    const consents = await host.getSeparateConsents();
    if (owner.signal.aborted) throw new Error('登录状态已变化，请重新进入设置。');
    const lifetime = new LatestLifetime(owner.signal);
    const signal = lifetime.renew();
    const viewPorts: PrivacyPorts = {
      ...ports,
      voiceCloneRequested,
      // Written to `owner`, not `current`, so a late choice from an old view cannot land on the
      // next account.
      selectVoiceClone: (selected) => (owner.voiceCloneSelected = selected),
      // Once the account has gone, the result is true and the port is not called.
      chatWithdrawn: () => owner.signal.aborted || ports.chatWithdrawn(),
    };
    const element = buildPrivacyView(viewPorts, consents, signal);
    // A view that its screen still shows must not change the next account's consents.
    whenEnded(signal, () => (element.inert = true));
    return { element, dispose: () => lifetime.end() };
  }

  async function openPrivacySettings(): Promise<void> {
    const { privacyDialog, signal } = signedIn();
    await privacyDialog.run(async () => {
      // The view comes first: if its consents cannot be read, no empty dialog is left open.
      const view = await createPrivacySettingsView();
      const dialog = openNoticeDialog('隐私设置', { signal, dismiss: '完成' });
      dialog.content.append(view.element);
      whenEnded(dialog.signal, view.dispose);
    });
  }

  return {
    reset(): void {
      // A snapshot of the same account changes nothing, so its agreement status and its voice
      // clone choice survive.
      if (ports.account() === current.accountId) return;
      current = begin(ports.account());
      // The new account has no answer yet, and an `accepted` left from the former one must not
      // count for it.
      ports.agreementState('pending');
    },
    async refreshAgreements(force = false): Promise<void> {
      // Signed out, this does nothing, even with `force`, where `signedIn` would throw.
      if (current.accountId !== null) await current.refreshAgreements(force);
    },
    ensureVodIvezi,
    openPrivacySettings,
    createPrivacySettingsView,
    voiceCloneRequested,
    clearVoiceCloneSelection(): void {
      current.voiceCloneSelected = false;
    },
    // A function, because `reset` replaces `current`: a signal stored once would stay that of the
    // former account.
    accountLifetime: () => current.signal,
  };
}
