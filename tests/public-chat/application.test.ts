// A viewer's question and its answer, as the real main page hears of them.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { acceptanceOf, DEMO_LOGIN } from '../../desktop/src/membership/testing/member.ts';
import type { HostBridge } from '../../desktop/src/shared/bridge/bridge-sides.ts';
import type { PublicChatEvent } from '../../desktop/src/shared/public-chat/public-chat-events.ts';
import { startTestStandIns } from '../../stand-ins/testing/test-stand-ins.ts';
import { startDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';
import type { SessionHost } from '../session-control/session-host.ts';
import { setUpChat } from './chat-host.ts';

type ListeningPage = typeof globalThis & { morvikHost: HostBridge; heard: PublicChatEvent[] };

test('a Vietnamese question appears in Chinese and is answered in Vietnamese; the echo is not shown', async (t) => {
  const desktop = await startDesktop(t);
  const standIns = await startTestStandIns();
  t.after(standIns.close);
  const { ask, main, quit } = await launchAccepted(desktop, { standIns });
  await ask('loginMembership', DEMO_LOGIN);
  await ask('acceptAccountAgreements', acceptanceOf((await ask('getAccountAgreements')).agreements));
  await setUpChat(ask as SessionHost['ask']);
  assert.equal((await ask('probePublicChat')).ok, true);
  await main.evaluate(() => {
    const page = globalThis as ListeningPage;
    page.heard = [];
    page.morvikHost.onPublicChatEvent((event) => page.heard.push(event));
  });

  await ask('startRuntime', { provider: 'qwen', sourceLanguage: 'zh', targetLanguage: 'en', outputMode: 'voice' });
  // The viewer speaks only once the chat is really connected, since a comment made earlier could
  // find nobody listening.
  await until(async () => (await ask('getPublicChatStatus')).actualProviderConnection);
  standIns.chatRelay.say('giá bao nhiêu?', 'Lan');
  // One sent and two received: the viewer's question and the echo of the posted answer. Waiting
  // for the second makes sure that the echo has already arrived when the shown events are counted.
  await until(async () => {
    const { sentCount, receivedCount } = await ask('getPublicChatStatus');
    return sentCount === 1 && receivedCount === 2;
  });

  const text = 'Vui lòng xem trang phát trực tiếp và lời giải thích của người bán';
  assert.deepEqual(standIns.chatRelay.posted, [{ channel: 'shop.one', text }]);
  // Status events are left out, so one question leaves exactly three: the comment, its translation
  // and the reply. An echo that was shown would be a fourth.
  const shown = await main.evaluate(() => (globalThis as ListeningPage).heard.filter(({ kind }) => kind !== 'status'));
  assert.equal(shown.length, 3);
  assert.partialDeepStrictEqual(shown, [
    { kind: 'chat', detail: { nickname: 'Lan', outcome: 'matched', categoryId: 'price', detectedLanguage: 'vi' } },
    { kind: 'translation', detail: { translatedText: '多少钱？' } },
    { kind: 'reply', detail: { delivered: true, replyText: text } },
  ]);
  assert.equal(await quit(), 0);
});
