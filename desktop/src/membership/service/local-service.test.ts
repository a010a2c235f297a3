import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test, type TestContext } from 'node:test';
import { startMembershipService } from '../../../../stand-ins/membership/server.ts';
import { repositoryRoot } from '../../../scripts/repository.ts';
import { temporaryFolder } from '../../base/testing/temporary-folder.ts';
import { systemTimers } from '../../shared/timers.ts';
import {
  ensureLocalMembershipService,
  probeLocalService,
  type LocalServiceOptions,
  type Readiness,
} from './local-service.ts';

function onWindows(t: TestContext, probes: Readiness[]): LocalServiceOptions {
  const LOCALAPPDATA = temporaryFolder(t);
  mkdirSync(join(LOCALAPPDATA, 'Tingfan'));
  writeFileSync(join(LOCALAPPDATA, 'Tingfan', 'membership-stand-in.json'), '{}');
  return {
    isPackaged: false,
    appPath: repositoryRoot,
    desktopRoot: join(repositoryRoot, 'desktop'),
    platform: 'win32',
    environment: { LOCALAPPDATA },
    probe: async () => probes.shift() ?? 'not-running',
    launch: () => {},
    timers: { ...systemTimers, setTimer: (run) => setImmediate(run) },
  };
}

const absent = (times: number) => Array<Readiness>(times).fill('not-running');

const cases: [string, Readiness[], Partial<LocalServiceOptions>, outcome: string][] = [
  ['a packaged build', [], { isPackaged: true }, 'skipped'],
  ['another system', [], { platform: 'linux' }, 'skipped'],
  ['a given address', [], { environment: { MORVIK_MEMBERSHIP_URL: 'https://members.test' } }, 'skipped'],
  ['the bundled folder', [], { appPath: 'bundled', desktopRoot: 'bundled/desktop' }, 'skipped'],
  ['a running service', ['ready'], {}, 'reused'],
  ['something else at the port', ['not-ready'], {}, 'LOCAL_SERVICE_NOT_READY'],
  ['ready at the last probe', [...absent(31), 'not-ready', 'ready'], {}, 'started'],
  ['ready too late', [...absent(33), 'ready'], {}, 'LOCAL_START_TIMEOUT'],
  ['a launcher that ends', [], { launch: (_launch, onEnded) => onEnded() }, 'LOCAL_LAUNCH_FAILED'],
  ['no local data folder', [], { environment: {} }, 'LOCAL_DATA_DIRECTORY_MISSING'],
  ['no configuration file', [], { environment: { LOCALAPPDATA: repositoryRoot } }, 'LOCAL_CONFIG_MISSING'],
  ['no launcher', [], { appPath: 'nowhere' }, 'LOCAL_LAUNCHER_MISSING'],
];
for (const [what, probes, changes, outcome] of cases)
  test(`${what}: ${outcome}`, async (t) => {
    const ensured = ensureLocalMembershipService({ ...onWindows(t, probes), ...changes });
    if (outcome.startsWith('LOCAL_')) await assert.rejects(ensured, { code: outcome, message: /\p{Script=Han}/u });
    else assert.deepEqual(await ensured, { status: outcome });
  });

test('the probe tells the service from a stranger and from a closed port', async () => {
  const { url, close } = await startMembershipService();
  assert.equal(await probeLocalService(`${url}/stranger`), 'not-ready');
  assert.equal(await probeLocalService(url), 'ready');
  await close();
  assert.equal(await probeLocalService(url), 'not-running');
});
