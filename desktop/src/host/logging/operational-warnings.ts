// The latest warnings about the files on this machine: pushed as they come, and kept for a page that starts later.
import type { OperationalWarning } from '../../shared/host/operations.ts';

const KEPT_WARNINGS = 10;

export interface OperationalWarningsOptions {
  /** Sends the warning to the main window, when there is one. */
  readonly push: (warning: OperationalWarning) => void;
  readonly pushWithdrawn: (warning: Pick<OperationalWarning, 'code'>) => void;
  readonly now?: () => number;
}

export function createOperationalWarnings({ push, pushWithdrawn, now = Date.now }: OperationalWarningsOptions) {
  let kept: readonly OperationalWarning[] = [];
  /** The codes of all that still hold. On a full disk, its own warnings soon push every other one out of those that are kept. */
  const standing = new Set<string>();

  return Object.freeze({
    /** Oldest first. */
    list: () => kept,

    publishOperationalWarning(given: Partial<OperationalWarning>): void {
      const warning = {
        code: (given.code ?? 'operations-warning').slice(0, 80),
        message: (given.message ?? '本机运行记录暂时无法写入').slice(0, 240),
        droppedRecords: given.droppedRecords ?? 0,
        at: given.at ?? new Date(now()).toISOString(),
      };
      kept = [...kept, warning].slice(-KEPT_WARNINGS);
      standing.add(warning.code);
      push(warning);
    },

    /** Its cause has gone. If that comes back, it can be published anew. */
    withdraw(code: string): void {
      if (!standing.delete(code)) return;
      kept = kept.filter((warning) => warning.code !== code);
      pushWithdrawn({ code });
    },
  });
}

export type OperationalWarnings = ReturnType<typeof createOperationalWarnings>;
