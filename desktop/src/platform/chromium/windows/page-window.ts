// One window and its one page: joins the browser's target, the bridge, the lock and the place on the screen.
import { access } from 'node:fs/promises';
import { basename } from 'node:path';
import { SerialQueue } from '../../../shared/async.ts';
import type { Rectangle } from '../../../shared/geometry.ts';
import { heldBack, Listeners } from '../../listeners.ts';
import type { PageIdentity, PageWindow, WindowEvents, WindowOptions } from '../../platform.ts';
import type { RequestRouter } from '../../request-router.ts';
import type { PageTarget } from '../browser/browser.ts';
import type { Profile } from '../browser/profile.ts';
import { PageBridge } from '../page/page-bridge.ts';
import { watchPageHealth } from '../page/page-health.ts';
import { lockPage, touchPage } from '../page/page-lock.ts';
import type { PageSource } from '../page/page-site.ts';
import type { NativeWindow } from './native-window.ts';
import { WindowPresence } from './window-presence.ts';

export interface WindowDependencies {
  readonly profile: Profile;
  readonly router: RequestRouter;
  readonly bounds: Rectangle;
  nativeWindow(target: PageTarget): Promise<NativeWindow>;
}

export class ChromiumWindow implements PageWindow {
  readonly options: WindowOptions;
  readonly role: string;
  readonly #events = new Listeners<WindowEvents>();
  readonly on = this.#events.on;
  destroyed = false;
  address = '';
  /** Set by the first load: the browser cannot open a window without an address. */
  target: PageTarget | undefined;
  readonly #dependencies: WindowDependencies;
  readonly #presence: WindowPresence;
  readonly #origin: string;
  #bridge: PageBridge | undefined;
  /** The top frame's current address, which a page can change without loading anything. */
  #frameAddress = '';
  #prepared: Promise<void> | undefined;
  #loading: PromiseWithResolvers<void> | undefined;
  readonly #loads = new SerialQueue();

  constructor(options: WindowOptions, dependencies: WindowDependencies) {
    this.options = options;
    this.role = options.role;
    this.#dependencies = dependencies;
    this.#presence = new WindowPresence(dependencies.bounds, this.#events);
    this.#origin = `http://${options.role}.localhost`;
  }

  get visible() {
    return this.#presence.visible;
  }

  load(file: string) {
    return this.#loadInTurn({ file }, encodeURIComponent(basename(file)));
  }

  loadMarkup(markup: string) {
    return this.#loadInTurn({ markup }, '');
  }

  async evaluate(expression: string) {
    if (!this.target || this.destroyed) throw new Error('The window has no page');
    const options = { expression, returnByValue: true, awaitPromise: true };
    const { result, exceptionDetails } = await this.target.page.call('Runtime.evaluate', options);
    if (exceptionDetails) throw new Error(result.description ?? exceptionDetails.text);
    return result.value;
  }

  show({ focus = true } = {}) {
    if (!this.destroyed) this.#presence.show(focus && !this.options.notice);
  }

  hide() {
    this.#presence.hide();
  }

  present() {
    this.show();
  }

  destroy() {
    if (this.destroyed) return;
    this.destroyed = true;
    this.#presence.end();
    this.#closeTarget();
    // A window that is closed while it loads has not failed to load.
    this.#loading?.resolve();
    this.#events.emit('closed');
  }

  bounds() {
    return this.#presence.bounds;
  }

  setBounds(bounds: Rectangle) {
    this.#presence.setBounds(bounds);
  }

  /** On X11 the browser's bounds leave out the frame. Elsewhere this is too large by it, and no shape depends on it. */
  contentSize() {
    const { width, height } = this.bounds();
    return { width, height };
  }

  setShape(shape: Rectangle | null) {
    this.#presence.setOutline({ shape });
  }

  setClickThrough(clickThrough: boolean) {
    this.#presence.setOutline({ clickThrough });
  }

