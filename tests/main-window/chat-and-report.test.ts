// The problem report and the public chat in the real application, from the shell and from the workbench.
import assert from 'node:assert/strict';
import { after, afterEach, test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { savePictures } from '../../desktop/ui/testing/page-tests.ts';
import { startReadySeller } from '../harness/ready-seller.ts';
import { setUpChat } from '../public-chat/chat-host.ts';
import type { ReadyHost } from '../session-control/session-host.ts';

/**
 * Both tests share this one application and this one set of service doubles, so what the first
 * test leaves behind is still there when the second begins.
 */
const seller = await startReadySeller({ after }, {}, { args: ['--support'] });
const { main, ask, shows, standIns } = seller;
// Runs after each test, so a problem is charged to the test that caused it.
afterEach(() => assert.deepEqual(seller.takeProblems(), []));

// Automatic replies are off, which is why the live status later reads as paused and the summary
// counts none.
await setUpChat(ask as ReadyHost['ask'], { autoReplyEnabled: false });
// Has to follow setUpChat, because it passes on the chat settings that the application reports
// after that call.
await seller.prepare('qwen', { publicChat: (await ask('getBootstrap')).settings.publicChat });

const press = (name: string) => main.getByRole('button', { name, exact: true }).click();

async function enterSupportMode(): Promise<void> {
  await main.getByRole('button', { name: /^版本 / }).click({ clickCount: 5 });
  await main.locator('#legacy-workbench').waitFor();
}

test("the shell's report arrives and gets its number; one whose answer is lost arrives once after a retry", async () => {
  const { state } = standIns.membership;
  await main.getByTitle('我的').click();
  await press('一键发送问题报告');
  await shows('.tf-help-card', '问题报告已提交');
  await enterSupportMode();
  // The ticket can be read from the service's state here, since the shell has already shown that
  // the report was submitted. The workbench must show the same number.
  await shows('#support-report-status', `云端已接收，报告编号：${state.tickets[0]!.view.ticket_no}。`);
  await savePictures(main, 'report-received');

  // The fault loses the answer to the next report, so the page has to offer an export and a retry
  // although the service may already hold the report.
  state.next['POST support-reports'] = { drop: true };
  await main.click('#header-more-menu summary');
  await savePictures(main, 'report-menu');
  await press('遇到问题？发给客服');
  await main.getByRole('button', { name: '导出到本机', exact: true }).waitFor();
  await savePictures(main, 'report-failed');
  await press('重试提交');
  await shows('#support-report-status', '云端已接收');
  // One ticket comes from the shell and one from the workbench. If the retry had been stored as a
  // new report, there would be three.
  assert.equal(state.tickets.length, 2);
});

test('three viewers ask the same; one gets a written reply, the others a spoken one, and the summary counts them', async () => {
  const relay = standIns.chatRelay;
  // In exact silence the microphone is opened again after ten seconds, and misses what is said just then.
  seller.audio.addRoomNoise();
  await seller.start();
  await shows('#public-chat-live-status', '已连接 · 自动回复暂停');
  relay.say('love this jacket', 'Amy');
  relay.say('combien', 'Léa');
  relay.say('сколько стоит', 'Ольга');
  relay.say('giá bao nhiêu?', 'Lan');
  const card = (hasText: string) => main.locator('#public-chat-feed .chat-card', { hasText });
  // The three price questions in French, Russian and Vietnamese fall into one card, while Amy's
  // praise stays out of the count.
  await card('待回复｜多少钱？｜3 人问').click();

  await main.click('#public-chat-reply-composer summary');
  await main.fill('#public-chat-reply-chinese', '今天只要 99 元');
  await press('翻译并预览');
  await shows('#public-chat-safety-title', '必须人工复核');
  // A reply that needs a manual check cannot be sent until the confirmation box is ticked.
  assert.equal(await main.isDisabled('#public-chat-send-reply'), true);
  await main.check('#public-chat-safety-confirmation');
  await savePictures(main, 'application-chat');
  // The double click must still send one reply. The comparison of the whole posted list below
  // would show a second one.
  await main.dblclick('#public-chat-send-reply');
  await shows('#runtime-message', '确认送达');
  assert.deepEqual(relay.posted, [{ channel: 'shop.one', text: '[Vietnamese] 今天只要 99 元' }]);

  // Lan has her written answer, so the card drops from three viewers to two.
  await card('｜2 人问').click();
  await seller.say(0);
  await shows('#public-chat-spoken-count', '1');
  await main.click('[data-public-chat-view=spoken]');
  await card('已口播回应｜多少钱｜2 人问').waitFor();
  await savePictures(main, 'application-chat-spoken');

  await press('退出支持模式');
  await press('汀帆同传');
  // allTextContents reads at once and does not wait, so the number of comments has to settle
  // first.
  await until(async () => (await main.locator('.tf-comment').count()) === 4);
  assert.deepEqual(await main.locator('.tf-comment p').allTextContents(), [
    '很喜欢这件外套',
    '多少钱',
    '多少钱',
    '多少钱？',
  ]);
  await savePictures(main, 'application-comments');
  await seller.stop();
  // The written reply was sent by hand and is not counted as automatic. The spoken one counts
  // once, although two viewers had asked.
  await shows('#session-end-counts', '已自动回复 0 条 · 已口播回应 1 条 · 未回答 1 条');
});
