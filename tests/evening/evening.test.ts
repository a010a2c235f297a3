// A seller's first evening in the real application, from the agreement to the next day's start.
import assert from 'node:assert/strict';
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { until } from '../../desktop/src/base/testing/until.ts';
import { createProductKnowledgeStore } from '../../desktop/src/product-knowledge/store/product-knowledge.ts';
import { addApproved, cup } from '../../desktop/src/product-knowledge/testing/products.ts';
import { DEVICE_LABELS } from '../harness/virtual-audio.ts';
import { microphoneReleased } from '../live/sale.ts';
import { SECRETS, relayCredentials } from '../public-chat/chat-host.ts';
import { listen, readAlong, MARKED_SALE } from './audience.ts';
import * as errands from './errands.ts';
import { seatSeller } from './seller.ts';

const seller = await seatSeller('mouse');
const { step, press, write, unfold, sees, speak, hands, button, field, main, picture, desktop, audio } = seller;
const { qwen, chatRelay, membership } = seller.standIns;
/**
 * Looked up at each call, since a correction or an outage brings a new connection. Keep the result
 * in a variable only to watch an old one close.
 */
const connection = () => qwen.connections.at(-1)!;
const TERMS = { 直播间: 'live stream', 不锈钢: 'stainless steel' };
const PRODUCT_TERM = { 内胆: 'inner flask' };
const CORRECTION = { 青松保温杯: 'Evergreen flask' };

/** No screen imports or approves a product, so it lies in the store before the first start, as support would leave it. */
function leaveApprovedProduct(): void {
  // The application has not run yet, so its data folder may not exist.
  mkdirSync(desktop.userData, { recursive: true });
  const store = createProductKnowledgeStore({ databasePath: join(desktop.userData, 'product-knowledge-v1.sqlite') });
  addApproved(store, { ...cup, terms: [{ sourceText: '内胆', targetText: 'inner flask', targetLanguage: 'en' }] });
  // Closed before the launch, so that the test holds no handle on the database while the
  // application uses it.
  store.close();
}

step('the first start: agreement, registration, and the sound set-up', async () => {
  leaveApprovedProduct();
  await seller.launch({ agree: true });
  await errands.register(seller);
  await errands.prepareSound(seller);
  await press('先进入本机翻译');
  await errands.chooseCable(seller);
  await press(/^直播软件：/, '我已听到译音');
  await sees('直播软件接入已确认');
});

step('some terms and a prepared answer are added', async () => {
  await press('专用词');
  for (const [source, target] of Object.entries(TERMS)) {
    await press('添加专用词');
    await write('原文词或原话', source);
    await write('已确认的译法', target);
    await press('保存');
    // Waits until the term is listed before the next round opens the form again.
    await sees(`→ ${target}`);
  }
  await press('常见问答', '添加问答');
  await write('观众常问的问题', '多久发货');
  await write('你的中文回答', '下单后 48 小时内发货');
  await press('保存');
  await button('修改').waitFor();
});

step('in support mode: an own key, the public chat, and the product of the evening', async () => {
  await errands.inSupportMode(seller, async () => {
    await errands.enterOwnKey(seller, '千问');
    await press('设置', '公屏');
    await hands.tick(field(/^公屏翻译/));
    await write('TikTok 账号', 'shop.one');
    await hands.tick(field(/^自动回复/));
    await unfold('连接公屏');
    await write('VodIvezi API Key', SECRETS.relayKey);
    await write('TikTok 登录 Cookie', relayCredentials.sessionCookie);
    await press('加密保存公屏凭证', '同意并开启');
    await sees('加密保存。');
    await picture('chat-settings');
    await errands.saveSettings(seller);
    await press('设置', '翻译辅助');
    await hands.choose(field('选择已有商品参考'), cup.name);
    await press('使用参考');
    await sees('本场当前商品已切换为“保温杯”');
    await picture('product');
    // The reference took effect when it was used, so leaving the form by cancelling keeps it: the
    // check for `PRODUCT_TERM` at the start of the sale depends on this.
    await press('取消');
  });
  await picture('home');
});

