// The check before every session: its steps in order, each with the area that the card names when it fails.
import { errorMessage } from '../../../src/shared/errors.ts';
import { Generation } from '../../../src/shared/generation.ts';
import type { Settings } from '../../../src/shared/host/settings.ts';
import { on } from '../../dom/listeners.ts';
import { setText } from '../../dom/update.ts';
import type { ProblemArea } from '../../state/view-states.ts';
import type { Navigation } from '../frame/navigation.ts';
import type { ReadinessCard } from '../readiness/readiness-card.ts';
import type { Port, WorkbenchPorts } from '../workbench-ports.ts';
import { runPublicChatPreflight, type ChatPreflightPorts, type ChatVerdict } from './chat-preflight.ts';
import * as steps from './preflight-steps.ts';
import { passedPreflightTexts, serviceStatus, type PassedPreflight } from './preflight-texts.ts';
import { fingerprintOf, probeAgeMs } from './probe-reuse.ts';

type Ports = steps.StepPorts &
  ChatPreflightPorts &
  Pick<WorkbenchPorts, 'elements'> &
  Port<'host', 'getMembershipStatus'> &
  Port<'state', 'live'> &
  Port<'account', 'saveSettingsFromForm' | 'renderMembershipRecovery'> &
  Pick<ReadinessCard, 'setReadiness' | 'renderStartControls'> &
  Pick<Navigation, 'leaveEndedView'>;

export function createLivePreflight(ports: Ports) {
  const { host, elements, state, messages, account, setReadiness } = ports;
  let area: ProblemArea = 'membership';
  /** Advanced by each check, so that the chat's late verdict never overwrites a newer one. */
  const checks = new Generation();

  const preflightFingerprint = (settings: Settings) => fingerprintOf(settings, account.resolvedApiConnections());
  const reusableProbeAgeMs = (settings: Settings) =>
    probeAgeMs(state.probe, preflightFingerprint(settings), Date.now());

  async function runSteps(): Promise<Omit<PassedPreflight, 'chat'>> {
    area = 'membership';
    await steps.checkMembership(ports);
    area = 'configuration';
    await account.saveSettingsFromForm(false);
    area = 'audio';
    const devices = await steps.checkMicrophone(ports);
    area = 'configuration';
    // Again: reading the devices may take seconds, and another one may have been chosen meanwhile.
    const saved = await account.saveSettingsFromForm(false);
    area = 'audio';
    const mixWarning = steps.checkAudioRoute(saved, devices, ports);
    area = 'configuration';
    const settings = await steps.checkService(saved, ports);
    const [summary, detail] = serviceStatus(settings, reusableProbeAgeMs(settings));
    setText(elements.proxySummary, summary);
    setText(elements.proxyDetail, detail);
    return { settings, outputLabel: devices.outputLabel, mixWarning };
  }

  function showPassed(passed: PassedPreflight, showMessages: boolean): void {
    const { binding, boundary, readiness, detail, message, tone } = passedPreflightTexts(passed);
    setText(elements.bindingSummary, binding[0]);
    setText(elements.bindingDetail, binding[1]);
    setText(elements.startBoundary, boundary);
    setReadiness(readiness, detail, passed.chat.area ?? 'public-chat');
    if (showMessages) messages.showWorkbenchMessage(message, tone);
  }

  async function showFailed(error: unknown, showMessages: boolean): Promise<void> {
    setText(elements.startBoundary, '开播前检查未通过，请按下方提示处理后重试。');
    // The card should show the host's view. If that cannot be read, the failure at hand is still the one to tell.
    if (area === 'membership') await steps.readMembership(() => host.getMembershipStatus(), ports).catch(() => {});
    const text = errorMessage(error) || '开播前检查失败';
    setReadiness('error', text, area);
    if (showMessages) messages.showWorkbenchMessage(text, 'error');
  }

  async function check(showMessages: boolean): Promise<PassedPreflight> {
    if (state.probe.preflightRunning) throw new Error('开播检查正在进行，请稍候');
    checks.advance();
    state.probe.setPreflightRunning(true);
    try {
      setReadiness('checking');
      setText(elements.startBoundary, '正在检查会员状态、麦克风、播放设备和接口配置…');
      const done = await runSteps();
      const chat: ChatVerdict = { outcome: done.settings.publicChat.enabled ? 'unchecked' : 'off' };
      const passed = { ...done, chat };
      showPassed(passed, showMessages && chat.outcome === 'off');
      return passed;
    } catch (error) {
      await showFailed(error, showMessages);
      throw error;
    } finally {
      state.probe.setPreflightRunning(false);
      account.renderMembershipRecovery();
      ports.renderStartControls();
    }
  }

  /** The chat is checked last and apart: the seller may start meanwhile. */
  async function checkFromButton(): Promise<void> {
    elements.headerMoreMenu.open = false;
    // The view of an ended session has no place for the result.
    ports.leaveEndedView();
    let passed: PassedPreflight;
    try {
      passed = await check(true);
    } catch {
      // The check has shown its failure.
      return;
    }
    if (passed.chat.outcome === 'off') return;
    const mark = checks.mark();
    const chat = await runPublicChatPreflight(passed.settings, ports);
    if (mark.isCurrent() && !state.live.runningOrStarting) showPassed({ ...passed, chat }, true);
  }

  return {
    /** For a start, which never waits for the chat. Fails with the text of the first failed step. */
    runLivePreflight: async (showMessages = true): Promise<Settings> => (await check(showMessages)).settings,
    checkFromButton,
    preflightFingerprint,
    reusableProbeAgeMs,
    listeners: [on(elements.preflight, 'click', checkFromButton)],
  };
}
