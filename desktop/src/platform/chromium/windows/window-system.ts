// All windows of the application, the profiles whose browsers show them, and the displays that they stand on.
import { join } from 'node:path';
import { centredIn } from '../../display-matching.ts';
import type { Display, PageRules, WindowOptions } from '../../platform.ts';
import type { RequestRouter } from '../../request-router.ts';
import type { BrowserSettings } from '../browser/browser-process.ts';
import type { Browser } from '../browser/browser.ts';
import { startProfile, type Profile } from '../browser/profile.ts';
import { X11Desktop } from '../x11/x11-window-hints.ts';
import { plainWindow } from './native-window.ts';
import { ChromiumWindow } from './page-window.ts';

/**
 * This profile alone keeps a folder on disk, and its browser runs until the whole system closes.
 */
const DEFAULT_PROFILE = '';

export interface WindowSystemOptions {
  readonly browser: BrowserSettings;
  readonly userData: string;
  readonly router: RequestRouter;
  readonly rules: ReadonlyMap<string, PageRules>;
}

export interface WindowSystem {
  /**
   * True only when an X server, a window manager and the shape extension were all found.
   */
  readonly canShape: boolean;
  /** Read once, at the start. */
  readonly displays: readonly Display[];
  readonly primaryDisplay: Display;
  readonly openWindows: ReadonlySet<ChromiumWindow>;
  create(options: WindowOptions): ChromiumWindow;
  close(): Promise<void>;
}

/**
 * The X server's list wins if it has any entry. It comes only from an unscaled desktop, hence the
 * ratio 1. The browser is awaited either way, so a failed start rejects here.
 */
async function readDisplays(starting: Promise<Browser>, x11: X11Desktop | null) {
  const [browser, known] = await Promise.all([starting, x11?.readDisplays()]);
  if (known?.length) return { displays: known, pixelRatio: 1 };
  // The primary screen must come first, as callers take entry 0 for it. For [A, B] with B primary,
  // the comparison gives 1 - 0 = 1, which yields [B, A]; the others keep their order.
  const screens = (await browser.readScreens()).toSorted((a, b) => Number(b.isPrimary) - Number(a.isPrimary));
  const displays = screens.map(({ id, availLeft: x, availTop: y, availWidth: width, availHeight: height }) => ({
    id,
    workArea: { x, y, width, height },
  }));
  return { displays, pixelRatio: screens[0]!.devicePixelRatio };
}

export async function startWindowSystem(options: WindowSystemOptions): Promise<WindowSystem> {
  const { browser, userData, router, rules } = options;
  const x11 = await X11Desktop.open(browser.environment);
  // Every browser needs these switches from its start: they carry the window class by which
  // `adopt` recognises our windows.
  const settings = { ...browser, switches: [...browser.switches, ...(x11?.browserSwitches ?? [])] };
  const profiles = new Map<string, Profile>();
  // Holds closings already under way too, so that `close` also waits for browsers that `forget`
  // has ended.
  const endings: Promise<void>[] = [];
  const openWindows = new Set<ChromiumWindow>();

  function profileNamed(name: string): Profile {
    const folder = name === DEFAULT_PROFILE ? join(userData, 'pages') : null;
    if (!profiles.has(name)) profiles.set(name, startProfile({ settings, folder, rules: () => rules.get(name) }));
    return profiles.get(name)!;
  }

  function endProfile(name: string): void {
    const profile = profiles.get(name);
    // Removed before it closes, so a window created meanwhile starts a fresh browser instead of
    // joining the ending one.
    profiles.delete(name);
    if (profile) endings.push(profile.close());
  }

  /** Also ends the browser of an in-memory profile when its last window has closed, to free the memory. */
  function forget(window: ChromiumWindow): void {
    // Must come first, or the closed window would count as a user of its own profile.
    openWindows.delete(window);
    const { profile } = window.options;
    const inUse = profile === DEFAULT_PROFILE || openWindows.values().some((open) => open.options.profile === profile);
    if (!inUse) endProfile(profile);
  }

  async function close(): Promise<void> {
    // Deleting the current key while iterating a Map skips no other key.
    for (const name of profiles.keys()) endProfile(name);
    await Promise.all(endings);
    x11?.close();
  }

  const { displays, pixelRatio } = await readDisplays(profileNamed(DEFAULT_PROFILE).browser, x11).catch(
    async (error: unknown) => {
      // The default browser and the X connection are already open by now, and the caller gets no
      // object to close them with.
      await close();
      throw error;
    },
  );
  const primaryDisplay = displays[0]!;

  function create(windowOptions: WindowOptions): ChromiumWindow {
    // The role names the window's origin, and the origin holds its permissions.
    if (openWindows.values().some(({ role }) => role === windowOptions.role))
      throw new Error(`A second ${windowOptions.role} window`);
    const window = new ChromiumWindow(windowOptions, {
      profile: profileNamed(windowOptions.profile),
      router,
      bounds: centredIn(primaryDisplay.workArea, windowOptions.bounds),
      async nativeWindow(target) {
        const plain = await plainWindow(target);
        // The plain window stands in only without an X11 desktop; a failed `adopt` rejects
        // instead.
        return x11?.adopt(plain, windowOptions, pixelRatio) ?? plain;
      },
    });
    // Nothing is awaited since the role check, so two calls cannot both claim a role. It is free
    // again after "closed".
    openWindows.add(window);
    window.on('closed', () => forget(window));
    return window;
  }

  return { canShape: x11 !== null, displays, primaryDisplay, openWindows, create, close };
}
