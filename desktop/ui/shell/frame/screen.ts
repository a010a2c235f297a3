// What the frame hands to a screen, and what a screen gives back.
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';
import type { AppearanceStore } from './appearance.ts';
import type { ShellFacade } from './shell-facade.ts';

export type ShellRoute = 'home' | 'settings' | 'account' | 'history';

export interface ShellViewContext {
  readonly facade: ShellFacade;
  readonly theme: AppearanceStore;
  /** The snapshot that the frame received last. Only the facade's `getSnapshot` builds a fresh one. */
  getSnapshot(): ShellSnapshot;
  /** Shows the error in the frame's banner, until the dialog closes that is open now. */
  report(error: unknown): void;
  /** Runs the action unless its key is still running, and reports its failure. Never rejects. */
  run(key: string, action: () => Promise<unknown>): Promise<void>;
  /** For a button of such an action: the screen may have been built anew since the press, and a second one does nothing. */
  isRunning(key: string): boolean;
  /** For an action whose caller handles the outcome: like `run`, it first takes the last failure's banner away. */
  attempt<Result>(action: () => Promise<Result>): Promise<Result>;
  go(route: ShellRoute, section?: string): void;
  /** Brings the element with this focus key into view and marks it, also when the screen is just being built anew. */
  highlight(focusKey: string): void;
  finishSummary(): void;
}

/** A control marked by `withFocusKey` keeps the focus, and an input its text, when the frame builds the screen anew. */
export interface Screen {
  readonly element: HTMLElement;
  /** Called after every render, also the first. It writes only differences. */
  update?(snapshot: ShellSnapshot): void;
  dispose?(): void;
}
