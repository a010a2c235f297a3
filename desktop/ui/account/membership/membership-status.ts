// Shows the kept membership: the panel, its recovery actions and the readiness card. Also the gate of a start.
import { setDisabled } from '../../dom/busy.ts';
import { setAttributes, setHidden, setText } from '../../dom/update.ts';
import { selectedOutputMode } from '../../state/form-readers.ts';
import type { AccountPorts } from '../account-panel-types.ts';
import type { SettingsPanels } from '../settings-panel-types.ts';
import { allowsStart, serviceMode, type MembershipFacts } from './membership-rules.ts';
import { membershipView, startObstacle, startReadiness } from './membership-view.ts';

interface StatusPorts extends Pick<AccountPorts, 'elements' | 'state' | 'workbench'> {
  readonly service: Pick<SettingsPanels, 'isPlatformSource' | 'collectSettings' | 'isTranslationServiceReady'>;
}

export function createMembershipStatus({ elements, state, workbench, service }: StatusPorts) {
  const { account } = state;

  // Read afresh on each call, so the start gate follows the account, the chosen source and the
  // output mode as they are at that moment. Nothing here may be cached.
  const startFacts = (): MembershipFacts => ({
    snapshot: account.membershipState,
    agreementState: account.agreementState,
    platformSource: service.isPlatformSource(),
    outputMode: selectedOutputMode(elements),
  });

  // Does nothing until a first snapshot is kept. The badge, title and detail come from
  // membershipView; which of the forms shows depends on `authenticated` alone.
  function renderMembershipPanel(): void {
    const snapshot = account.membershipState;
    if (!snapshot) return;
    // Without `membershipStatus` the panel gets a copy whose membership is null, so a signed-in
    // seller reads 已登录 and 会员状态尚未确认。 instead of an unconfirmed status. The kept snapshot stays
    // whole, and startFacts reads that one.
    const known = account.membershipStatus ? snapshot : { ...snapshot, membership: null };
    const { title, detail, active } = membershipView(known);
    setText(setAttributes(elements.membershipStatusBadge, { 'data-active': active }), title);
    setText(elements.membershipStatusTitle, title);
    setText(elements.membershipStatusDetail, detail);
    setHidden(elements.membershipLoginForm, snapshot.authenticated);
    setHidden(elements.membershipAccountPanel, !snapshot.authenticated);
    setHidden(elements.membershipSelfService, !snapshot.authenticated);
  }

  function renderMembershipRecovery(): void {
    const snapshot = account.membershipState;
    // Compared with false on purpose: a null `serverReachable` means no answer yet, and must not
    // offer a reconnect.
    setHidden(elements.memberRecoveryActions, !(snapshot?.authenticated && snapshot.serverReachable === false));
    for (const button of [elements.memberLogin, elements.memberReconnect, elements.memberRefresh])
      setDisabled(button, account.membershipConnecting);
    workbench.renderStartControls();
  }

  function refreshStartReadiness(): void {
    const snapshot = account.membershipState;
    // Leaves the card alone while a session runs or starts, while a preflight runs, and before
    // there are settings to collect.
    if (!snapshot || state.live.runningOrStarting || state.probe.preflightRunning || !state.settings.currentSettings)
      return;
    const settings = service.collectSettings();
    // `snapshot` follows the spread because the card needs it non-null, which the check above has
    // ensured. Readiness and provider come from the same collected settings, so the text names the
    // provider that was judged.
    const card = startReadiness({
      ...startFacts(),
      snapshot,
      shownProblem: workbench.readinessProblem(),
      serviceReady: service.isTranslationServiceReady(settings),
      provider: settings.provider,
    });
    if (card) workbench.setReadiness(...card);
  }

  return {
    // While signed out or without a known service policy the mode is null, so both this and
    // isPaidService answer false. One being false does not imply the other.
    isPublicBetaService: () => serviceMode(account.membershipState) === 'PUBLIC_BETA',
    isPaidService: () => serviceMode(account.membershipState) === 'PAID',
    // Agrees with startObstacle below, which returns null exactly when allowsStart accepts the
    // same facts.
    membershipAllowsStart: () => allowsStart(startFacts()),
    startObstacle: () => startObstacle(startFacts()),
    renderMembershipRecovery,
    refreshStartReadiness,

    /** Everything that depends on the membership or on the agreements. */
    renderMembershipStatus(): void {
      renderMembershipPanel();
      workbench.renderReadinessMembership();
      renderMembershipRecovery();
      refreshStartReadiness();
      workbench.renderSetupGuide();
    },
  };
}
