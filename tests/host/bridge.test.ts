// Every member of the bridge, called from the real main page, the real overlay page and a page that is neither.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { start } from '../../desktop/src/host/main.ts';
import { expectedGuards } from '../../desktop/src/host/testing/expected-refusals.ts';
import { acceptAgreement, hostProcess } from '../../desktop/src/host/testing/started-host.ts';
import { pageFiles } from '../../desktop/src/host/windows/page-files.ts';
import { bridgeEvents } from '../../desktop/src/shared/bridge/bridge-events.ts';
import { ManualClock } from '../../desktop/src/shared/testing/manual-clock.ts';
import { messageOfCode } from '../../desktop/ui/messages/code-messages.ts';
import { startMembershipService } from '../../stand-ins/membership/server.ts';
import { startDesktop } from '../harness/desktop.ts';
import type { BridgeByName } from '../harness/started-application.ts';

const [desktop, service] = await Promise.all([startDesktop(), startMembershipService()]);
const { platform, page, exited } = await desktop.openPlatform();
// The platform quits first and has exited before the desktop and the service under it are closed.
after(async () => {
  platform.lifecycle.quit();
  await exited;
  await Promise.all([desktop.close(), service.close()]);
});

// Nobody is there to answer a question or to choose a file, and no browser is to open.
const dialogs = {
  ...platform.dialogs,
  // The members are called one after another, so a dialog that waited for a person would hold up
  // the whole loop.
  ask: async () => 0,
  openFile: async () => ({ canceled: true, filePaths: [] }),
  saveFile: async () => ({ canceled: true, filePath: '' }),
  async openAddress() {},
};
// It has to come before `start`: without an accepted agreement the application opens on the
// agreement page, and `page('main')` would wait in vain.
acceptAgreement(desktop.userData);
await start(
  { ...platform, dialogs },
  { process: hostProcess([], { MORVIK_MEMBERSHIP_URL: service.url }), timers: new ManualClock() },
);

// The main window's twin in all but its identity.
const { mainPage, hostBridge } = pageFiles(platform.lifecycle);
const bounds = { width: 400, height: 300 };
// It loads the same page file and bridge script as the main window, so a different refusal can
// only come from the role.
await platform.windows.create({ role: 'agreement', profile: '', title: '', bounds, bridge: hostBridge }).load(mainPage);

/**
 * The order matters: the page answers in this order, and the comparison below matches answers to
 * members by index.
 */
const members = expectedGuards.map(({ member }) => member);
/**
 * A member that passes its guard may still reject the odd argument it is called with. Such an
 * error is not in this set, so it counts as null, the same as a call that succeeds.
 */
const guardTexts = new Set(expectedGuards.flatMap(({ main, overlay, foreign }) => [main, overlay, foreign]));

test('the page finds a frozen bridge of exactly the listed members', async () => {
  const { frozen, names } = await (
    await page('main')
  ).evaluate(() => {
    const { morvikHost } = globalThis as unknown as BridgeByName;
    return { frozen: Object.isFrozen(morvikHost), names: Object.keys(morvikHost) };
  });
  assert.equal(frozen, true);
  // Compared as sets, so the order is free, but a missing name fails as well as an unlisted one.
  // The events sit on the same object as the members.
  assert.deepEqual(new Set(names), new Set([...members, ...bridgeEvents]));
});

for (const [sender, role] of [
  ['main', 'main'],
  ['overlay', 'overlay'],
  ['foreign', 'agreement'],
] as const)
  test(`the ${sender} page is refused exactly what its guards say`, async () => {
    const failures = await (
      await page(role)
    ).evaluate(async (names) => {
      const { morvikHost } = globalThis as unknown as BridgeByName;
      // A picture, or the page's own check would keep one member from reaching the host.
      const call = (name: string) => morvikHost[name]!({ bytes: new Uint8Array(1) });
      const answers: (string | null)[] = [];
      // Each call is awaited before the next. Only the message is kept, as a plain string that can
      // be handed back to the test.
      for (const name of names)
        answers.push(
          await call(name).then(
            () => null,
            (error: Error) => error.message,
          ),
        );
      return answers;
    }, members);
    // Pairing each text with its member makes a failed comparison name the member.
    assert.deepEqual(
      failures.map((failure, index) => [members[index], guardTexts.has(failure) ? failure : null]),
      expectedGuards.map((row) => [row.member, row[sender]]),
    );
    // This covers errors from behind the guards too: each must have Chinese text, either through
    // its code or, where the code has no message, in the error itself.
    assert.deepEqual(
      failures.filter((failure) => failure && !/\p{Script=Han}/u.test(messageOfCode(failure) ?? failure)),
      [],
    );
  });