step('the sale begins: the viewers hear and read the first sentence', async () => {
  await errands.goLive(seller);
  errands.assertTermsInForce(seller, { ...TERMS, ...PRODUCT_TERM });
  await errands.sayAndBeHeard(seller, 0);
  await sees(MARKED_SALE[0]!.source);
  await sees(MARKED_SALE[0]!.translation);
});

step('comments arrive in Chinese, one is answered by itself, and the prepared answer is at hand', async () => {
  // A comment can only arrive once the application has dialled the relay.
  await until(() => chatRelay.dials.length > 0);
  chatRelay.say('giá bao nhiêu?', 'Lan');
  chatRelay.say('love this jacket', 'Amy');
  await sees('多少钱？');
  await sees('很喜欢这件外套');
  await until(() => chatRelay.posted.length > 0);
  const text = 'Vui lòng xem trang phát trực tiếp và lời giải thích của người bán';
  // Compares the whole list, so an answer to Amy's praise as well as to Lan's question would fail
  // here.
  assert.deepEqual(chatRelay.posted, [{ channel: 'shop.one', text }]);
  await picture('comments');
  await press('常见问答', '多久发货');
  await sees('下单后 48 小时内发货');
  await hands.dismiss(main());
});

step('a correction is in force for the next sentence', async () => {
  // Taken before the term is saved, because afterwards `connection()` may already return the
  // successor.
  const uncorrected = connection();
  await press('译得不对？加个专用词');
  assert.equal(await field('原文词或原话').inputValue(), MARKED_SALE[0]!.source);
  await write('原文词或原话', '青松保温杯');
  await write('已确认的译法', 'Evergreen flask');
  await press('保存');
  await main().getByRole('dialog').waitFor({ state: 'detached' });
  // Speaking sooner could send the sentence to the connection that does not know the correction.
  await until(() => uncorrected.closed);
  await errands.sayAndBeHeard(seller, 1);
  errands.assertTermsInForce(seller, { ...TERMS, ...PRODUCT_TERM, ...CORRECTION });
});

step('what is said in a pause is not translated', async () => {
  await press('暂停翻译');
  await sees('现在说的话不会翻译');
  // Were this translated, the summary would later count 8 sentences instead of 7.
  await speak(0);
  await press('继续翻译');
  await sees('同传翻译中');
  await errands.sayAndBeHeard(seller, 2);
});

step('the seller answers a question in writing', async () => {
  chatRelay.say('combien', 'Léa');
  await errands.inSupportMode(seller, async () => {
    await hands.press(main().locator('#public-chat-feed .chat-card', { hasText: '多少钱' }));
    await unfold('手工文字回复');
    await hands.write(main().getByRole('textbox', { name: '中文回复' }), '今天只要 79 元');
    await press('翻译并预览');
    await hands.tick(field('必须人工复核'));
    await picture('reply');
    await press('确认发送到公屏');
    await sees('未选择；');
  });
  // Skips the automatic answer to Lan. The rest must be this one reply, so a late or additional
  // automatic answer fails too.
  assert.deepEqual(chatRelay.posted.slice(1), [{ channel: 'shop.one', text: '[French] 今天只要 79 元' }]);
  // The relay sends both answers back as comments, and these echoes are not shown.
  assert.deepEqual(await main().locator('.tf-comment p').allTextContents(), ['多少钱？', '很喜欢这件外套', '多少钱']);
});

step('three sentences are spoken while the provider is away, and none is missing', async () => {
  // The refusals are queued before the drop, or the first redial could succeed and end the outage
  // at once.
  qwen.faults.push(...errands.refusals());
  connection().strike({ kind: 'drop' });
  await sees('正在恢复连接');
  for (const sentence of [0, 1, 0]) await speak(sentence);
  await picture('outage');
  // Both listeners start while the provider is still away, so that they cannot miss the first
  // sentence after the recovery.
  const cable = await listen(audio);
  const overlay = await readAlong(desktop.screen, await seller.window('overlay'));
  qwen.faults.length = 0;
  await Promise.all([sees('已恢复，翻译继续'), overlay.showed(5), cable.carried(3, 4, 5)]);
  errands.assertTermsInForce(seller, CORRECTION);
});

