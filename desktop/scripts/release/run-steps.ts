// Runs the steps of the release check against one program, and says what they showed and what they did not.
import { open, readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { digestFile } from '../../src/base/digest.ts';
import { securityArtifactSnapshotsEqual } from '../../src/qa/security/candidate-process.ts';
import { errorMessage } from '../../src/shared/errors.ts';
import { createStepContext, type Candidate, type StepContext } from './step-context.ts';

export interface RunnableStep {
  readonly name: string;
  /** The peers that are not the real ones. */
  readonly standIns?: readonly string[];
  /** Throws when the program fails the step. */
  readonly run: (context: StepContext) => Promise<unknown>;
}

/** Something that a release needs and this check cannot show. */
interface OmittedStep {
  readonly name: string;
  readonly notRun: string;
}

export type Step = RunnableStep | OmittedStep;

export interface StepVerdict {
  readonly name: string;
  readonly result: 'passed' | 'FAILED' | 'not run';
  readonly remarks: readonly string[];
}

export const isWindowsProgram = (executable: string) => /\.exe$/i.test(executable);

export const runtimeOf = (executable: string) =>
  isWindowsProgram(executable) ? 'Electron' : 'Node single executable with Chromium';

export async function runStep(step: Step, candidate: Candidate): Promise<StepVerdict> {
  const { name } = step;
  if ('notRun' in step) return { name, result: 'not run', remarks: [step.notRun] };
  const context = createStepContext(candidate);
  const errors = await step.run(context).then(
    () => [],
    (error: unknown) => [errorMessage(error)],
  );
  const failed = errors.length > 0;
  const kept = await context.close({ keepFolders: failed });
  const standIns = (step.standIns ?? []).map((peer) => `stand-in: ${peer}`);
  const remarks = [...standIns, ...context.remarks, ...errors, ...kept.map((folder) => `kept: ${folder}`)];
  return { name, result: failed ? 'FAILED' : 'passed', remarks };
}

/** Every file of the program: its pages and libraries lie beside the executable. */
async function artifactSnapshot(executable: string) {
  const snapshot: Record<string, { path: string; sha256: string }> = {};
  const entries = await readdir(dirname(executable), { recursive: true, withFileTypes: true });
  for (const path of entries.filter((entry) => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name))) {
    await using file = await open(path);
    snapshot[path] = { path, sha256: (await digestFile(file)).sha256 };
  }
  return snapshot;
}

/** Gives each verdict as soon as it is known. A failed step does not stop the later ones. */
export async function* runSteps(steps: readonly Step[], candidate: Candidate): AsyncGenerator<StepVerdict> {
  const before = await artifactSnapshot(candidate.executable);
  for (const step of steps) yield await runStep(step, candidate);
  const unchanged = securityArtifactSnapshotsEqual(before, await artifactSnapshot(candidate.executable));
  yield {
    name: 'the program is the same after the check as before',
    result: unchanged ? 'passed' : 'FAILED',
    remarks: [
      `SHA-256 before: ${before[candidate.executable]?.sha256}`,
      `${Object.keys(before).length} files were compared`,
    ],
  };
}

const RESULT_WIDTH = 9;

export function verdictText({ name, result, remarks }: StepVerdict): string {
  const lines = [name, ...remarks.flatMap((remark) => remark.split('\n')).map((line) => `  ${line}`)];
  return `${result.padEnd(RESULT_WIDTH)}${lines.join(`\n${' '.repeat(RESULT_WIDTH)}`)}`;
}
