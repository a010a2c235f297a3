// `npm run long -- session-hours [HOURS]`: a session of each voice at high speed, with rollovers and lost connections.
import assert from 'node:assert/strict';
import { memoryInUse } from '../../desktop/src/base/testing/memory-in-use.ts';
import { sourceOf, translationOf } from '../../desktop/ui/session/testing/numbered-sentences.ts';
import { QWEN, SessionRig, VOLCENGINE } from '../../desktop/ui/session/testing/session-rig.ts';

/**
 * For each voice one rig speaks sentence after sentence until its own clock passes the hour, and
 * each sentence is checked before the next begins. The events are then counted and forgotten, and
 * the memory is weighed once an hour. The last weight is compared with the first.
 */
const [hours = 10] = process.argv.slice(2).map(Number);
const MAX_GROWTH_BYTES = 1e6;

async function sayAndCheck(rig: SessionRig): Promise<void> {
  const sentence = await rig.speak(2000);
  // Only Qwen's audio can be replayed, so only its connection is lost in the middle of a sentence.
  if (rig.plan.settings.provider !== 'qwen') await rig.wait(1000);
  // Every 150th sentence loses its connection: Qwen's straight after the speech, the other's one
  // second later.
  if (sentence % 150 === 0) rig.provider.socket.hangUp();
  await rig.wait(4000);
  const texts = [sourceOf(sentence), translationOf(sentence)];
  // The rows may hold this sentence alone, which relies on the loop calling forget after each one.
  assert.deepEqual([...rig.rows.values()], [texts]);
  assert.deepEqual([...rig.transcript.values()].map(({ text }) => text).sort(), texts.toSorted());
  assert.equal(rig.spoken.length, 1, `sentence ${sentence} was not spoken once`);
}

for (const road of [QWEN, VOLCENGINE]) {
  const rig = await new SessionRig(road).start();
  const counts = { rollovers: 0, reconnects: 0 };
  const weights: number[] = [];
  for (let hour = 1; hour <= hours; hour++) {
    // This is the rig's clock and not real time: hour 3 ends at 10,800,000 ms.
    while (rig.clock.now() < hour * 3_600_000) {
      await sayAndCheck(rig);
      counts.rollovers += rig.recorded('provider.translation_rollover_completed').length;
      counts.reconnects += rig.recorded('provider.translation_recovered').length;
      rig.forget();
    }
    weights.push(memoryInUse());
    console.log(`${road.provider}, hour ${hour}: ${(weights.at(-1)! / 1e6).toFixed(2)} MB`);
  }
  await rig.stop();
  const said = rig.provider.latestSentence;
  console.log(
    `${said} sentences, each once, through ${counts.rollovers} rollovers and ${counts.reconnects} reconnects.`,
  );
  // The first weight is taken after a full hour, so what is loaded at the start does not count as
  // growth.
  assert.ok(weights.at(-1)! - weights[0]! < MAX_GROWTH_BYTES, 'the memory grew');
}
