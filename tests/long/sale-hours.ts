// `npm run long -- sale-hours [HOURS]`: a sale at high speed through the real host and the real page with its shell,
// with rollovers, lost connections and chat. Only the page's clock is hurried, and its audio graph is a fake.
// The page keeps every sentence and comment for the session's summary, so its heap grows by those.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { bundle } from '../../desktop/scripts/build.ts';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import type { HostBridge } from '../../desktop/src/shared/bridge/bridge-sides.ts';
import { partOf } from '../../stand-ins/speech/answering/sound.ts';
import { saleScript } from '../../stand-ins/speech/script.ts';
import { median, report, reportLimited, reportLoad } from '../bench/figures.ts';
import type * as FastPage from '../bench/live/fast-page.ts';
import { prepareSale } from '../bench/live/measured-sale.ts';
import { processorTimesMs, totalOf } from '../bench/live/processor-time.ts';

declare const fastPage: typeof FastPage;
declare const morvikHost: HostBridge;

const [hours = 10] = process.argv.slice(2).map(Number);
const SPEECH_MS = 3000;
const PAUSE_MS = 7000;
const SENTENCES_AN_HOUR = 3_600_000 / (SPEECH_MS + PAUSE_MS);
const SENTENCES_PER_LOST_CONNECTION = 90;
const LIMITS = {
  'host heap': 5,
  'page heap': 5,
  elements: 5,
  listeners: 5,
  'time for a sentence': 10,
  'processor time for it': 10,
};

/** No text comes twice, so that whatever is kept by text shows. The voice is short, because each packet takes real time. */
function numberedScript() {
  const script = saleScript();
  const sound = partOf(script.otherText, 0, 0.4);
  // A lost connection uses up one more.
  const sentences = Array.from({ length: 2 * hours * SENTENCES_AN_HOUR }, (_, number) => {
    const { source, translation } = script.sentences[number % script.sentences.length]!;
    return { source: `${number}号，${source}`, translation: `Number ${number}. ${translation}`, sound };
  });
  return { ...script, sentences };
}

await using started = new AsyncDisposableStack();
const pageScript = join(temporaryFolder({ after: (cleanUp) => started.defer(cleanUp) }), 'fast-page.js');
await bundle({
  entryPoints: [join(import.meta.dirname, '../bench/live/fast-page.ts')],
  outfile: pageScript,
  globalName: 'fastPage',
  // Playwright wraps the script in a function.
  footer: { js: 'window.fastPage = fastPage;' },
  // The test doubles name two of Node's modules, for parts of them that the page does not use.
  external: ['node:*'],
  banner: { js: 'const require = () => ({ EventEmitter: Object });' },
});
const script = numberedScript();
const sale = await prepareSale(started, 'qwen', { script }, pageScript);
const { seller } = sale;
const { connections } = seller.standIns.qwen;
await sale.goLive();
await sale.withoutPlaywright();
const page = await sale.connect('main');
const connectionsAtStart = connections.length;
let said = 0;

async function saySentence(): Promise<void> {
  sale.comment();
  await page.evaluate((speechMs) => fastPage.speak(speechMs), SPEECH_MS);
  const losesConnection = ++said % SENTENCES_PER_LOST_CONNECTION === 0;
  if (losesConnection) connections.at(-1)!.strike({ kind: 'drop' });
  const spoken = await page.evaluate((pauseMs) => fastPage.pause(pauseMs), PAUSE_MS);
  assert.ok(spoken, `sentence ${said} had no voice`);
}

async function runHour(): Promise<Record<keyof typeof LIMITS, number>> {
  const usedBeforeMs = totalOf(processorTimesMs(seller.pid));
  const timesMs: number[] = [];
  while (timesMs.length < SENTENCES_AN_HOUR) {
    const begunAt = performance.now();
    await saySentence();
    timesMs.push(performance.now() - begunAt);
  }
  const usedMs = totalOf(processorTimesMs(seller.pid)) - usedBeforeMs;
  await page.call('HeapProfiler.collectGarbage');
  const heap = await page.call<{ usedSize: number; backingStorageSize: number }>('Runtime.getHeapUsage');
  const counters = await page.call<{ nodes: number; jsEventListeners: number }>('Memory.getDOMCounters');
  return {
    'host heap': (await sale.askHost('memoryInUse')) / 1e6,
    'page heap': (heap.usedSize + heap.backingStorageSize) / 1e6,
    elements: counters.nodes,
    listeners: counters.jsEventListeners,
    'time for a sentence': median(timesMs),
    'processor time for it': usedMs / SENTENCES_AN_HOUR,
  };
}

/** Runs in the page. */
async function savedTranslations(): Promise<string[]> {
  const [{ id } = { id: '' }] = await morvikHost.listTranslationHistory();
  const texts: string[] = [];
  for (let pageIndex = 0; ; pageIndex++) {
    const { entries, pageCount } = await morvikHost.getTranslationHistory(id, pageIndex);
    texts.push(...entries.filter(({ kind, final }) => kind === 'translation' && final).map(({ text }) => text));
    if (pageIndex + 1 >= pageCount) return texts;
  }
}

console.log('Heaps in MB, times in ms. The elements include the text nodes.');
const figures = [];
for (let hour = 1; hour <= hours; hour++) {
  figures.push(await runHour());
  const line = Object.entries(figures.at(-1)!).map(([what, figure]) => `${what} ${Number(figure.toFixed(2))}`);
  console.log(`hour ${hour}: ${line.join(', ')}`);
}

const { receivedCount } = await page.evaluate(() => morvikHost.getPublicChatStatus());
await page.evaluate(() => morvikHost.stopRuntime('user'));
const saved = await page.evaluate(savedTranslations);
assert.equal(saved.length, said, 'a sentence is missing from the history, or was saved twice');
const lost = Math.floor(said / SENTENCES_PER_LOST_CONNECTION);
report('sentences, each spoken and saved once', said, '');
report('lost connections', lost, '');
report('rollovers', connections.length - connectionsAtStart - lost, '');
report('comments', receivedCount, '');
for (const what of Object.keys(LIMITS) as (keyof typeof LIMITS)[])
  reportLimited(`${what}, above hour 1`, 100 * (figures.at(-1)![what] / figures[0]![what] - 1), '%', LIMITS[what]);
reportLoad();
