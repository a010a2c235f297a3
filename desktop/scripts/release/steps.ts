// The steps of the release check, in their order. A new mode of the application is one more row.
import { join } from 'node:path';
import { scanDiagnosticArtifact, scanLogs, scanProfile } from '../../src/qa/security/diagnostic-scan.ts';
import {
  CONTROLLED_SECURITY_GATE_FLAG,
  DIAGNOSTIC_EXPORT_NAME,
  GATE_RESULT_NAME,
} from '../../src/qa/security/packaged-security-gate.ts';
import { demandTrue, SECURITY_FACTS } from './demanded-evidence.ts';
import { shippedFiles } from './files-step.ts';
import { migrationAudit } from './migration-step.ts';
import { cuePlannerSmoke, realApiSmoke, shortSoak, startupSmoke } from './mode-steps.ts';
import { isWindowsProgram, type RunnableStep, type Step } from './run-steps.ts';
import { reservedAddresses } from './shipped-content.ts';

/**
 * The program runs on a fresh profile, and its report, its exported file and its logs are then
 * looked up below that same path. The folder belongs to the step context, whose `close` decides
 * whether it is left after a failure.
 */
const securityGate: RunnableStep = {
  name: 'security gate, and the scan of its report, its log and its folder',
  async run({ profile, launch }) {
    const { path, args } = profile('packaged-security-gates');
    const evidence = await launch({ args: [...args, CONTROLLED_SECURITY_GATE_FLAG] }).passed(
      join(path, GATE_RESULT_NAME),
    );
    demandTrue(evidence, SECURITY_FACTS);
    const { errors } = scanDiagnosticArtifact(join(path, DIAGNOSTIC_EXPORT_NAME));
    // Gathers the findings of all three scans before throwing, so that one run shows them
    // together, one below the other.
    const problems = [...errors, ...scanLogs(join(path, 'logs')), ...scanProfile(path)];
    if (problems.length > 0) throw new Error(problems.join('\n'));
  },
};

const ownAddresses: RunnableStep = {
  name: "the maker's own addresses",
  async run() {
    const problems = reservedAddresses();
    if (problems.length > 0) throw new Error(problems.join('\n'));
  },
};

/**
 * Has `notRun` in place of `run`: the row keeps its place in the list and says what the work would
 * need.
 */
const ON_WINDOWS: Step = {
  name: 'all modes on the Windows program',
  notRun: 'needs Windows: `npm run package:windows`, then `npm run release-check -- EXECUTABLE`',
};

/**
 * The executable decides one row: a Windows program gets the check of addresses, any other gets
 * `ON_WINDOWS`, so the list is equally long either way. `realApiSmoke` is called twice because
 * each call makes a step of its own, the second one with two phrases.
 */
export const releaseSteps = (executable: string): Step[] => [
  shippedFiles(executable),
  startupSmoke,
  realApiSmoke(),
  realApiSmoke(['直播间', 'live stream']),
  cuePlannerSmoke,
  securityGate,
  shortSoak,
  migrationAudit(),
  ...(isWindowsProgram(executable) ? [ownAddresses] : [ON_WINDOWS]),
  { name: 'the installer: install, upgrade from 0.8.14, roll back', notRun: 'needs Windows and that older release' },
  { name: 'a call to a real provider', notRun: 'needs an enterprise proxy and its key' },
  { name: 'live acceptance', notRun: 'needs a person, a stream and a phone' },
  { name: 'blind test', notRun: 'runs only from the sources, where `npm test` tries it' },
];
