// An own-key and a platform session, started and stopped by the real main page.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { acceptanceOf, DEMO_LOGIN } from '../../desktop/src/membership/testing/member.ts';
import { STAND_IN_KEY } from '../../stand-ins/network/routes.ts';
import { startTestStandIns } from '../../stand-ins/testing/test-stand-ins.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';
import { ROUTE } from '../membership/platform-route.ts';

test('the main page runs a session on each road, checks its key and sends a report', async (t) => {
  const desktop = await startDesktop(t);
  const standIns = await startTestStandIns();
  t.after(standIns.close);
  // The same object is read again after the quit, when it shows how the service saw both sessions
  // end.
  const { state } = standIns.membership;
  const { ask, pressDialogButton, quit } = await launchAccepted(desktop, { standIns });
  await ask('loginMembership', DEMO_LOGIN);
  await ask('acceptAccountAgreements', acceptanceOf((await ask('getAccountAgreements')).agreements));
  const session = { sourceLanguage: 'zh', targetLanguage: 'en', outputMode: 'voice' } as const;

  // Not awaited yet: the request stays open until the dialog is answered, so waiting here would
  // keep the button from ever being pressed.
  const confirming = ask('confirmHostedQuote', ROUTE);
  await pressDialogButton('开始同传');
  const hostedQuoteId = (await confirming)?.id;
  const { id, hosted } = await ask('startRuntime', {
    ...session,
    apiSource: 'platform',
    provider: 'qwen',
    hostedQuoteId,
  });
  assert.deepEqual(await ask('freezeBlindTestSegment', { sessionId: id, sessionMemory: {} }), { enabled: false });
  // The stop has to name the hosted session that the start returned, and report it as closed,
  // before the other road is tried.
  assert.partialDeepStrictEqual(await ask('stopRuntime'), {
    hostedStopState: 'CLOSED',
    hostedStopSessionId: hosted!.id,
  });

  // The current settings are spread in first, so that only the source changes and the rest is
  // saved as it was.
  await ask('saveSettings', { ...(await ask('getBootstrap')).settings, apiSource: 'byok' });
  await ask('saveCredentials', 'volcengine', { apiKey: STAND_IN_KEY });
  assert.equal((await ask('probeConnection', { provider: 'volcengine' })).actualProviderCall, true);
  // No quote and no source are passed on this road; the source comes from the settings saved
  // above.
  await ask('startRuntime', { ...session, provider: 'volcengine' });
  assert.deepEqual(await ask('recordEvent', 'provider.error', { provider: 'volcengine' }), { accepted: true });
  assert.equal((await ask('submitSupportReport')).ticketNo, 'T000001');

  // The own-key session is still running here, as nothing has stopped it. The quit itself must end
  // it, which is why the lease below carries app_quit as its reason.
  assert.equal(await quit(), 0);
  assert.partialDeepStrictEqual(state.leases, [{ active: false, endReason: 'app_quit' }]);
  assert.partialDeepStrictEqual(state.platformSessions, [{ active: false }]);
});
