/*
 * Sends requests through a started host and checks what its table of guards lets through, refuses
 * and answers. The expected refusals come from a list kept apart from the table, so a changed row
 * shows up as a difference. Some tests ask as the page does, others through a window with a chosen
 * frame, to reach the checks on the sender. A live session is begun directly on the host's
 * runtime, and the order matters: what needs a sign-in, a consent or a stored history is set up
 * before the request that depends on it.
 */
import assert from 'node:assert/strict';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { inRepository } from '../../../scripts/repository.ts';
import type { BridgeMember } from '../../shared/bridge/bridge-sides.ts';
import { errorMessage } from '../../shared/errors.ts';
import { expectedGuards, expectedLiveRefusals } from '../testing/expected-refusals.ts';
import { signedInHost } from '../testing/signed-in-host.ts';
import { startedHost } from '../testing/started-host.ts';

const members = expectedGuards.map(({ member }) => member as BridgeMember);
/**
 * Turns a refusal into its text and a success into undefined. The promise never rejects for a
 * refused request, so many can be awaited together and compared.
 */
const failureOf = (answer: Promise<unknown>) => answer.then(() => undefined, errorMessage);

test('a live session refuses exactly the members that would change it', async (t) => {
  const { host, ask } = await signedInHost(t);
  host.runtime.start();
  const liveTexts = new Set(Object.values(expectedLiveRefusals));
  // Some rows refuse only for one first argument. These are the values that meet the refusal; the
  // next test sends `qwen` and `false` to the same members and is served.
  const firstArguments: Record<string, unknown> = {
    saveCredentials: 'vodivezi',
    removeCredentials: 'vodivezi',
    setContextMemoryEnabled: true,
  };
  const refused: Record<string, string> = {};
  // `stopRuntime` is left out because it would end the session that the rest of the loop relies
  // on.
  for (const member of members.filter((member) => member !== 'stopRuntime')) {
    // Most members get no argument and may fail in their handler for that reason. Only a failure
    // whose text is one of the live refusals counts.
    const failure = await failureOf(ask(member, firstArguments[member]));
    if (failure && liveTexts.has(failure)) refused[member] = failure;
  }
  // Compares in both directions: a member that is refused without being listed fails the test just
  // as a listed one that is served.
  assert.deepEqual(refused, expectedLiveRefusals);
});

test('what leaves the live session alone is served during it', async (t) => {
  const { host, ask, pushed, platform } = await signedInHost(t);
  const { id } = host.runtime.start();
  assert.deepEqual(await ask('setOverlayClickThrough', true), { enabled: true });
  assert.equal(pushed('onSettingsChanged').at(-1)?.overlayClickThrough, true);
  assert.equal(platform.window('overlay')?.clickThrough, true);
  // With `vodivezi` as the first argument the same member is refused during a session, as the test
  // above expects.
  assert.equal((await ask('saveCredentials', 'qwen', { apiKey: 'sk-0123456789abcdef' })).configured, true);
  assert.equal((await ask('setContextMemoryEnabled', false)).enabled, false);
  // The history must have begun for this session before entries can be added to it.
  await host.services.translationHistoryStore!.begin(id);
  assert.deepEqual(await ask('appendTranslationHistory', { sessionId: id, entries: [] }), { saved: true });
  host.runtime.stop();
  // The id is the same as before, but no session is live now, so the row's own text for a missing
  // session comes back.
  assert.match((await failureOf(ask('appendTranslationHistory', { sessionId: id })))!, /^本场已结束/);
});

// In the first case two reasons to refuse apply at once, the wrong window and the live session.
// The text shows which was checked first. The other two come from the right window, but from a
// frame inside it.
test('the sender is judged before the live session, and a frame within a page is not the page', async (t) => {
  const { host, platform } = await signedInHost(t);
  host.runtime.start();
  const cases = [
    ['overlay', 'logoutMembership', '该操作只允许由主控制窗口发起'],
    ['main', 'listTranslationHistory', '翻译记录只允许在主界面打开。'],
    ['overlay', 'setOverlayInteractiveBounds', '字幕区域只允许由字幕主框架更新'],
  ] as const;
  for (const [role, member, message] of cases)
    await assert.rejects(platform.window(role)!.requestFrom({ topFrame: false }, member), { message });
});

test('a subtitle reaches the overlay, and only its top frame can tell the main page that it was drawn', async (t) => {
  const { host, platform, ask, pushed } = await startedHost(t);
  const overlay = platform.window('overlay')!;
  // The context names the session that was just started. The overlay's confirmation must bring it
  // back unchanged at the end of the test.
  const diagnosticContext = { sessionId: host.runtime.start().id, segmentStartElapsedMs: 0, generation: 1 };
  await ask('showOverlay');
  const { requestId } = await ask('updateOverlay', {
    active: true,
    sessionActive: true,
    translation: 'Hello',
    diagnosticContext,
  });
  assert.partialDeepStrictEqual(overlay.sent.at(-1), { kind: 'onOverlayPayload', payload: { translation: 'Hello' } });
  // Both confirmations carry the same request id and differ only in the frame.
  const confirm = (topFrame: boolean) => overlay.requestFrom({ topFrame }, 'confirmOverlayRendered', { requestId });
  // The inner frame asks first, and its attempt must not use up the request, or the top frame
  // would be turned away after it. It gets an answer and no error, so here the handler judges the
  // frame, not the guard.
  assert.deepEqual([await confirm(false), await confirm(true)], [{ accepted: false }, { accepted: true }]);
  // One event for two confirmations: the refused one told the main page nothing.
  assert.deepEqual(pushed('onOverlayRendered'), [{ ...diagnosticContext, requestId }]);
});

