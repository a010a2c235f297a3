// The audit in a whole host, on a folder that the real stores have written.
import assert from 'node:assert/strict';
import { existsSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { readJson } from '../../base/durable-json.ts';
import { noFileLinks } from '../../base/testing/file-links.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { prepareHost, readLog } from '../../host/testing/started-host.ts';
import { ENABLE_FLAG, PATH_PREFIX } from '../modes/packaged-smoke-user-data.ts';
import { compareMigrationStateSummaries } from './comparison.ts';
import type { MigrationAuditEvidence } from './migration-gate.ts';
import { seedProfile } from './testing/seeded-profile.ts';

type Profile = Awaited<ReturnType<typeof seedProfile>>;

/**
 * Starts a whole host on the seeded profile and returns once it has exited. Each call makes its
 * own ordinary folder, so one profile can be audited twice without leftovers from the first host.
 * The evidence is null when there is no output file to read.
 */
async function audit(t: TestContext, { args, outputPath }: Profile, moreArgs: string[] = [], env = {}) {
  const userData = join(temporaryFolder(t), 'ordinary');
  const { start, platform, process } = prepareHost(t, { userData, argv: [...args, ...moreArgs], env });
  await start();
  await platform.exited;
  const evidence = readJson(outputPath, null) as MigrationAuditEvidence & { error?: string };
  return { evidence, process, ordinaryUserData: userData };
}

// The smoke test is asked for in the same command line, and its file must still be missing
// afterwards: the audit takes the run alone. The log is looked up in both folders, because an
// entry in the ordinary one would mean that the host had opened the wrong folder before it
// switched.
test('a seeded folder passes, twice with the same state, and the ordinary folder is not used', async (t) => {
  const profile = await seedProfile(temporaryFolder(t));
  const smokePath = join(profile.rootPath, 'smoke.json');
  const { evidence, process, ordinaryUserData } = await audit(t, profile, [`--smoke-test=${smokePath}`]);
  assert.equal(evidence.outcome, 'passed', JSON.stringify(evidence));
  assert.equal(process.exitCode, 0);
  assert.equal(evidence.userDataPath, profile.userDataPath);
  assert.equal(existsSync(smokePath), false);
  assert.deepEqual(readLog(ordinaryUserData), []);
  const completed = readLog(profile.userDataPath).find(({ type }) => type === 'migration.audit_completed');
  assert.deepEqual(completed?.detail, { outcome: 'passed', version: evidence.version });

  // The same folder once more. Equal observations show that the first audit left what it read as
  // it was.
  const again = await audit(t, profile);
  assert.deepEqual(again.evidence.observations, evidence.observations);
  assert.ok(Object.values(compareMigrationStateSummaries(evidence, again.evidence)).every(Boolean));
});

/**
 * The link leads to the same bytes under another name, so the refusal can only come from the link
 * itself, not from the content.
 */
function linkToVault({ vaultPath }: Profile): void {
  renameSync(vaultPath, `${vaultPath}.real`);
  symlinkSync(`${vaultPath}.real`, vaultPath);
}

const NO_VAULT = /^迁移审计凭据仓必须是非空普通文件$/;
/**
 * Name, damage done after seeding, expected message and extra environment. The last case damages
 * nothing: its plain http address makes the host fail before the audit can run, which exercises
 * the failure record instead of the run.
 */
const faults: [string, (profile: Profile) => void, RegExp, env?: object][] = [
  ['a missing vault', ({ vaultPath }) => rmSync(vaultPath), NO_VAULT],
  ['a link in place of the vault', linkToVault, NO_VAULT],
  ['an empty vault', ({ vaultPath }) => writeFileSync(vaultPath, ''), NO_VAULT],
  ['a start-up that fails', () => {}, /必须使用 HTTPS/, { MORVIK_MEMBERSHIP_URL: 'http://members.test' }],
];
for (const [name, plant, error, env] of faults)
  test(`${name} gives the failure form`, { skip: plant === linkToVault && noFileLinks }, async (t) => {
    const profile = await seedProfile(temporaryFolder(t));
    plant(profile);
    const { evidence, process } = await audit(t, profile, [], env);
    assert.match(evidence.error!, error);
    assert.equal(evidence.outcome, 'failed');
    // Tells the failure form from a finished audit with a failed check. Both say 'failed', but a
    // finished one has read the state and says true here.
    assert.equal(evidence.evidenceBoundary.provesCandidateReadPersistedState, false);
    assert.equal(process.exitCode, 1);
  });

test('an output file that cannot be written ends with 1', async (t) => {
  const profile = await seedProfile(temporaryFolder(t));
  // A folder at the output path makes writing a file there fail, so the exit code is the one sign
  // that is left.
  mkdirSync(profile.outputPath);
  assert.equal((await audit(t, profile)).process.exitCode, 1);
});

// Both modes want to choose the user data folder. The host prints the conflict and exits with 1,
// and the missing evidence shows that neither mode got as far as a record.
test('together with an isolated folder the host does not start, and writes no evidence', async (t) => {
  const profile = await seedProfile(temporaryFolder(t));
  const isolated = join(profile.rootPath, 'test-results/candidate-soak-1/profile');
  mkdirSync(isolated, { recursive: true });
  const { evidence, process } = await audit(t, profile, [ENABLE_FLAG, `${PATH_PREFIX}${isolated}`]);
  assert.deepEqual(process.printed, ['受控 packaged smoke userData 与迁移审计 userData 不能同时启用\n']);
  assert.equal(process.exitCode, 1);
  assert.equal(evidence, null);
});
