// Runs a few tasks at once and lets a limited number wait, oldest first.
import { roundedBetween } from '../../shared/values.ts';

type Task = () => Promise<unknown>;

export function createBoundedTaskQueue(
  options: { readonly concurrency?: number; readonly maximumPending?: number } = {},
) {
  const concurrency = roundedBetween(options.concurrency, 1, 6, 3);
  const maximumPending = roundedBetween(options.maximumPending, 1, Infinity, 50);
  const pending: Task[] = [];
  let activeCount = 0;
  let closed = false;

  async function run(task: Task): Promise<void> {
    activeCount++;
    try {
      await task();
    } catch {
      // A task reports its own failure; the next one must start all the same.
    }
    activeCount--;
    const next = pending.shift();
    if (next) void run(next);
  }

  /** Returns false, and runs nothing, when the queue is full or closed. */
  function add(task: Task): boolean {
    if (closed || pending.length >= maximumPending) return false;
    if (activeCount < concurrency) void run(task);
    else pending.push(task);
    return true;
  }

  /** Running tasks finish. */
  function close(): void {
    closed = true;
    pending.length = 0;
  }

  return Object.freeze({ add, close, snapshot: () => ({ activeCount, pendingCount: pending.length, closed }) });
}
