// `npm run long -- drops [COUNT] [FIRST_SEED]`: seeded evenings with lost connections, after which no sentence may be missing.
import { runDropEvening } from '../../desktop/ui/session/testing/drop-evening.ts';

/**
 * Runs one evening per consecutive seed, sums the results per road and keeps each evening with
 * findings. With 500 and 100 as arguments, the seeds are 100 to 599. A single kept evening makes
 * the exit code 1.
 */
const [count = 2000, firstSeed = 1] = process.argv.slice(2).map(Number);
const byRoad = new Map<string, { evenings: number; sentences: number; broken: number }>();
const worst: { seed: number; road: string; findings: readonly string[] }[] = [];
for (let seed = firstSeed; seed < firstSeed + count; seed++) {
  const { road, sentences, findings } = await runDropEvening(seed);
  const sums = byRoad.get(road) ?? { evenings: 0, sentences: 0, broken: 0 };
  // The map holds this same object, so the additions below need no second `set`.
  byRoad.set(road, sums);
  sums.evenings++;
  sums.sentences += sentences;
  if (findings.length === 0) continue;
  sums.broken++;
  worst.push({ seed, road, findings });
}
console.table(Object.fromEntries(byRoad));
for (const { seed, road, findings } of worst.toSorted((a, b) => b.findings.length - a.findings.length).slice(0, 10))
  console.log(`seed ${seed}, ${road}: ${findings.join('; ')}`);
process.exitCode = worst.length > 0 ? 1 : 0;
