// The steps of the release check that run the smoke modes and the soak.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import manifest from '../../../package.json' with { type: 'json' };
import { startProxy } from '../../../stand-ins/proxy/server.ts';
import { pcmBytes } from '../../../stand-ins/wav.ts';
import { mandarinSpeech } from '../../../tests/fixtures/speech/mandarin.ts';
import {
  CONTROLLED_CUE_PLANNER_SMOKE_FLAG,
  PACKAGED_CUE_PLANNER_EVIDENCE_FILE,
} from '../../src/qa/cue-planner/packaged-cue-planner-smoke.ts';
import { prepareSoak, soakEvidenceIn } from '../../src/qa/testing/soak-fixture.ts';
import { asRecord, type PlainRecord } from '../../src/shared/values.ts';
import { CUE_PLANNER_FACTS, demandTrue, SOAK_CHECKS, STARTUP_CHECKS } from './demanded-evidence.ts';
import type { RunnableStep } from './run-steps.ts';
import type { StepContext } from './step-context.ts';

export const startupSmoke: RunnableStep = {
  name: 'start-up smoke, with a second launch that is turned away',
  async run({ profile, launch, remarks }) {
    const { path, args } = profile('packaged-ui-matrix');
    const [evidence, probe] = [join(path, 'smoke.json'), join(path, 'second-launch.json')];
    // Not awaited to its end: `launch` returns once the process is spawned, so the second launch
    // can meet the first one still running on the same profile.
    const first = launch({ args: [...args, `--smoke-test=${evidence}`, '--smoke-hold-ms=4000'] });
    // By the time of this marker the first launch holds the lock and has its log.
    await first.written(join(path, 'run-state.json'));
    // `passed` waits for the second process to exit with code 0, so it is gone before the first
    // one's verdict is read.
    await launch({ args: [...args, `--second-instance-probe=${probe}`] }).passed(probe);
    const { version, checks } = await first.passed(evidence);
    // Noted before anything is demanded, because `runStep` prints the remarks of a failed step
    // too.
    remarks.push(`version: ${String(version)}`);
    demandTrue(checks, STARTUP_CHECKS);
    // Catches a program that was built from another version than the checked-out source.
    if (version !== manifest.version) throw new Error(`package.json has version ${manifest.version}.`);
  },
};

/** The term pair, if any, must be heard and followed. */
export function realApiSmoke(pair?: readonly [source: string, target: string]): RunnableStep {
  async function run({ profile, launch }: StepContext): Promise<void> {
    const { path, args } = profile('packaged-ui-matrix');
    const [evidence, recording] = [join(path, 'real-api.json'), join(path, 'mandarin.pcm')];
    // Written before the launch, which gets only the path.
    writeFileSync(recording, pcmBytes(mandarinSpeech().samples));
    const proxy = await startProxy();
    // Put together after the proxy has started, since its address is one of the values.
    const switches = [
      `--real-api-smoke=${evidence}`,
      `--real-api-source=${recording}`,
      `--proxy-base-url=${proxy.url}`,
      '--real-api-duration-ms=5000',
      ...(pair ? [`--real-api-memory-source=${pair[0]}`, `--real-api-memory-target=${pair[1]}`] : []),
    ];
    // The proxy is closed whether the launch passed or threw, and before the term is judged. A
    // failure of `passed` still reaches the caller through `finally`.
    const { memory } = await launch({ args: [...args, ...switches] })
      .passed(evidence)
      .finally(proxy.close);
    // `passed` looks only at the outcome of the whole run, so the term pair's own outcome is
    // demanded here. Without a pair, `memory` is ignored.
    if (pair && asRecord(memory).integrationOutcome !== 'passed')
      throw new Error(`The term was not heard: ${JSON.stringify(memory)}`);
  }
  // The name tells the two variants apart in the report.
  return {
    name: `real-API smoke, ${pair ? 'with' : 'without'} a term pair`,
    standIns: ['the enterprise proxy', 'Qwen'],
    run,
  };
}

export const cuePlannerSmoke: RunnableStep = {
  name: 'cue-planner smoke',
  async run({ profile, launch }) {
    const { path, args } = profile('packaged-ui-matrix');
    // The program runs on after this smoke, passed or not, so its exit code says nothing.
    const running = launch({ args: [...args, CONTROLLED_CUE_PLANNER_SMOKE_FLAG] });
    // `written` returns as soon as the file can be read and does not wait for an exit. `passed`
    // would wait first and fail at its deadline.
    const evidence = await running.written(join(path, PACKAGED_CUE_PLANNER_EVIDENCE_FILE));
    // Repeats the test of the outcome that `passed` would have made.
    if (evidence.outcome !== 'passed')
      throw new Error(`The evidence does not say "passed": ${JSON.stringify(evidence)}`);
    // The facts are looked up in the evidence itself, not under `checks` as in the other smokes.
    demandTrue(evidence, CUE_PLANNER_FACTS);
  },
};

/** Returns the evidence. */
export async function runSoak({ profile, launch }: StepContext, durationMs: number): Promise<PlainRecord> {
  const { path, args } = profile('candidate-soak');
  // Longer than the program's own limit, so that its verdict comes first.
  const timeoutMs = durationMs + 180_000;
  // For 3000 ms of soak each wait may take 183000 ms. The limit holds for each wait by itself, so
  // the exit and the evidence do not share it.
  const soak = launch({ args: [...args, ...prepareSoak(path, durationMs)], timeoutMs });
  // The soak's evidence says `PASS`, where the default that `passed` expects is `passed`.
  const evidence = await soak.passed(soakEvidenceIn(path), 'PASS');
  demandTrue(evidence.checks, SOAK_CHECKS);
  return evidence;
}

/**
 * Drops nothing but length: it calls the same `runSoak`, with the same demands, as any caller with
 * a longer duration.
 */
export const shortSoak: RunnableStep = {
  name: 'soak of 3 seconds (`npm run long -- soak MINUTES` runs a long one)',
  run: (context) => runSoak(context, 3000),
};
