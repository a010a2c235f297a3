// From the command to a home screen whose start button can be pressed, beside a bare window of the same browser; and
// what the host holds when it is idle. Every start ends when its colour is on the screen, and no debugger is attached.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { startHelper, stopHelper } from '../../desktop/scripts/helper-process.ts';
import { buildSingleExecutable } from '../../desktop/scripts/packaging/single-executable.ts';
import { inRepository } from '../../desktop/scripts/repository.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { findBrowser } from '../../desktop/src/platform/chromium/browser/browser-program.ts';
import { sleep } from '../../desktop/src/shared/timers.ts';
import { startMembershipService } from '../../stand-ins/membership/server.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';
import { median, report } from './figures.ts';
import { prepareSeller, START_BUTTON } from './seller-folder.ts';

const ROUNDS = 5;
const SETTLING_MS = 1000;
const START_LIMIT_MS = 60_000;

interface Start {
  readonly command: readonly [string, ...string[]];
  readonly environment?: NodeJS.ProcessEnv;
}

const startService = () => startMembershipService({ print() {} });
const [desktop, ...services] = await Promise.all([startDesktop(), startService(), startService()]);
const { screen } = desktop;
const residentMib = (pid: number) =>
  Number(/VmRSS:\s*(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]) / 1024;

/** A point of the enabled start button, beside its icon, and the colour there. Also proves that the stores are full. */
async function findStartButton(environment: NodeJS.ProcessEnv) {
  const { main, ask, quit } = await launchAccepted(desktop, { environment });
  await main.waitForSelector(START_BUTTON);
  const { memory, productKnowledge } = await ask('getBootstrap');
  assert.ok(memory.entries.length && productKnowledge.entries.length && (await ask('listTranslationHistory')).length);
  await sleep(SETTLING_MS);
  const button = (await main.locator(START_BUTTON).boundingBox())!;
  const { bounds } = (await screen.window('main'))!;
  const point = { x: Math.round(bounds.x + button.x + 20), y: Math.round(bounds.y + button.y + button.height / 2) };
  const colour = await screen.colourAt(point);
  await quit();
  return { point, colour, bounds };
}

type StartButton = Awaited<ReturnType<typeof findStartButton>>;

function bareWindow({ colour, bounds }: StartButton): Start {
  const page = join(desktop.folder, 'bare.html');
  writeFileSync(page, `<!doctype html><body style="background: ${colour}">`);
  const place = [`--window-position=${bounds.x},${bounds.y}`, `--window-size=${bounds.width},${bounds.height}`];
  const profile = [`--user-data-dir=${join(desktop.folder, 'bare')}`, '--no-first-run', '--no-sandbox', '--test-type'];
  return { command: [findBrowser(desktop.environment), `--app=file://${page}`, ...place, ...profile] };
}

const channels = (colour: string) => [1, 3, 5].map((at) => Number.parseInt(colour.slice(at, at + 2), 16));

/** The button is a gradient, and a pixel of it differs by a shade or two from one start to the next. */
function looksAlike(one: string, other: string): boolean {
  const others = channels(other);
  return channels(one).every((value, index) => Math.abs(value - others[index]!) <= 8);
}

async function measure({ command: [program, ...args], environment }: Start, { point, colour }: StartButton) {
  const begun = performance.now();
  const started = startHelper(program, args, { ...desktop.environment, ...environment, TINGFAN_DEBUG_BROWSER: '' });
  await until(async () => looksAlike(await screen.colourAt(point), colour), START_LIMIT_MS).catch((cause: unknown) => {
    throw new Error(`${program} never showed ${colour}. ${started.errorOutput()}`, { cause });
  });
  const startMs = performance.now() - begun;
  await sleep(SETTLING_MS);
  const idleMib = residentMib(started.child.pid!);
  // To the whole group, as Ctrl+C would: npm passes no signal on to its script.
  process.kill(-started.child.pid!, 'SIGINT');
  started.child.stdout.resume();
  await stopHelper(started, 'SIGINT');
  await until(async () => (await screen.windows()).length === 0 && started.child.stdout.readableEnded);
  return { startMs, idleMib };
}

try {
  await desktop.startAudio();
  const executable = await buildSingleExecutable(join(desktop.folder, 'packaged'));
  const empty = await prepareSeller(desktop, services[0], 'empty');
  const full = await prepareSeller(desktop, services[1], 'full');
  const button = await findStartButton(full);
  const starts: Record<string, Start> = {
    'bare window': bareWindow(button),
    'packaged, full stores': { command: [executable], environment: full },
    'packaged, empty stores': { command: [executable], environment: empty },
    'npm start, full stores': { command: ['npm', 'start', '--prefix', inRepository()], environment: full },
  };

  // In turns, so that a busy moment of the machine meets all alike. The first round only fills the caches.
  const samples = [];
  for (let round = 0; round <= ROUNDS; round++)
    for (const [name, start] of Object.entries(starts))
      samples.push({ name, round, ...(await measure(start, button)) });
  const counted = samples.filter(({ round }) => round > 0);
  const medianOf = (name: string, figure: 'startMs' | 'idleMib') =>
    median(counted.filter((sample) => sample.name === name).map((sample) => sample[figure]));

  const [bare, ...ours] = Object.keys(starts) as [string, ...string[]];
  report(`${bare}: command to its page on the screen`, medianOf(bare, 'startMs'), 'ms');
  for (const name of ours) {
    report(`${name}: command to a usable home screen`, medianOf(name, 'startMs'), 'ms');
    report(
      '  more than the bare window (aim: at most 800)',
      medianOf(name, 'startMs') - medianOf(bare, 'startMs'),
      'ms',
    );
    if (name.startsWith('packaged'))
      report('  idle host, resident, without the browser', medianOf(name, 'idleMib'), 'MiB');
  }
} finally {
  await desktop.close();
  for (const service of services) await service.close();
}
