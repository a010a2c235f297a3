// A seller without any key, in the real application: a platform session, and a broadcast of the original voice only.
import assert from 'node:assert/strict';
import { after, afterEach, test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { mandarinSentences } from '../fixtures/speech/mandarin.ts';
import { startReadySeller, watchTexts } from '../harness/ready-seller.ts';
import { heard, listed, microphoneReleased, SALE, sayAndHear } from './sale.ts';

const seller = await startReadySeller({ after });
const { qwen, membership } = seller.standIns;
afterEach(() => assert.deepEqual(seller.pageErrors, []));

test('a platform session puts the sale on the cable and into the overlay, and is settled after the stop', async () => {
  await seller.prepare('platform');
  await seller.press('show-overlay-button');
  await seller.start();
  await sayAndHear(seller, SALE[0]!);
  await seller.say(1);
  await listed(seller, SALE.slice(0, 2));

  await seller.stop();
  await until(() => qwen.connections[0]!.closed);
  await microphoneReleased(seller);
  // Two sentences went over a single connection, which the count of socket closes below has to
  // match.
  assert.equal(qwen.connections.length, 1);
  const [settled] = membership.state.platformSessions;
  assert.equal(settled!.active, false);
  // Only the last report may settle the session, and its usage must show that something was
  // consumed; the exact amount depends on the speech.
  assert.equal(settled!.reports.at(-1)?.final, true);
  assert.ok(Object.values(settled!.reports.at(-1)!.usage).some((amount) => Number(amount) > 0));
  assert.equal(await seller.ask('getHostedStatus'), null);
  assert.equal((await seller.ask('getSessionMetrics', 'recent'))?.audio.translationSocketCloseEvents, 1);
});

test('with the original voice only, the microphone is heard on the cable and no provider is called', async () => {
  // The first test has left its connection in the list, so the count is compared with this one and
  // not with zero.
  const connections = qwen.connections.length;
  await seller.prepare('platform', { outputMode: 'original', liveMixEnabled: true, sourceVolume: 1 });
  // Watching begins before the start, because the text may have been replaced by the time the
  // start is over.
  const microphoneCard = await watchTexts(seller.main, '#mic-summary');
  await seller.start();
  assert.ok((await microphoneCard()).includes('可以开始讲话'));
  const cable = await seller.audio.recordCable();
  // The original recording is the measure here, not a translated voice. If it has 3000 ms of
  // sound, the cable must carry more than 2100 ms.
  await Promise.all([seller.say(0), heard(cable, mandarinSentences[0]!)]);
  await cable.stop();
  await seller.stop();
  await microphoneReleased(seller);
  assert.equal(qwen.connections.length, connections);
});
