// Newer versions of the application: those that the host announces, and those that the seller asks for.
import type { UpdateStatus } from '../../../src/shared/host/updates.ts';
import { whenEnded } from '../../dom/lifetime.ts';
import type { UpdateNoticeState } from '../widgets/update-notice-state.ts';
import type { ControlPorts } from './control-ports.ts';
import type { ShellControl } from './shell-control.ts';

export interface UpdatePorts extends Pick<ControlPorts, 'host' | 'notifyShell'> {
  readonly updateNoticeState: UpdateNoticeState;
}

function announce({ updateNoticeState, notifyShell }: UpdatePorts, update: UpdateStatus | null): void {
  updateNoticeState.accept(update);
  notifyShell();
}

/** The host may have checked before the window listened, so its last result is asked for once. */
export function followUpdateStatus(ports: UpdatePorts, signal: AbortSignal): void {
  let pushed = false;
  const unsubscribe = ports.host.onUpdateStatus((update) => {
    pushed = true;
    announce(ports, update);
  });
  whenEnded(signal, unsubscribe);
  ports.host.getUpdateStatus().then(
    (update) => pushed || announce(ports, update),
    // The next check announces its result anyway.
    () => {},
  );
}

export function updateControl(ports: UpdatePorts) {
  const { host, updateNoticeState, notifyShell } = ports;
  return {
    async checkForUpdates() {
      const update = await host.checkForUpdates();
      announce(ports, update);
      return update;
    },
    async openUpdateDownload() {
      await host.openUpdateDownload();
    },
    async dismissUpdate(version) {
      updateNoticeState.dismiss(version);
      notifyShell();
    },
  } satisfies Partial<ShellControl>;
}
