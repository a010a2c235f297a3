// The setup guide: its ratings follow the form, and each step's button leads to the control that completes it.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { on } from '../../dom/listeners.ts';
import { setAttributes, setText } from '../../dom/update.ts';
import type { SettingsSection } from '../../state/view-states.ts';
import type { Port, WorkbenchPorts } from '../workbench-ports.ts';
import { guideRatings } from './guide-ratings.ts';
import { setCheckLine } from './readiness-card.ts';

type Ports = Pick<WorkbenchPorts, 'elements'> &
  Port<'state', 'account' | 'live' | 'probe' | 'service' | 'settings'> &
  Port<'messages', 'withdrawFailure'> &
  Port<'account', 'collectSettings' | 'membershipAllowsStart' | 'isTranslationServiceReady' | 'microphoneCount'> & {
    preflightFingerprint(settings: Settings): string;
    showSettingsSection(section: SettingsSection): boolean;
  };

/** The first group that holds a target names the section in which the target is displayed. */
const SECTION_OF_GROUP = [
  ['.audio-advanced-group', 'service'],
  ['.audio-primary-fields, .device-row, .audio-output-advanced-group', 'audio'],
] as const;

/**
 * The set of missing things outlives each render, which lets the next one notice what has been
 * completed in between.
 */
export function createSetupGuide(ports: Ports) {
  const { elements, state, account, preflightFingerprint, showSettingsSection } = ports;
  let missingBefore = new Set<string>();
  const stepNamed = (step: string) => elements.setupGuideSteps.find(({ dataset }) => dataset.guideStep === step);

  // Nothing is rated before the settings are loaded. After that the values come from the form, so
  // unsaved changes count at once.
  function renderSetupGuide(): void {
    if (!state.settings.currentSettings) return;
    const settings = account.collectSettings();
    // The connection and credential buttons share one target that depends on the chosen source, so
    // it is renewed at each render before a click can read it.
    const serviceControl = settings.apiSource === 'platform' ? elements.hostedRoute : elements.directPanel;
    for (const step of ['connection', 'credential']) {
      const button = stepNamed(step)?.querySelector('[data-guide-target]');
      if (button) setAttributes(button, { 'data-guide-target': serviceControl.id });
    }
    // A passed probe holds only for the settings it ran with. Changing the form alters the
    // fingerprint and the step fails again, and restoring the old values makes it pass once more.
    const { lastProbePassedAt, lastProbeFingerprint } = state.probe;
    const { steps, progress } = guideRatings({
      settings,
      membership: state.account.membershipState,
      membershipAllowsStart: account.membershipAllowsStart(),
      catalogAvailable: state.service.hostedCatalog?.available ?? false,
      serviceReady: account.isTranslationServiceReady(settings),
      microphoneCount: account.microphoneCount(),
      probePassed: lastProbePassedAt > 0 && lastProbeFingerprint === preflightFingerprint(settings),
    });
    // Step names, list ids and 'network' share this set, which is only compared with the previous
    // one. An unknown reachability is not counted as missing.
    const missing = new Set(state.account.membershipState?.serverReachable === false ? ['network'] : []);
    for (const [list, chosenId] of [
      [elements.microphone, settings.microphoneId],
      [elements.output, settings.outputDeviceId],
    ] as const)
      // The form keeps a device that is unplugged, which its list cannot show.
      if (list.value !== chosenId) missing.add(list.id);
    // The optional probe is included, so passing it also counts as something mended.
    for (const [step, [passed, text]] of Object.entries(steps)) {
      if (!passed) missing.add(step);
      const line = stepNamed(step);
      if (line) setCheckLine(line, [passed ? 'passed' : 'failed', text]);
    }
    setText(elements.setupGuideProgress, progress);
    // A start may have failed for what has just been made up for, such as a missing microphone.
    const mended = [...missingBefore].some((step) => !missing.has(step));
    // For example, {device, probe} followed by {probe} means the device was mended, so the failure
    // message goes. On the first render the earlier set is empty and nothing is withdrawn. A
    // running session keeps its message.
    if (mended && !state.live.liveRunning) ports.messages.withdrawFailure();
    missingBefore = missing;
  }

  // The section has to be shown before the target can be reached, and a refusal by
  // showSettingsSection ends the click there. A target outside the listed groups needs no section
  // and is scrolled to directly.
  function openGuideTarget(button: HTMLElement): void {
    const target = document.getElementById(button.dataset.guideTarget ?? '');
    if (!target) return;
    const section = SECTION_OF_GROUP.find(([group]) => target.closest(group))?.[1];
    if (section && !showSettingsSection(section)) return;
    // Opened before the scroll, so that the position is taken from the expanded layout.
    elements.deliverySettings.open = true;
    target.scrollIntoView({ behavior: 'smooth', block: 'center' });
    // A button is pressed for the user, while a field only gets the focus, without the browser's
    // own jump that would disturb the smooth scroll. Any other target is just brought into sight.
    if (target.matches('button')) target.click();
    else if (target.matches('input, select')) target.focus({ preventScroll: true });
  }

  return {
    renderSetupGuide,
    listeners: elements.setupGuideTargets.map((button) => on(button, 'click', () => openGuideTarget(button))),
  };
}
