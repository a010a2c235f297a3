// How long the real main page waits for the start of a session, against the local stand-in of the membership service.
import { signIn } from '../../desktop/src/membership/testing/member.ts';
import type { HostBridge } from '../../desktop/src/shared/bridge/bridge-sides.ts';
import type { RuntimeStartMetadata } from '../../desktop/src/shared/session-control/start-and-stop.ts';
import { STAND_IN_KEY } from '../../stand-ins/network/routes.ts';
import { startTestStandIns } from '../../stand-ins/testing/test-stand-ins.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';
import { ROUTE } from '../membership/platform-route.ts';
import { median, report } from './figures.ts';

declare const morvikHost: HostBridge;

const ROUNDS = { byok: 30, platform: 10 };

/** Runs in the page. The time includes the stand-in's three replies: agreements, consents and the grant. */
async function timeStart(request: RuntimeStartMetadata): Promise<number> {
  const begun = performance.now();
  await morvikHost.startRuntime(request);
  const elapsedMs = performance.now() - begun;
  await morvikHost.stopRuntime();
  return elapsedMs;
}

/** Three requests that the stand-in answers without any work: the least that its replies to a start can take. */
async function timeReplies(serviceUrl: string): Promise<number> {
  const begun = performance.now();
  for (let request = 0; request < 3; request++) await (await fetch(`${serviceUrl}/ready`)).text();
  return performance.now() - begun;
}

const [desktop, standIns] = await Promise.all([startDesktop(), startTestStandIns()]);
try {
  const { ask, main, pressDialogButton, quit } = await launchAccepted(desktop, { standIns });
  await signIn(ask);
  await ask('saveCredentials', 'volcengine', { apiKey: STAND_IN_KEY });

  async function confirmQuote() {
    const [quote] = await Promise.all([ask('confirmHostedQuote', ROUTE), pressDialogButton('开始同传')]);
    return { provider: 'qwen', hostedQuoteId: quote?.id } as const;
  }

  for (const apiSource of ['byok', 'platform'] as const) {
    await ask('saveSettings', { ...(await ask('getBootstrap')).settings, apiSource });
    const session = { apiSource, sourceLanguage: 'zh', targetLanguage: 'en', outputMode: 'voice' } as const;
    const times = [];
    const replies = [];
    while (times.length < ROUNDS[apiSource]) {
      const road = apiSource === 'platform' ? await confirmQuote() : ({ provider: 'volcengine' } as const);
      times.push(await main.evaluate(timeStart, { ...session, ...road }));
      replies.push(await timeReplies(standIns.membership.url));
    }
    report(`startRuntime with the stand-in's replies, ${apiSource} (median)`, median(times), 'ms');
    report(
      `startRuntime beyond those replies, ${apiSource} (median; aim: under 20)`,
      median(times) - median(replies),
      'ms',
    );
  }
  await quit();
} finally {
  await Promise.all([desktop.close(), standIns.close()]);
}
