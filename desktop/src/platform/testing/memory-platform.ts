// The desktop in memory: windows, displays and dialogs that a test scripts and then looks at.
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { runInNewContext } from 'node:vm';
import { repositoryRoot } from '../../../scripts/repository.ts';
import type { ProtectedStringCodec } from '../../base/protected-string-codec.ts';
import type { Rectangle } from '../../shared/geometry.ts';
import { bestMatchingDisplay, centredIn } from '../display-matching.ts';
import { heldBack, Listeners } from '../listeners.ts';
import type * as Desktop from '../platform.ts';
import { createRequestRouter, type RequestRouter } from '../request-router.ts';

/**
 * Stands in for a real window. Calls from the host change plain fields that a test can read, and
 * the matching events are raised from the same calls. Requests that a test sends through it go to
 * the router given to the constructor, with the window as their sender.
 */
export class MemoryWindow implements Desktop.PageWindow {
  readonly options: Desktop.WindowOptions;
  readonly role: string;
  /** A test raises what only a real desktop would: `events.emit('pageGone', …)`. */
  readonly events = new Listeners<Desktop.WindowEvents>();
  /**
   * Can be handed on without its object, because `Listeners` defines `on` as an arrow function
   * bound to the instance. Fields are initialised in order, so this must stay below `events`.
   */
  readonly on = this.events.on;
  readonly sent: { kind: string; payload: unknown }[] = [];
  destroyed = false;
  visible = false;
  focused = false;
  address = '';
  markup = '';
  shape: Rectangle | null = null;
  clickThrough = false;
  contentProtection = false;
  /** What `evaluate` answers. Unless a test sets it, the script runs without a page around it. */
  answerScript = (script: string): unknown => runInNewContext(script);
  #bounds: Rectangle;
  readonly #router: RequestRouter;

  constructor(options: Desktop.WindowOptions, router: RequestRouter, workArea: Rectangle) {
    this.options = options;
    this.role = options.role;
    this.#bounds = centredIn(workArea, options.bounds);
    this.#router = router;
  }

  async load(file: string) {
    if (!existsSync(file)) throw new Error(`No such page: ${file}`);
    // A file URL, so the address differs in form from the path passed in; what `request` reports
    // as the sender's address is this value.
    await this.#arriveAt(pathToFileURL(file).href);
  }

  loadMarkup(html: string) {
    this.markup = html;
    // Every markup gets this same address. To tell one page from the next, look at `markup`, which
    // is replaced before the load events are raised.
    return this.#arriveAt('data:text/html');
  }

  async evaluate(script: string) {
    if (this.destroyed) throw new Error('The window has no page');
    // The answer may be a promise, so it is awaited before it is copied. A value that cannot be
    // cloned, such as a function, makes the call fail.
    return structuredClone(await this.answerScript(script));
  }

  show({ focus = true } = {}) {
    if (this.destroyed) return;
    // Focus is only ever gained here: `show({ focus: false })` on a focused window leaves it
    // focused. It stands before the check of `visible`, so a window that is already showing can
    // still take the focus, without a second `shown`.
    this.focused ||= focus;
    if (this.visible) return;
    this.visible = true;
    this.events.emit('shown');
  }

  hide() {
    if (!this.visible) return;
    this.visible = this.focused = false;
    this.events.emit('hidden');
  }

  present() {
    this.show();
  }

  destroy() {
    if (this.destroyed) return;
    // Set before `closed` is raised, so a listener already sees the window as destroyed, and a
    // `destroy` called from within a listener returns at once.
    this.destroyed = true;
    this.visible = false;
    this.events.emit('closed');
  }

  bounds() {
    return this.#bounds;
  }

  setBounds(bounds: Rectangle) {
    const before = this.#bounds;
    // Stored before the events, so a listener that calls `bounds()` reads the new values. Going
    // from 0,0 at 800x600 to 10,0 at 800x700 raises `moved` and then `resized`; equal bounds raise
    // nothing.
    this.#bounds = bounds;
    if (bounds.x !== before.x || bounds.y !== before.y) this.events.emit('moved');
    if (bounds.width !== before.width || bounds.height !== before.height) this.events.emit('resized');
  }

