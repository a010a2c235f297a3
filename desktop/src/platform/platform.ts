// What the application needs of the desktop. Types only: the host is handed one implementation and knows no other.
import type { ProtectedStringCodec } from '../base/protected-string-codec.ts';
import type { Rectangle, Size } from '../shared/geometry.ts';

export interface Platform {
  readonly lifecycle: Lifecycle;
  readonly profiles: PageProfiles;
  readonly windows: Windows;
  readonly messaging: Messaging;
  readonly dialogs: Dialogs;
  readonly protectedStrings: ProtectedStringCodec;
  readonly displays: Displays;
  readonly power: Power;
}

export interface Lifecycle {
  readonly packaged: boolean;
  readonly version: string;
  readonly executable: string;
  /** The folder that holds `desktop/build`, `desktop/src/legal` and `desktop/src/assets`, packaged or not. */
  readonly appPath: string;
  /** The folder of the files that a packaged build ships beside the application; null when run from sources. */
  readonly resources: string | null;
  readonly home: string;
  readonly documents: string;
  /** The per-user root that holds the ordinary user-data folder; `replaceUserData` never moves it. */
  readonly applicationData: string;
  userData(): string;
  /** Must be called before `takeSingleInstance` and `ready`. */
  replaceUserData(folder: string): void;
  /** False: another process holds this user-data folder; it has been told, and this one should quit. */
  takeSingleInstance(): boolean;
  /** Resolves once the desktop is starting by itself: work that blocks the host no longer delays it. Fails as `ready`. */
  launch(): Promise<void>;
  /** Windows and displays can be used only after this. The windows then follow the system's colour theme. */
  ready(): Promise<void>;
  setIdentity(id: string): void;
  /** Raises `quitRequested`; unless that is held, the process ends with `process.exitCode`. */
  quit(): void;
  /** The application starts again once this process has ended. */
  relaunch(): void;
  on<Name extends keyof LifecycleEvents>(name: Name, listener: LifecycleEvents[Name]): void;
}

export interface LifecycleEvents {
  secondLaunch(): void;
  activated(): void;
  allWindowsClosed(): void;
  /** `hold()` keeps the process; call `quit()` again when the shutdown is done. */
  quitRequested(hold: () => void): void;
  /**
   * An uncaught exception is about to end the process, without a shutdown; it waits briefly for the work given to
   * `waitFor`. Only under plain Node: under Electron the application goes on.
   */
  crashing(waitFor: (work: Promise<void> | undefined) => void): void;
}

export interface PageProfiles {
  /** "" is the default profile, kept on disk; any other lives in memory only. Without rules a profile refuses all. */
  setRules(profile: string, rules: PageRules): void;
}

export interface PageRules {
  /** Asked when a page wants audio input. Writing to the clipboard is always granted, everything else is refused. */
  allowMicrophone(page: PageIdentity): boolean;
  /** Asked for every http, https, ws and wss request of a page. Scheme, host and port are certain, the path is not. */
  allowRequest(address: string): boolean;
}

export interface PageIdentity {
  readonly window: PageWindow;
  readonly topFrame: boolean;
  readonly address: string;
}

export interface Windows {
  /** Whether `setShape` does anything here. */
  readonly canShape: boolean;
  /** Returns a hidden window at once; calls on it are queued until the real window exists. */
  create(options: WindowOptions): PageWindow;
}

export interface WindowOptions {
  readonly role: 'main' | 'overlay' | 'agreement' | 'reminder' | `dialog-${number}`;
  readonly profile: string;
  readonly title: string;
  readonly icon?: string;
  /** Without `x` and `y` the window is centred. */
  readonly bounds: Size & Partial<Rectangle>;
  readonly minimumSize?: Size;
  /** The path of a built bridge script; without one the page gets no bridge. */
  readonly bridge?: string;
  /** False: the page runs no script. */
  readonly scripts?: boolean;
  /** Transparent, frameless, no shadow. */
  readonly transparent?: boolean;
  readonly alwaysOnTop?: 'floating' | 'screen-saver';
  /** No focus, no task bar entry, fixed place and size. */
  readonly notice?: boolean;
}

