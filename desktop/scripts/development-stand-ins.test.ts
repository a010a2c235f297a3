import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { startMembershipService } from '../../stand-ins/membership/server.ts';
import { temporaryFolder } from '../src/base/testing/temporary-folder.ts';
import { startDevelopmentStandIns, type DevelopmentOptions } from './development-stand-ins.ts';

async function run(t: TestContext, options: Partial<DevelopmentOptions>) {
  // A test passes its own file when two runs must share it.
  const stateFile = options.stateFile ?? join(temporaryFolder(t), 'state.json');
  const standIns = await startDevelopmentStandIns({ membershipUrl: '', usualPort: 0, ...options, stateFile });
  t.after(standIns.close);
  return { ...standIns, stateFile };
}

const storedPins = (file: string): unknown => JSON.parse(readFileSync(file, 'utf8')).platform.pins;

test('every start replaces the stored pin by that of its new certificate', async (t) => {
  const { stateFile, close } = await run(t, {});
  const stale = storedPins(stateFile);
  // The first run must end before the second opens the same file.
  await close();
  await run(t, { stateFile });
  assert.notDeepEqual(storedPins(stateFile), stale);
});

test('a run that finds the usual port taken has its own membership stand-in and leaves the state file alone', async (t) => {
  const stateFile = join(temporaryFolder(t), 'state.json');
  const other = await startMembershipService({ file: stateFile });
  t.after(other.close);
  const stored = readFileSync(stateFile, 'utf8');
  const { membershipUrl } = await run(t, { usualPort: Number(new URL(other.url).port), stateFile });
  await other.close();
  assert.equal((await fetch(`${membershipUrl}/ready`)).status, 200);
  assert.equal(readFileSync(stateFile, 'utf8'), stored);
});

test("the developer's own membership service is kept, and no demo account is offered for it", async (t) => {
  const { membershipUrl, label } = await run(t, { membershipUrl: 'https://members.example.test' });
  assert.equal(membershipUrl, 'https://members.example.test');
  assert.doesNotMatch(label, /demo account/);
});