  contentSize() {
    return { width: this.#bounds.width, height: this.#bounds.height };
  }

  setShape(shape: Rectangle | null) {
    this.shape = shape;
  }

  setClickThrough(on: boolean) {
    this.clickThrough = on;
  }

  setContentProtection(on: boolean) {
    this.contentProtection = on;
  }

  send(kind: string, payload: unknown) {
    // Copied at the moment of sending, so later changes to the payload do not alter the record. A
    // payload that cannot be cloned throws here.
    this.sent.push({ kind, payload: structuredClone(payload) });
  }

  /** The user presses the window's close button. */
  close() {
    // The answer is read as soon as the listeners return: `keep` must be called synchronously, and
    // one call from any listener is enough to leave the window open.
    if (!heldBack((keep) => this.events.emit('closing', keep))) this.destroy();
  }

  /** A request of this window's top frame. */
  request(kind: string, ...values: unknown[]): Promise<unknown> {
    return this.requestFrom({}, kind, ...values);
  }

  async requestFrom(frame: Partial<Desktop.PageIdentity>, kind: string, ...values: unknown[]): Promise<unknown> {
    // `frame` is spread last, so a test overrides just what it names: `{ topFrame: false }` gives
    // a request from an embedded frame of the same window and address.
    const from = { window: this, topFrame: true, address: this.address, ...frame };
    // No await comes before this call, so the handler has started when `requestFrom` returns, and
    // requests reach the host in the order made. Arguments and result are both cloned, so page and
    // host never share an object.
    const reply = await this.#router.answer(from, kind, structuredClone(values));
    if (!reply.ok) throw new Error(reply.message);
    return structuredClone(reply.value);
  }

  async #arriveAt(address: string) {
    // The address is in place at once, while the events wait for a later turn of the event loop. A
    // caller can therefore still subscribe right after calling `load`. If the window is destroyed
    // in between, the promise resolves but neither event is raised.
    this.address = address;
    await new Promise(setImmediate);
    if (this.destroyed) return;
    this.events.emit('loaded');
    this.events.emit('readyToShow');
  }
}

/** Reversible, and unreadable to a search for the text. */
export function createMemoryProtectedStrings(): ProtectedStringCodec & { enabled: boolean } {
  const mark = 'protected:';
  // Its own inverse, so one function serves both directions: 0x70 becomes 0x2a, and 0x2a becomes
  // 0x70 again.
  const flipped = (bytes: Buffer) => Buffer.from(bytes.map((byte) => byte ^ 0x5a));
  const codec = {
    enabled: true,
    // Read at each call, so a test can switch `enabled` at any time.
    available: async () => codec.enabled,
    encrypt: async (text: string) => flipped(Buffer.from(mark + text)),
    async decrypt(bytes: Buffer) {
      const text = flipped(bytes).toString();
      // The mark tells bytes made by `encrypt` from others, which then fail instead of coming back
      // as garbled text.
      if (!text.startsWith(mark)) throw new Error('These bytes were not encrypted here');
      return text.slice(mark.length);
    },
  };
  return codec;
}

/** Remembers what was shown. Unless a test sets `answer` or `chosenFile`, every dialog is cancelled. */
export function createMemoryDialogs() {
  const dialogs = {
    questions: [] as Desktop.Question[],
    errors: [] as { title: string; message: string }[],
    openedAddresses: [] as string[],
    // May return a promise, which lets a test keep a dialog open. The question is recorded before
    // this is called.
    answer: (question: Desktop.Question): number | Promise<number> => question.cancelButton,
    chosenFile: '',
    async ask(question: Desktop.Question) {
      dialogs.questions.push(question);
      return dialogs.answer(question);
    },
    showError: async (title: string, message: string) => void dialogs.errors.push({ title, message }),
    // With `chosenFile` set to 'a.pdf' this gives `canceled: false` and ['a.pdf']; a cancelled
    // choice gives an empty list, not a list with an empty path.
    openFile: async () => ({ canceled: !dialogs.chosenFile, filePaths: [dialogs.chosenFile].filter(Boolean) }),
    saveFile: async () => ({ canceled: !dialogs.chosenFile, filePath: dialogs.chosenFile }),
    openAddress: async (address: string) => void dialogs.openedAddresses.push(address),
  };
  return dialogs satisfies Desktop.Dialogs;
}

