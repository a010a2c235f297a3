// After a change of settings or keys, the last check proves nothing: the probe is forgotten and the card rated anew.
import type { WorkbenchForAccount } from '../../account/upward-calls.ts';
import type { Port, WorkbenchPorts } from '../workbench-ports.ts';

type Ports = Pick<WorkbenchPorts, 'elements'> &
  Port<'state', 'live' | 'probe' | 'service' | 'settings' | 'stores'> &
  Port<'account', 'collectSettings' | 'isTranslationServiceReady' | 'membershipAllowsStart'> &
  Port<'messages', 'withdrawFailure'> &
  Pick<WorkbenchForAccount, 'setReadiness' | 'renderSetupGuide'>;

export function createInvalidatePreflight(ports: Ports): WorkbenchForAccount['invalidatePreflight'] {
  const { elements, state, account } = ports;

  // A proxy counts as complete once its address field holds more than blanks; no key is looked at.
  // The direct mode is judged by the settings as the form has them now.
  const isServiceComplete = () =>
    elements.connectionMode.value === 'proxy'
      ? elements.proxy.value.trim() !== ''
      : account.isTranslationServiceReady(account.collectSettings());

  function rateCard(): void {
    // A chat problem is considered only for a membership that may start, and shown only once the
    // service is complete, so a gap in the service is told first.
    const problem = account.membershipAllowsStart() && state.stores.currentPublicChatStatus?.problem;
    const complete = isServiceComplete();
    if (complete && problem) return ports.setReadiness('needs-setup', problem.text, problem.area);
    ports.setReadiness(
      complete ? 'configured' : 'needs-setup',
      '配置或接口条件已经改变，旧的检查结论已清除；请重新执行开播前检查。',
    );
  }

  return function invalidatePreflight(options) {
    if (!state.live.liveRunning) ports.messages.withdrawFailure();
    state.probe.forget(options);
    const known = state.settings.currentSettings && state.service.currentCredentialStatuses;
    // Without loaded settings and key statuses there is nothing to rate. A running check sets the
    // card itself, and a live session keeps the card it has. The probe is forgotten and the guide
    // redrawn in either case.
    if (known && !state.probe.preflightRunning && !state.live.liveRunning) rateCard();
    ports.renderSetupGuide();
  };
}
