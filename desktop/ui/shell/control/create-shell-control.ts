// Joins the groups of the control into one frozen record.
import { MEMORY_ALERTS } from '../../messages/alerts.ts';
import { accountControl } from './account.ts';
import type { ControlPorts } from './control-ports.ts';
import { deviceControl } from './devices.ts';
import { faqControl } from './faq-store.ts';
import { historyControl } from './history.ts';
import { LAST_PREPARATION_STEP, saveShellPreparation } from './preparation.ts';
import { serviceControl } from './service.ts';
import { sessionControl } from './session.ts';
import type { ShellControl } from './shell-control.ts';
import { termControl } from './terms.ts';
import { updateControl, type UpdatePorts } from './updates.ts';
import { subtitleControl, voiceControl } from './voice-and-subtitles.ts';

/**
 * Joins the control's groups with the few methods that reach across them: a preparation step
 * together with the settings, the alerts with the host's memory, the support mode with the
 * workbench. The groups get the same ports, except the questions, which need only the state.
 */
interface Ports extends ControlPorts, UpdatePorts, Pick<ShellControl, 'subscribe'> {
  setSupportMode(on: boolean): void;
}

export function createShellControl(ports: Ports): ShellControl {
  // A method of the same name in a later group would silently replace the earlier one, and those
  // written out below win over all groups.
  return Object.freeze<ShellControl>({
    getSnapshot: ports.getSnapshot,
    subscribe: ports.subscribe,
    ...historyControl(ports),
    ...sessionControl(ports),
    ...serviceControl(ports),
    ...deviceControl(ports),
    ...voiceControl(ports),
    ...subtitleControl(ports),
    ...termControl(ports),
    ...accountControl(ports),
    ...updateControl(ports),
    ...faqControl(ports.state),
    async continueWithSubtitles() {
      // Saved first, so that a failed save leaves the set-up unfinished.
      await ports.account.saveSettingsPatch({ outputMode: 'subtitles' });
      saveShellPreparation(LAST_PREPARATION_STEP, true);
    },
    async confirmAlert(id) {
      // A memory alert ends only with the host's confirmation: if that fails, nothing is applied
      // and the shell is not notified.
      if (!MEMORY_ALERTS.includes(id)) ports.state.alerts.confirm(id);
      else ports.panels.applyMemorySnapshot(await ports.host.acknowledgeMemoryRecovery({ confirmed: true }));
      ports.notifyShell();
    },
    setOnboarding: async (step, completed) => saveShellPreparation(step, completed),
    enterSupportMode: async () => ports.setSupportMode(true),
    async exitSupportMode() {
      // Pending saves finish before the mode ends; if the wait fails, the support mode stays on.
      await ports.workbench.untilSaved();
      ports.setSupportMode(false);
    },
  });
}
