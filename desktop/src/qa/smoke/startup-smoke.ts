// The start-up smoke: both pages load with their controls, and the local stores and the log work. It calls nobody.
import { copyFileSync, existsSync, mkdirSync, readFileSync, statSync } from 'node:fs';
import { dirname } from 'node:path';
import { errorMessage } from '../../shared/errors.ts';
import { sleep } from '../../shared/timers.ts';
import type { PlainRecord } from '../../shared/values.ts';
import type { FailureRecording, RunResult, TestRun } from '../modes/test-run.ts';
import { examinePages } from './page-checks.ts';
import { unmetProductConditions } from './product-conditions.ts';
import { evaluateSmokeChecks } from './smoke-checks.ts';
import * as exercises from './smoke-exercises.ts';
import type { StartupSmokePorts } from './smoke-ports.ts';
import type { StartupSmoke } from './smoke-switches.ts';

/**
 * Shared by a run's evidence and by the record of a run that failed outside it, so both carry the
 * same class and claims.
 */
const EVIDENCE_HEAD = {
  evidenceClass: 'desktop-packaged-startup-smoke-test',
  actualExecutableLaunch: true,
  actualProviderCall: false,
};

/** Copies the log, and reads it only after the hold, during which the caller may launch a second instance. */
async function exerciseLog(exportedLogPath: string, holdMs: number, ports: StartupSmokePorts) {
  const { logger, timers } = ports;
  // The copy lies beside the evidence file, so this also creates the evidence's own folder.
  mkdirSync(dirname(exportedLogPath), { recursive: true });
  // Copied before the hold: the copy has no lines from the hold, while `logText` below does.
  copyFileSync(logger.file, exportedLogPath);
  // The pages are watched during the wait, so a page that dies then fails the run. A hold of 0
  // skips the wait.
  if (holdMs > 0) await exercises.watchingPages(ports, () => sleep(holdMs, timers));
  // A blocked second launch is logged during the hold. Without the flush its line could be missing
  // from the text read next.
  await logger.flush();
  return {
    logText: existsSync(logger.file) ? readFileSync(logger.file, 'utf8') : null,
    exportedLogBytes: statSync(exportedLogPath, { throwIfNoEntry: false })?.size ?? 0,
  };
}

/** Adds what it finds to `evidence` before the settings are restored, which may fail too. Returns whether all passed. */
async function examine({ evidencePath, holdMs }: StartupSmoke, ports: StartupSmokePorts, evidence: PlainRecord) {
  const { settings } = ports;
  const exportedLogPath = `${evidencePath}.exported-log.jsonl`;
  // Both page examinations come before the settings are touched, so a failure in them leaves
  // nothing to restore.
  const overlay = await exercises.readOverlay(ports);
  const pageProblems = await exercises.watchingPages(ports, () => examinePages(ports));
  // The settings to put back. They must be taken before the save on the next line.
  const kept = settings.current();
  const saved = settings.saveSettings(exercises.testSettingsFrom(kept));
  // The order inside matters. The comment count follows the assistant's reset, `memoryAfter`
  // follows the term's removal, and the session flushes the log before exerciseLog copies it.
  try {
    const readBack = settings.readBack();
    const productUi = await exercises.readProductUi(ports);
    const unmet = unmetProductConditions(productUi, ports.application.appName);
    // An unmet condition does not stop the run. Its field names go to the log, and the list goes
    // on to the checks.
    if (unmet.length > 0) ports.log('smoke.product_ui_unmet', { fields: unmet });
    // These members are evaluated in this order.
    const checks = evaluateSmokeChecks({
      acceptance: ports.acceptanceSummary(),
      assistant: exercises.exerciseAssistant(ports),
      commentsLeft: ports.assistant.snapshot().windowMessageCount,
      term: exercises.exerciseTermMemory(ports),
      memoryAfter: ports.termMemory.getSnapshot(),
      profile: exercises.exerciseProfiles(ports, saved),
      session: await exercises.exerciseSession(ports),
      ...(await exerciseLog(exportedLogPath, holdMs, ports)),
      mainWindowExists: ports.mainWindow() !== null,
      overlayWindowExists: ports.overlayWindow() !== null,
      settings: { current: settings.current(), saved, readBack },
      unmetProductConditions: unmet,
      overlay,
      holdMs,
    });
    // Reached only when each exercise has returned. If one throws, `checks` stays empty and the
    // error explains why.
    Object.assign(evidence, { checks, exportedLogPath, overlayCssBackground: overlay.background, productUi });
    // Thrown this late so that the evidence holds the checks as well as the page problems.
    if (pageProblems.length > 0) throw new Error(pageProblems.join('\n'));
    return Object.values(checks).every(Boolean);
  } finally {
    // Runs for passes, failed checks and errors alike. A throw here still reaches runSmokeTest,
    // which then records a failure beside the checks already added.
    settings.saveSettings(kept);
  }
}

async function runSmokeTest(request: StartupSmoke, ports: StartupSmokePorts): Promise<RunResult> {
  const { lifecycle, application } = ports;
  const evidence: PlainRecord = {
    ...EVIDENCE_HEAD,
    productMode: application.productMode,
    appName: application.appName,
    userDataPath: lifecycle.userData(),
    startedAt: new Date().toISOString(),
    executable: lifecycle.executable,
    packaged: lifecycle.packaged,
    version: lifecycle.version,
    platform: `${process.platform}-${process.arch}`,
    checks: {},
  };
  try {
    // Checks that do not pass give "failed" without an `error` field, while an exception gives
    // "failed" with one.
    evidence.outcome = (await examine(request, ports, evidence)) ? 'passed' : 'failed';
  } catch (error) {
    evidence.outcome = 'failed';
    evidence.error = errorMessage(error);
  }
  evidence.endedAt = new Date().toISOString();
  // The same object is the evidence and the payload of the log line, so `endedAt` has to be set
  // before this.
  return { evidence, completed: ['smoke.completed', evidence], exitCode: evidence.outcome === 'passed' ? 0 : 1 };
}

/**
 * Binds the request, so the caller has only the ports to supply. `failureRecord` serves failures
 * for which no evidence was gathered and holds just the head, the outcome and the error.
 */
export function startupSmokeRun(request: StartupSmoke): TestRun<StartupSmokePorts> & FailureRecording {
  return {
    evidencePath: request.evidencePath,
    run: (ports) => runSmokeTest(request, ports),
    failureRecord: (error) => ({ ...EVIDENCE_HEAD, outcome: 'failed', error: errorMessage(error) }),
  };
}
