// `npm run long -- ordinary-evenings [COUNT] [FIRST_SEED]`: seeded sales on which nothing goes wrong. No sentence may be missing
// or doubled, and the seller may read of nothing.
import { runOrdinaryEvening, type OrdinaryEveningResult } from '../../desktop/ui/session/testing/ordinary-evening.ts';

const [count = 200, firstSeed = 1] = process.argv.slice(2).map(Number);
const byRoad = new Map<string, { evenings: number; sentences: number; connections: number; broken: number }>();
const broken: ({ readonly seed: number } & OrdinaryEveningResult)[] = [];
for (let seed = firstSeed; seed < firstSeed + count; seed++) {
  const evening = await runOrdinaryEvening(seed);
  const sums = byRoad.get(evening.road) ?? { evenings: 0, sentences: 0, connections: 0, broken: 0 };
  byRoad.set(evening.road, sums);
  sums.evenings++;
  sums.sentences += evening.sentences;
  sums.connections += evening.connections;
  if (evening.findings.length === 0) continue;
  sums.broken++;
  broken.push({ seed, ...evening });
}
console.table(Object.fromEntries(byRoad));
for (const { seed, road, findings } of broken.slice(0, 20))
  console.log(
    `seed ${seed}, ${road}: ${findings.slice(0, 6).join('; ')}${findings.length > 6 ? ` and ${findings.length - 6} more` : ''}`,
  );
process.exitCode = broken.length > 0 ? 1 : 0;