  /** Neither the browser nor X11 can keep a window out of a screen capture. */
  setContentProtection() {}

  send(kind: string, payload: unknown) {
    this.#bridge?.send(kind, payload);
  }

  /** The permission lasts only as long as the lock, so that the page cannot keep the screen on by itself. */
  keepAwake(on: boolean): void {
    const setting = on ? 'granted' : 'denied';
    const permission = { origin: this.#origin, permission: { name: 'screen-wake-lock' }, setting };
    this.target?.browser.tell('Browser.setPermission', permission);
    this.#bridge?.keepAwake(on);
  }

  #identity(address: string): PageIdentity {
    return { window: this, topFrame: true, address };
  }

  #loadInTurn(source: PageSource, path: string): Promise<void> {
    this.address = `${this.#origin}/${path}`;
    return this.#loads.run(() => this.#load(source));
  }

  async #load(source: PageSource): Promise<void> {
    if ('file' in source) await access(source.file);
    if (this.destroyed) return;
    const loading = (this.#loading = Promise.withResolvers());
    this.target?.page.tell('Page.navigate', { url: this.address });
    const prepared = (this.#prepared ??= this.#open());
    prepared.catch(loading.reject);
    this.#dependencies.profile.sites.set(this.#origin, {
      source,
      scripts: this.options.scripts ?? true,
      prepared,
      longMessageAt: (pathname) => this.#bridge?.downloads.get(pathname),
    });
    return loading.promise;
  }

  async #open(): Promise<void> {
    const { profile, router, nativeWindow } = this.#dependencies;
    const target = await (await profile.browser).openWindow(this.address);
    this.target = target;
    if (this.destroyed) return this.#closeTarget();
    this.#follow(target);
    this.#bridge = new PageBridge(target, {
      answer: (kind, values) => router.answer(this.#identity(this.#frameAddress), kind, values),
      drag: (place) => this.setBounds({ ...this.bounds(), ...place }),
    });
    await Promise.all([
      target.page.call('Page.enable'),
      this.#bridge.install(this.options.bridge),
      this.#grantPermissions(target),
      lockPage(target, {
        allowedAddress: () => this.address,
        mayClose: () => !heldBack((keep) => this.#events.emit('closing', keep)),
      }),
      nativeWindow(target).then((native) => this.#presence.attach(native)),
      target.page.call('Runtime.runIfWaitingForDebugger'),
    ]);
  }

  #follow(target: PageTarget): void {
    const { id, page } = target;
    watchPageHealth(target, this.#events);
    this.on('pageGone', ({ reason }) => this.#loading?.reject(new Error(`The page is gone: ${reason}`)));
    page.on('detached', () => this.destroy());
    let touched = Promise.resolve();
    page.on('Page.frameNavigated', ({ frame }) => {
      if (frame.id !== id) return;
      this.#frameAddress = frame.url;
      touched = touchPage(target);
    });
    page.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === id) this.#frameAddress = url;
    });
    // Whoever hears of the load shows the window, and the user may close it at once.
    page.on('Page.loadEventFired', () => void touched.then(() => this.#announceLoad()));
  }

  #announceLoad(): void {
    if (this.destroyed) return;
    this.#events.emit('loaded');
    this.#events.emit('readyToShow');
    this.#loading?.resolve();
  }

  /** The list is all that the page gets: every other permission reads "denied", and no prompt can hang. */
  async #grantPermissions({ browser }: PageTarget): Promise<void> {
    const microphone = this.#dependencies.profile.rules()?.allowMicrophone(this.#identity(this.address));
    // Copying a text on a click is something that any page may do, but it counts as a permission here.
    const permissions = ['clipboardSanitizedWrite', ...(microphone ? ['audioCapture'] : [])];
    await browser.call('Browser.grantPermissions', { origin: this.#origin, permissions });
  }

  #closeTarget(): void {
    this.target?.browser.tell('Target.closeTarget', { targetId: this.target.id });
  }
}
