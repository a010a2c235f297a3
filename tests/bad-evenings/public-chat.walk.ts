// The viewers' chat fails in every way, and the sale goes on.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import type { PublicChatSettings } from '../../desktop/src/shared/public-chat/public-chat-settings.ts';
import { SALE_COMMENTS } from '../../stand-ins/chat-relay/sale-comments.ts';
import { watchTexts, type Road } from '../harness/ready-seller.ts';
import { chatConsent, relayCredentials } from '../public-chat/chat-host.ts';
import { beginEvening, takeServiceDown } from './evening.ts';

const COMMENT_EVERY_MS = 600;
const QUESTION = 'how much is it';

async function beginWithChat(
  t: Parameters<typeof beginEvening>[0],
  road: Road,
  block: Partial<PublicChatSettings> = {},
) {
  const evening = await beginEvening(t, road);
  const { seller } = evening;
  await seller.ask('setSeparateConsent', chatConsent(true));
  await seller.ask('saveCredentials', 'vodivezi', relayCredentials);
  const { settings } = await seller.ask('getBootstrap');
  // The stored block comes first, so whatever a walk does not name keeps its saved value. `block`
  // comes last and may override even `enabled` and `channel`.
  const publicChat = { ...settings.publicChat, enabled: true, channel: 'shop.one', ...block };
  await seller.prepare(road, { publicChat });
  return { ...evening, relay: seller.standIns.chatRelay, status: () => seller.ask('getPublicChatStatus') };
}

test('a busy room, a network that goes away twice, a pause, a budget that runs out and a refused key', async (t) => {
  // The request limit has to be low enough for the room to use it up within the waits near the end
  // of the walk.
  const limits = { sessionTranslationRequestLimit: 50, cooldownSeconds: 5 };
  const { seller, shell, relay, status } = await beginWithChat(t, 'qwen', { autoReplyEnabled: true, ...limits });
  const [heldAnswer, said] = [Promise.withResolvers<void>(), new Set<string>()];
  // This is reassigned in the loop below: each outage ends with a new service object, and the next
  // one must close that, not the one already closed.
  let membership = seller.standIns.membership;
  await shell.sees('公屏翻译 · 已开启', 'chat-home-ready');
  await shell.start();
  await until(async () => (await status()).actualProviderConnection);
  const shown = await watchTexts(seller.main, '.tf-comment-list');

  let count = 0;
  let viewersWrite = true;
  const room = setInterval(() => {
    if (!viewersWrite) return;
    // The running number keeps the texts apart although the samples repeat. The questions below
    // draw from the same counter, so no number is used twice. The first comment ends in 0 and
    // comes from viewer1, since `count` has already gone up when the name is built.
    const text = `${SALE_COMMENTS[count % SALE_COMMENTS.length]![0]} ${count++}`;
    said.add(text);
    relay.say(text, `viewer${count}`);
  }, COMMENT_EVERY_MS);
  t.after(() => clearInterval(room));
  /** What is on the wire when a line breaks never reaches anybody, so it must not count as lost. */
  async function pauseViewers(): Promise<void> {
    // The timer goes on but sends nothing until the flag is set again. At least one comment must
    // have been sent before this, or there is no last one to wait for.
    viewersWrite = false;
    const last = [...said].at(-1)!;
    await until(async () => (await shown()).join().includes(last));
  }
  await shell.sell(0);
  await shell.picture('chat-busy-room');

  for (const answer of [1, 2]) {
    // The viewers fall silent while the relay is still up, and write again only when the provider
    // connection is back. A comment sent in between could be lost and would fail the comparison at
    // the end. The sale is checked while both the service and the chat line are away.
    const bringBack = await takeServiceDown(t, membership);
    await pauseViewers();
    relay.dropAll();
    await shell.sees('公屏连接中断，正在自动重连', `chat-line-lost-${answer}`);
    await shell.sell(answer);
    membership = await bringBack();
    await until(async () => (await status()).actualProviderConnection);
    viewersWrite = true;
    await shell.noLongerSees('公屏连接中断');
  }

  // A question may bring no automatic answer, so each round asks a new one and allows a second for
  // a post. Emptying the list first keeps an unused fault from piling up. The promise is still
  // unresolved when the loop ends, so the pause can arrive while a reply is in flight.
  await until(async () => {
    relay.httpFaults.length = 0;
    relay.httpFaults.push(heldAnswer.promise);
    const before = relay.posted.length;
    relay.say(`${QUESTION} ${count++}`, `asker${count}`);
    await new Promise((later) => setTimeout(later, 1000));
    return relay.posted.length > before;
  });
  const posted = relay.posted.length;
  await seller.press('public-chat-pause');
  await until(async () => (await status()).paused);
  // The reply is released only after the host has confirmed the pause. It must still be counted as
  // sent, and the relay must have received no further post.
  heldAnswer.resolve();
  await until(async () => (await status()).automaticSentCount === posted);
  assert.equal(relay.posted.length, posted);

  // The viewers are still writing and spend the rest of the budget at their own pace, hence 120
  // seconds instead of the usual 30.
  await shell.sees('本场公屏翻译额度快用完了', 'chat-budget-low', 120_000);
  await shell.sell(3);
  await shell.sees('本场公屏翻译额度已用完', 'chat-budget-spent', 120_000);

  // The last comment has to appear even though the budget is spent. The viewers stay silent from
  // here on.
  await pauseViewers();
  relay.closeAll(4401);
  await shell.sees(/公屏连接鉴权失败.*结束翻译并重新开始/, 'chat-key-refused');
  await shell.sell(4);
  const seen = (await shown()).join();
  // Comparing the missing texts with an empty list, instead of counting them, makes a failure name
  // the comments that were lost.
  assert.deepEqual(
    [...said].filter((text) => !seen.includes(text)),
    [],
  );
  await seller.shows('#public-chat-feed', '待回复');
  assert.equal(await seller.main.locator('#public-chat-feed', { hasText: '自动回复中' }).count(), 0);

  await shell.stop();
  await shell.press('返回直播台');
  await shell.sees(/公屏翻译 · 需要处理：公屏连接鉴权失败/, 'chat-home-key-refused');
  await seller.ask('saveCredentials', 'vodivezi', relayCredentials);
  await shell.sees('公屏翻译 · 已开启');
  assert.deepEqual(seller.takeProblems(), []);
});

test('on the platform route without a Qwen key, home and the live screen tell it, and the sale runs', async (t) => {
  const { shell, relay } = await beginWithChat(t, 'platform');
  await shell.sees(/公屏翻译 · 需要处理：.*千问 API Key/, 'chat-home-without-key');
  await shell.press(/需要处理/);
  await shell.sees('请联系客服协助填写', 'chat-settings-without-key');
  await shell.press('汀帆同传');
  relay.httpFaults.push('silence');
  await shell.start();
  await shell.sees(/千问 API Key.*结束翻译并重新开始/, 'chat-live-without-key');
  await shell.sell(0);
  // The whole walk, with its settings, start and sale, must not send the relay a single request
  // while the key is missing.
  assert.deepEqual(relay.requests, []);
});