export interface MemoryPlatformOptions {
  readonly userData: string;
  readonly appPath?: string;
  readonly packaged?: boolean;
  readonly version?: string;
  readonly canShape?: boolean;
  /** Another process already holds the user-data folder. */
  readonly secondLaunch?: boolean;
  /** The first is the primary one. */
  readonly displays?: readonly [Desktop.Display, ...Desktop.Display[]];
}

/**
 * The parts share the variables below. Above all, one router serves both `messaging` and the
 * windows, so a handler registered by the host answers `request` on any window created here.
 */
export function createMemoryPlatform(options: MemoryPlatformOptions) {
  let { displays = [{ id: '1', workArea: { x: 0, y: 0, width: 1920, height: 1040 } }] } = options;
  let displaysChanged = () => {};
  const router = createRequestRouter();
  const events = new Listeners<Desktop.LifecycleEvents>();
  const rules = new Map<string, Desktop.PageRules>();
  const created: MemoryWindow[] = [];
  const blockers = new Set<number>();
  const exit = Promise.withResolvers<void>();
  let userData = options.userData;
  let lastBlocker = 0;
  let leaving = false;
  let launches = 0;

  // `satisfies` checks the object against the interface but keeps its narrower types, so a test
  // still reaches `dialogs.questions` or the fields of a `MemoryWindow`.
  const platform = {
    lifecycle: {
      packaged: options.packaged ?? false,
      version: options.version ?? '1.0.0',
      executable: process.execPath,
      appPath: options.appPath ?? repositoryRoot,
      resources: options.packaged ? join(options.userData, 'resources') : null,
      // Inside the test's temporary folder, so that no test looks into a real home.
      home: join(options.userData, 'home'),
      documents: join(options.userData, 'documents'),
      applicationData: join(options.userData, '..'),
      userData: () => userData,
      // Changes only what `userData()` returns; the folders above were derived from the option and
      // stay where they are.
      replaceUserData: (folder) => void (userData = folder),
      takeSingleInstance: () => !options.secondLaunch,
      launch: async () => {},
      ready: async () => {},
      setIdentity() {},
      quit() {
        // A held quit leaves this false, so the next `quit()` asks the listeners again. Once a
        // quit goes through it stays true, and further calls no longer raise `quitRequested`.
        leaving ||= !heldBack((hold) => events.emit('quitRequested', hold));
        if (leaving) exit.resolve();
      },
      relaunch() {
        launches++;
      },
      on: events.on,
    },
    profiles: { setRules: (profile, pageRules) => void rules.set(profile, pageRules) },
    windows: {
      canShape: options.canShape ?? true,
      create(windowOptions) {
        const window = new MemoryWindow(windowOptions, router, displays[0].workArea);
        // Destroyed windows stay in the list. The check for `allWindowsClosed` runs in a
        // microtask, so a window that a `closed` listener opens at once counts as open and holds
        // the event back.
        created.push(window);
        // After the host's own listeners, as on a real desktop.
        window.on('closed', () =>
          queueMicrotask(() => created.every(({ destroyed }) => destroyed) && events.emit('allWindowsClosed')),
        );
        return window;
      },
    },
    messaging: router,
    dialogs: createMemoryDialogs(),
    protectedStrings: createMemoryProtectedStrings(),
    displays: {
      primary: () => displays[0],
      matching: (bounds) => bestMatchingDisplay(displays, bounds),
      onChange: (listener) => void (displaysChanged = listener),
    },
    power: {
      // Ids count up from 1 and are not reused: after two blocks, `release(1)` leaves 2 blocking.
      block: () => (blockers.add(++lastBlocker), lastBlocker),
      release: (id) => void blockers.delete(id),
      blocking: (id) => blockers.has(id),
    },
  } satisfies Desktop.Platform;

  return {
    ...platform,
    /** A test raises what only a real desktop would: `events.emit('secondLaunch')`. */
    events,
    rules,
    changeDisplays(next: typeof displays) {
      // Replaced before the listener is told, so `primary` and `matching` already answer from the
      // new list when it asks.
      displays = next;
      displaysChanged();
    },
    /** How often the host has asked to be started again after its end. */
    relaunches: () => launches,
    /** Settles when a real process would have ended. */
    exited: exit.promise,
    /** The open window of that role. */
    window: (role: string) => created.findLast((window) => window.role === role && !window.destroyed),
  };
}