test('a voice sample is the file of a listed voice, never a path of the page', async (t) => {
  const { ask, platform } = await startedHost(t);
  // Points the application's folder at the repository, where the sample files lie.
  Object.assign(platform.lifecycle, { appPath: inRepository() });
  const sample = await ask('nativeVoiceSample', { voice: 'Tina' });
  assert.ok(readFileSync(inRepository('desktop/src/assets/voices/tina.wav')).equals(sample));
  // This path would lead to an existing recording if it were joined to the folder, so the refusal
  // shows that the name is looked up.
  await assert.rejects(ask('nativeVoiceSample', { voice: '../voices/tina' }), { message: '请选择可用声音。' });
});

test('the public chat is switched on only with the consent, and not once a session has begun', async (t) => {
  const { host, ask } = await signedInHost(t);
  const { settings } = await ask('getBootstrap');
  const switchOn = (enabled: unknown) => ask('saveSettings', { ...settings, publicChat: { enabled } });
  // `yes` is truthy without being `true`. It must not slip past the consent check and then count
  // as switched on.
  for (const enabled of [true, 'yes']) await assert.rejects(switchOn(enabled), /请先阅读并完成该功能的单独同意/);

  const { text_version } = await ask('getSeparateConsents');
  await ask('setSeparateConsent', { consent_type: 'vodivezi_channel', granted: true, text_version });
  // Deliberately not awaited: the save is under way when the session starts on the next line. It
  // passed the live check when it was sent, so the handler itself has to notice the change.
  const overtaken = switchOn(true);
  host.runtime.start();
  await assert.rejects(overtaken, { message: '账号或同传状态已变化，请重新操作。' });
  host.runtime.stop();
  // The same save goes through once the session is over, so the refusal came from the session and
  // not from the consent.
  assert.equal((await switchOn(true)).publicChat.enabled, true);
});

/**
 * Parsed from text because `JSON.parse` makes `__proto__` an ordinary own property, while an
 * object literal would set the prototype. Turning this object into a string or number throws,
 * since neither `toString` nor `valueOf` is a function.
 */
const hostile = JSON.parse('{"toString": 1, "valueOf": 1, "__proto__": {"polluted": true}}') as object;
const fields =
  'id name text voice url provider settings config credentials connectionId translation fontSize publicChat';
const junk = [
  undefined,
  null,
  Number.NaN,
  -1,
  '',
  'constructor',
  '\0'.repeat(70_000),
  [[]],
  new Uint8Array(3),
  hostile,
];

test('junk for every member is answered or refused in words for the seller, and the host goes on', async (t) => {
  const { platform, ask, quit, process } = await signedInHost(t);
  // Each junk value is sent twice: bare, and as the content of all the listed fields at once. The
  // second form gets past a handler that checks only for an object. Ten values make twenty
  // requests for each member.
  const requests = [
    ...junk,
    ...junk.map((value) => Object.fromEntries(fields.split(' ').map((field) => [field, value]))),
  ];
  const accidents = new Set<string>();
  // Signing out would succeed and spoil the check below that the member is still signed in.
  for (const { member, main } of expectedGuards.filter(({ member }) => member !== 'logoutMembership')) {
    // A refusal that begins with 字幕 marks a member that the main window may not call. It is asked
    // from the overlay instead, so that the junk gets beyond the guard and into the handler.
    const window = platform.window(main?.startsWith('字幕') ? 'overlay' : 'main')!;
    const failures = await Promise.all(requests.map((value) => failureOf(window.request(member, value, value, value))));
    // The refusals meant for the seller are in Chinese. A text without one Chinese character is
    // therefore an error that escaped, such as a TypeError.
    for (const failure of failures)
      if (failure && !/\p{Script=Han}/u.test(failure)) accidents.add(`${member}: ${failure}`);
  }
  // The settings panel puts this one code into words.
  accidents.delete('saveContextMemoryConnection: LIVE_CONTEXT_TEXT_CONFIG_INVALID');
  assert.deepEqual([...accidents], []);
  // Fails if a handler merged the `__proto__` content of the hostile object into the prototype
  // that all objects share.
  assert.equal('polluted' in {}, false);
  assert.equal((await ask('getBootstrap')).membership.authenticated, true);
  await quit();
  // The host must still be able to quit in the ordinary way after all this.
  assert.equal(process.exitCode, undefined);
});
