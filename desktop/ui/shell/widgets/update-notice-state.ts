// Which newer version is on offer. A version that the seller put off comes back when the window opens again.
import type { UpdateStatus } from '../../../src/shared/host/updates.ts';
import { isSessionActive, type ShellPhase } from '../snapshot/shell-snapshot.ts';

function offeredVersion(update: UpdateStatus | null): string | null {
  return update?.status === 'available' && update.latestVersion ? update.latestVersion : null;
}

export function shouldShowUpdateNotice(phase: ShellPhase, update: UpdateStatus | null): boolean {
  return !isSessionActive(phase) && offeredVersion(update) !== null;
}

export class UpdateNoticeState {
  result: UpdateStatus | null = null;
  readonly dismissed = new Set<string>();

  /** A failed check never hides a version that is already known. */
  accept(update: UpdateStatus | null | undefined): void {
    if (update && update.status !== 'unavailable') this.result = update;
  }

  dismiss(version: string): void {
    this.dismissed.add(version);
  }

  available(): UpdateStatus | null {
    const version = offeredVersion(this.result);
    return version !== null && !this.dismissed.has(version) ? this.result : null;
  }
}
