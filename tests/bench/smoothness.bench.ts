// What could tear the voice in a sale with busy chat. The host's longest stall, the page's
// longest task and the gaps on the cable, from the first sentence on; then the same beside a busy loop for each core.
import assert from 'node:assert/strict';
import { availableParallelism } from 'node:os';
import { startHelper } from '../../desktop/scripts/helper-process.ts';
import { saleScript } from '../../stand-ins/speech/script.ts';
import { heardSentences } from '../audio/voices/pilot-tones.ts';
import { markedSentences } from '../audio/voices/sentences.ts';
import { longestSilenceMs } from '../audio/voices/sound-measures.ts';
import type { Road } from '../harness/ready-seller.ts';
import { report, reportLimited, reportLoad } from './figures.ts';
import { whileSelling } from './live/busy-sale.ts';
import { longestTaskMs } from './live/longest-task.ts';
import { prepareSale } from './live/measured-sale.ts';

const COMMENTS_A_SECOND = 20;
const MARKS = 6;
const DURATION_MS = 20_000;

/**
 * Both measurements share one live sale, so the second differs from the first mainly by the added
 * load. Leaving the function disposes of the stack, also after a failed assertion.
 */
async function measureRoad(road: Road): Promise<void> {
  await using started = new AsyncDisposableStack();
  // The script speaks marked sentences, so that heardSentences can find each of the same MARKS
  // sentences again in the recording of the cable.
  const script = { ...saleScript(), sentences: markedSentences(MARKS) };
  const sale = await prepareSale(started, road, { timeScale: 1, script });
  await sale.goLive();
  await sale.withoutPlaywright();
  const page = await sale.connect('main');

  async function measure(what: string): Promise<void> {
    const cable = await sale.seller.audio.recordCable();
    const { stall, task } = await whileSelling(sale, COMMENTS_A_SECOND, async () => {
      // The host's measurement is started but not yet awaited, so that the page's tasks are
      // watched over the same 20 seconds. Awaiting it here would end the host's span before the
      // page's began.
      const stalling = sale.askHost('longestStallMs', DURATION_MS);
      return { task: await longestTaskMs(page, () => stalling), stall: await stalling };
    });
    const sound = await cable.stop();
    const heard = heardSentences(sound, MARKS);
    // Without any sentence, Math.max below would give -Infinity, which stays under every limit.
    assert.ok(heard.length >= 3, `only ${heard.length} sentences were heard`);
    console.log(`  ${road}, ${what}`);
    reportLimited("  longest stall of the host's event loop", stall.own, 'ms', 30);
    report('    with its waits for a processor', stall.withOthers, 'ms');
    reportLimited('  longest task of the page', task.own, 'ms', 25);
    report('    with its waits for a processor', task.withOthers, 'ms');
    const gapMs = Math.max(...heard.map((span) => longestSilenceMs(sound, span)));
    reportLimited(`  largest gap inside any of ${heard.length} sentences`, gapMs, 'ms', 60);
    reportLoad();
  }

  await measure(`${COMMENTS_A_SECOND} comments a second`);
  const loops = availableParallelism();
  // The stack adopts each loop as it starts, so all of them are killed when this road ends. Left
  // running, they would also load the road after it.
  for (let loop = 0; loop < loops; loop++)
    started.adopt(startHelper('sh', ['-c', 'while :; do :; done']), ({ child }) => void child.kill());
  await measure(`the same beside ${loops} busy loops`);
}

// The roads take turns, because two sales at once would compete for the processors and spoil each
// other's figures.
await measureRoad('qwen');
await measureRoad('volcengine');
