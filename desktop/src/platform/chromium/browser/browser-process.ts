// Starting the browser's program. The process never outlives its pipe, and so never the host.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';
import { sleep } from '../../../shared/timers.ts';
import { socketFolder } from '../socket-folder.ts';
import { DevToolsPipe } from './devtools-pipe.ts';

const START_RETRY_DELAYS_MS = [200, 500, 1000, 3000];
/** Exit codes when another browser uses the folder: the process handed over to it (0) or gave up (21). */
const FOLDER_TAKEN_CODES: readonly unknown[] = [0, 21];

const PREFERENCES = {
  // WebRTC's packets would pass by the proxy, and so by the network filter.
  webrtc: { ip_handling_policy: 'disable_non_proxied_udp' },
  // Only a frame that the window manager draws can be taken off.
  browser: { custom_chrome_frame: false, enable_spellchecking: false },
  credentials_enable_service: false,
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
};

export interface BrowserSettings {
  readonly program: string;
  readonly environment: NodeJS.ProcessEnv;
  readonly switches: readonly string[];
  /** Called with the address of the debugging port, when the switches open one. */
  onDebugger(endpoint: string): void;
  onSpawned(): void;
}

export function writeFirstPreferences(folder: string): void {
  const file = join(folder, 'Default', 'Preferences');
  if (existsSync(file)) return;
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, JSON.stringify(PREFERENCES));
}

export function spawnBrowser({ program, environment, onDebugger }: BrowserSettings, switches: readonly string[]) {
  const child = spawn(program, switches, {
    // The browser creates a socket in its temporary folder.
    env: { ...environment, TMPDIR: environment.TMPDIR && socketFolder(environment.TMPDIR) },
    stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'],
    // In a process group of its own, so that Ctrl+C reaches only the host, which then shuts down in order.
    detached: process.platform !== 'win32',
  });
  let lastLine = '';
  let fatalLine = '';
  createInterface(child.stderr!).on('line', (line) => {
    const endpoint = /^DevTools listening on (\S+)/.exec(line)?.[1];
    if (endpoint) onDebugger(endpoint);
    lastLine = line.replace(/^\[.*?\] */, '') || lastLine;
    // The reason of a crash comes first; a stack trace and the complaints of helper processes follow it.
    if (/^\[[^\]]*\bFATAL:/.test(line)) fatalLine ||= lastLine;
  });
  const exited = once(child, 'exit').then(
    ([code]) => code as number | null,
    (error: Error) => {
      fatalLine = error.message;
      return null;
    },
  );
  const pipe = new DevToolsPipe(child.stdio[3] as Writable, child.stdio[4] as Readable);
  return { child, pipe, exited, failureReason: () => fatalLine || lastLine };
}

/** After a host was killed, its browser holds the folder for a moment longer. */
export async function spawnUntilItAnswers(settings: BrowserSettings, switches: readonly string[]) {
  for (let attempt = 0; ; attempt++) {
    const started = spawnBrowser(settings, switches);
    settings.onSpawned();
    try {
      await started.pipe.browser.call('Target.setDiscoverTargets', { discover: true, filter: [{ type: 'page' }] });
      return started;
    } catch (cause) {
      const delayMs = START_RETRY_DELAYS_MS[attempt];
      if (!FOLDER_TAKEN_CODES.includes(await started.exited) || delayMs === undefined)
        throw new Error(`The browser ${settings.program} did not start: ${started.failureReason()}`, { cause });
      await sleep(delayMs);
    }
  }
}