step('a stop in the middle of a sentence still finishes it, and ends on the summary', async () => {
  const cable = await listen(audio);
  // Not awaited yet: the stop has to fall while the recording is still playing.
  const speaking = speak(2);
  // The first two characters on screen show that the sentence has begun to be recognised.
  await sees(MARKED_SALE[6]!.source.slice(0, 2));
  await press('结束翻译');
  await Promise.all([cable.carried(6), speaking]);
  // Three sentences before the outage, three during it and the interrupted one make 7. The outage
  // is the single recovery; the new connection after the correction does not count as one.
  assert.deepEqual(await errands.summaryFigures(seller), ['7 句', '1 次', '0 次']);
  await picture('summary');
  await microphoneReleased(seller);
  await until(() => connection().closed);
});

step('the history holds every sentence once, and so does its export', async () => {
  const said = MARKED_SALE.slice(0, 7);
  await press('查看翻译记录', /7 段译文/);
  await errands.readTranscript(seller, [...said.keys()]);
  await picture('history');
  const path = join(desktop.folder, '今晚.txt');
  await press('导出文字');
  await seller.saveAs(path);
  await sees('已导出。');
  const exported = readFileSync(path, 'utf8');
  for (const text of said.flatMap(({ source, translation }) => [source, translation]))
    assert.equal(exported.split(text).length, 2, `${text} in ${exported}`);
});

step('a problem report reaches support', async () => {
  await press('我的', '一键发送问题报告');
  await sees('问题报告已提交');
  assert.equal(membership.state.tickets.length, 1);
});

step('after a quit, the next start remembers everything', async () => {
  await seller.quit();
  await seller.launch();
  await button(`译音输出 · ${DEVICE_LABELS.cable}`).waitFor();
  await sees('已确认直播软件收到译音');
  await sees('公屏翻译 · 已开启');
  await picture('second-start');
  await press('我的');
  await sees('137****5678');
  await press('设置', '常见问答');
  await sees('多久发货');
  await press('专用词');
  await sees('→ live stream');
  // The correction made during the sale waits for this confirmation before it becomes a lasting
  // term, which the check after the start relies on.
  await press('确认加入');
  await sees('没有待确认的专用词');
  // Start would check the microphone too, but whether it then goes on depends on how soon the seller speaks.
  await press('汀帆同传', '重新检测');
  await sees('请对着麦克风说句话');
  await picture('microphone-check');
  await speak(0);
  await errands.goLive(seller);
  // `PRODUCT_TERM` is not asked for here. The check only finds terms that must be present and says
  // nothing about others.
  errands.assertTermsInForce(seller, { ...TERMS, ...CORRECTION });
  await errands.sayAndBeHeard(seller, 7);
  await press('结束翻译', '查看翻译记录');
  await sees('共 2 场');
});

step("the first evening's transcript is deleted", async () => {
  // Lists the folder afresh at each call, with subfolders, as one string to search for the id.
  const files = () => readdirSync(join(desktop.userData, 'translation-history'), { recursive: true }).join();
  // Only the first evening has 7 translations, the second has 1, so the label picks the right
  // record. The id must be read while its button still exists.
  const id = (await button(/7 段译文/).getAttribute('data-focus-key'))!.replace('record-', '');
  // Proves that the id appears in the file names; otherwise its absence after the deletion would
  // mean nothing.
  assert.ok(files().includes(id));
  await press(/7 段译文/, '删除本场记录', '删除');
  await sees('共 1 场');
  assert.ok(!files().includes(id));
  await seller.quit();
});