export interface PageWindow {
  readonly options: WindowOptions;
  readonly role: string;
  readonly destroyed: boolean;
  readonly visible: boolean;
  /** What `load` gave this window; compare `PageIdentity.address` with it, never with a file URL of your own making. */
  readonly address: string;
  /** Locks the window to this one page: no navigation, no new window, no embedded view. Fails for a missing file. */
  load(file: string): Promise<void>;
  /** Like `load`; may be called again to replace the page. */
  loadMarkup(html: string): Promise<void>;
  /** Runs a script in the loaded page's top frame, also while hidden, and gives its JSON value. Fails if it throws. */
  evaluate(script: string): Promise<unknown>;
  /** Takes the focus unless told not to. */
  show(options?: { focus?: boolean }): void;
  hide(): void;
  /** Restores the window when it is minimized, brings it to the front and focuses it. */
  present(): void;
  /** Closes the window without raising `closing`. */
  destroy(): void;
  bounds(): Rectangle;
  setBounds(bounds: Rectangle): void;
  contentSize(): Size;
  /** The part of the content that is drawn and takes the mouse; null: all of it. May throw. */
  setShape(shape: Rectangle | null): void;
  /** Clicks reach the window below. */
  setClickThrough(on: boolean): void;
  /** Keeps the window out of screen captures. */
  setContentProtection(on: boolean): void;
  /** Events arrive in the order sent; one is lost when the page has not subscribed yet. */
  send(kind: string, payload: unknown): void;
  on<Name extends keyof WindowEvents>(name: Name, listener: WindowEvents[Name]): void;
}

export interface WindowEvents {
  readyToShow(): void;
  loaded(): void;
  shown(): void;
  hidden(): void;
  moved(): void;
  /** The user has ended a drag, of the window or of its edge. */
  dropped(): void;
  /** It was minimized, when Windows ignores new bounds. */
  restored(): void;
  resized(): void;
  /** The user asks to close; `keep()` leaves the window open. */
  closing(keep: () => void): void;
  closed(): void;
  unresponsive(): void;
  responsive(): void;
  pageGone(details: { reason: string; exitCode: number }): void;
}

export type RequestHandler = (from: PageIdentity, ...values: unknown[]) => unknown;

export interface Messaging {
  /** One handler per kind; returns a function that removes it. Only the message of an error reaches the page. */
  handle(kind: string, handler: RequestHandler): () => void;
}

export interface Question {
  readonly over?: PageWindow | null;
  readonly kind: 'question' | 'warning' | 'info';
  readonly title: string;
  readonly message: string;
  readonly detail?: string;
  readonly buttons: readonly string[];
  readonly defaultButton: number;
  readonly cancelButton: number;
}

export interface FileChoice {
  readonly over?: PageWindow | null;
  readonly title: string;
  readonly filters: readonly { readonly name: string; readonly extensions: readonly string[] }[];
}

export interface Dialogs {
  /** The index of the pressed button; `cancelButton` when dismissed. */
  ask(question: Question): Promise<number>;
  /** Needs no window. */
  showError(title: string, message: string): Promise<void>;
  openFile(choice: FileChoice): Promise<{ canceled: boolean; filePaths: string[] }>;
  saveFile(choice: FileChoice & { readonly defaultPath: string }): Promise<{ canceled: boolean; filePath: string }>;
  /** Opens the address in the default browser and brings that to the front. */
  openAddress(address: string): Promise<void>;
}

export interface Display {
  readonly id: string;
  readonly workArea: Rectangle;
}

export interface Displays {
  primary(): Display;
  /** The display that shows most of the rectangle. */
  matching(bounds: Rectangle): Display;
  /** One was added or removed, or has another size, scale or taskbar. */
  onChange(listener: () => void): void;
}

/** Keeps the machine from suspending the application. */
export interface Power {
  block(): number;
  release(id: number): void;
  blocking(id: number): boolean;
}
