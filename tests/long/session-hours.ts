// `npm run long -- session-hours [HOURS]`: one Qwen session at high speed, with rollovers and lost connections.
import assert from 'node:assert/strict';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';
import { ROADS, SessionRig } from '../../desktop/ui/session/testing/session-rig.ts';

const [hours = 10] = process.argv.slice(2).map(Number);
setFlagsFromString('--expose-gc');
const collectGarbage: () => void = runInNewContext('gc');

const rig = await new SessionRig(ROADS['Qwen with its own voice']).start();
const counts = { rollovers: 0, reconnects: 0, spoken: 0 };

/** The rig's own notes must not count as the session's memory. */
function takeNotes(): void {
  counts.rollovers += rig.recorded('provider.translation_rollover_completed').length;
  counts.reconnects += rig.recorded('provider.translation_recovered').length;
  counts.spoken += rig.spoken.length;
  rig.events.length = rig.overlays.length = rig.messages.length = rig.graphs[0]!.sources.length = 0;
}

for (let hour = 1; hour <= hours; hour++) {
  while (rig.clock.now() < hour * 3_600_000) {
    const sentence = await rig.speak(2000);
    if (sentence % 150 === 0) rig.provider.socket.hangUp();
    await rig.wait(4000);
  }
  takeNotes();
  collectGarbage();
  console.log(`hour ${hour}: ${rig.rows.size} sentences, heap ${(process.memoryUsage().heapUsed / 1e6).toFixed(1)} MB`);
}
await rig.stop();
const said = rig.provider.latestSentence;
assert.deepEqual(
  { rows: rig.rows.size, saved: rig.transcript.size / 2, spoken: counts.spoken },
  { rows: said, saved: said, spoken: said },
);
console.log(`${said} sentences, each once, through ${counts.rollovers} rollovers and ${counts.reconnects} reconnects.`);
