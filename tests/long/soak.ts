// `npm run long -- soak [MINUTES]`: the packaged build's soak, 10 minutes by default and at most 120, with its figures.
import { join } from 'node:path';
import { buildSingleExecutable } from '../../desktop/scripts/packaging/single-executable.ts';
import { runSoak } from '../../desktop/scripts/release/mode-steps.ts';
import { runtimeOf } from '../../desktop/scripts/release/run-steps.ts';
import { createStepContext } from '../../desktop/scripts/release/step-context.ts';
import { asRecord } from '../../desktop/src/shared/values.ts';
import { startDesktop } from '../harness/desktop.ts';

/**
 * The minutes become milliseconds, so 0.5 gives 30,000. A started desktop lends its folder and
 * environment: the executable is built in that folder, and the soak runs it there. The stack
 * releases in reverse order, so the step context closes before the desktop whose folder it works
 * in, also when the build or the soak throws.
 */
const durationMs = Math.round(Number(process.argv[2] ?? 10) * 60_000);
await using started = new AsyncDisposableStack();
const { folder, environment } = started.adopt(await startDesktop(), ({ close }) => close());
const executable = await buildSingleExecutable(join(folder, 'build'));
const context = started.adopt(createStepContext({ executable, workFolder: folder, environment }), async ({ close }) => {
  await close({ keepFolders: false });
});

const { outcome, actualElapsedMs, metrics } = await runSoak(context, durationMs);
const { renderer, mainProcessMemory } = asRecord(metrics);
/**
 * The terminal states are taken out so that the printed figures stay readable; all the other page
 * figures remain.
 */
const { terminalStates: _everyId, ...page } = asRecord(renderer);
console.dir(
  { runtime: runtimeOf(executable), outcome, actualElapsedMs, page, host: mainProcessMemory },
  { depth: null },
);
