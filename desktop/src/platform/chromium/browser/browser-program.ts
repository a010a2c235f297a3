// Which browser shows the windows, and the switches that it is started with.
import { existsSync } from 'node:fs';
import { delimiter, join } from 'node:path';

const PROGRAM_NAMES = ['chromium', 'chromium-browser', 'google-chrome', 'microsoft-edge'];
const WINDOWS_PROGRAMS = ['Google/Chrome/Application/chrome.exe', 'Microsoft/Edge/Application/msedge.exe'];

function placesOf(programs: readonly string[], folders: readonly (string | undefined)[]): string[] {
  return programs.flatMap((program) => folders.flatMap((folder) => (folder ? [join(folder, program)] : [])));
}

/** Fails with a sentence for whoever started the application. */
export function findBrowser(environment: NodeJS.ProcessEnv): string {
  const { TINGFAN_BROWSER: chosen, PATH = '', ProgramFiles, LOCALAPPDATA } = environment;
  const searchPath = PATH.split(delimiter);
  const windowsFolders = [ProgramFiles, environment['ProgramFiles(x86)'], LOCALAPPDATA];
  const candidates = chosen
    ? [chosen, ...placesOf([chosen], searchPath)]
    : [...placesOf(PROGRAM_NAMES, searchPath), ...placesOf(WINDOWS_PROGRAMS, windowsFolders)];
  const found = candidates.find((path) => existsSync(path));
  if (found) return found;
  throw new Error(
    chosen
      ? `TINGFAN_BROWSER names "${chosen}", which does not exist: set it to the path of Chromium, Chrome or Edge.`
      : 'No browser was found: install Chromium, Chrome or Edge, or set TINGFAN_BROWSER to its path.',
  );
}

const NO_PROMPTS = [
  '--no-first-run',
  '--no-default-browser-check',
  '--hide-crash-restore-bubble',
  '--password-store=basic',
  '--use-mock-keychain',
  // Hides the bar in every window that warns of the switches below.
  '--test-type',
];

/** The browser's own calls would go through the network filter too, and fill the log of blocked requests. */
const NO_BACKGROUND_REQUESTS = [
  '--disable-sync',
  '--disable-background-networking',
  '--disable-component-update',
  '--disable-extensions',
  '--disable-features=Translate,MediaRouter,OptimizationHints,NetworkTimeServiceQuerying',
  '--component-updater=url-source=http://127.0.0.1:1/',
  '--gaia-url=http://127.0.0.1:1',
];

/** A live session goes on behind the streaming software, and starts its audio long after the click. */
const NO_BACKGROUND_THROTTLING = [
  '--disable-background-timer-throttling',
  '--disable-backgrounding-occluded-windows',
  '--disable-renderer-backgrounding',
  '--autoplay-policy=no-user-gesture-required',
];

/** The browser shows every window at once; until it has been hidden, it is at least small and out of the way. */
export const OPENING_SIZE = { width: 200, height: 100 } as const;
const OPEN_OUT_OF_SIGHT = [`--window-size=${OPENING_SIZE.width},${OPENING_SIZE.height}`, '--window-position=9999,9999'];

export function browserSwitches(folder: string, proxyPort: number): string[] {
  return [
    '--remote-debugging-pipe',
    `--user-data-dir=${folder}`,
    `--proxy-server=http://127.0.0.1:${proxyPort}`,
    '--proxy-bypass-list=<-loopback>',
    '--disable-dev-shm-usage',
    ...NO_PROMPTS,
    ...NO_BACKGROUND_REQUESTS,
    ...NO_BACKGROUND_THROTTLING,
    ...OPEN_OUT_OF_SIGHT,
    // The sandbox refuses to run as root.
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
}
