// Runs in the page: a control whose snapshot the test sets and whose actions the test answers, under the real frame.
import type { ShellControl } from '../control/shell-control.ts';
import { mountShell } from '../frame/mount-shell.ts';
import { SCREENS, type ScreenTable } from '../frame/screen-table.ts';
import { createShellFacade } from '../frame/shell-facade.ts';
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';

declare function answerControl(member: string, values: unknown[]): Promise<unknown>;

export type ControlCall = readonly [member: string, ...values: unknown[]];

export class ScriptedControl {
  readonly calls: ControlCall[] = [];
  /** Members that are answered inside the page, because their result is no plain data. */
  readonly inPage: Partial<ShellControl> = {
    getSnapshot: () => this.snapshot,
    subscribe: (listener) => {
      this.#listeners.add(listener);
      return () => this.#listeners.delete(listener);
    },
  };
  snapshot: ShellSnapshot;
  readonly #listeners = new Set<() => void>();
  readonly #unanswered = new Set<Promise<unknown>>();
  #unmount = () => {};

  constructor(snapshot: ShellSnapshot) {
    this.snapshot = snapshot;
  }

  /** Mounts the shell anew, with `screens` in place of the real ones. */
  mount(screens: Partial<ScreenTable> = {}): void {
    this.unmount();
    const control = new Proxy(this.inPage, {
      get: (inPage, member: keyof ShellControl) =>
        inPage[member] ?? ((...values: unknown[]) => this.#ask(member, values)),
    }) as ShellControl;
    const root = document.getElementById('shell-root')!;
    this.#unmount = mountShell(root, createShellFacade(control), { ...SCREENS, ...screens });
  }

  unmount(): void {
    this.#unmount();
  }

  show(snapshot: ShellSnapshot): void {
    this.snapshot = snapshot;
    for (const listener of this.#listeners) listener();
  }

  /** Resolves when every call has its answer and the page has acted on it. */
  async settled(): Promise<void> {
    do {
      await Promise.allSettled(this.#unanswered);
      await scheduler.yield();
    } while (this.#unanswered.size > 0);
  }

  #ask(member: string, values: unknown[]): Promise<unknown> {
    // With the time of its press, no two runs would have the same call.
    this.calls.push([member, ...(member === 'setInputHeld' ? values.slice(0, 1) : values)]);
    const answer = answerControl(member, values).finally(() => this.#unanswered.delete(answer));
    this.#unanswered.add(answer);
    return answer;
  }
}
