// `npm run long -- session-schedules [COUNT] [FIRST_SEED]`: seeded random evenings of a live session.
import { runRandomSchedule } from '../../desktop/ui/session/testing/random-schedule.ts';

const [count = 100_000, firstSeed = 1] = process.argv.slice(2).map(Number);
let sentences = 0;
for (let seed = firstSeed; seed < firstSeed + count; seed++) sentences += await runRandomSchedule(seed);
console.log(`${count} schedules with ${sentences} sentences: every rule held.`);
