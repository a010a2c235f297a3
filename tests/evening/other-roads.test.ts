// The evening again, short, on every other road: the platform, and an own key for each provider, in each output mode.
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { readJson } from '../../desktop/src/base/durable-json.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { mandarinSentences } from '../fixtures/speech/mandarin.ts';
import { watchTexts } from '../harness/ready-seller.ts';
import { heard, microphoneReleased } from '../live/sale.ts';
import { listen, MARKED_SALE } from './audience.ts';
import * as errands from './errands.ts';
import { seatSeller } from './seller.ts';

const seller = await seatSeller('keyboard');
const { step, press, write, sees, speak, hands, button, field, main, audio, picture } = seller;
const { qwen, volcengineAst, seedTts, membership } = seller.standIns;
const OLD_QWEN_ADDRESS = 'wss://dashscope.aliyuncs.com/api-ws/v1/realtime';
const dials = () => [qwen, volcengineAst, seedTts].flatMap(({ connections }) => connections);

/** The seller's own voice reaches the cable only through the mix, which stays on once it is saved. */
async function chooseOutputMode(mode: string, ownVoice?: 'mixed' | 'left out'): Promise<void> {
  await press('设置', '声音');
  if (ownVoice) await hands.tick(field('把我的原声也混入输出'));
  if (ownVoice === 'mixed') await hands.turnUp(field('原声比例'));
  await hands.tick(main().getByRole('radio', { name: mode }));
  await errands.saveSettings(seller);
}

async function nothingIsLeftRunning(): Promise<void> {
  await microphoneReleased(seller);
  // A refused dial never opened, so it is never closed.
  await until(() => dials().every(({ closed, frames }) => closed || frames.length === 0));
}

/** Ends the session, and finds just these sentences in its transcript. */
async function stopAndReadBack(...sentences: number[]): Promise<void> {
  await press('结束翻译');
  const [count] = await errands.summaryFigures(seller);
  await nothingIsLeftRunning();
  await press('查看翻译记录');
  await hands.press(button(/段译文/).first());
  // The transcript first: it tells a sentence that came twice from one that a hole in the sound has cut in two.
  await errands.readTranscript(seller, sentences);
  assert.equal(count, `${sentences.length} 句`);
  await press('汀帆同传', '返回直播台');
}

async function subtitlesOnly(sentence: number): Promise<void> {
  await errands.inSupportMode(seller, () => chooseOutputMode('只要字幕'));
  const cable = await listen(audio);
  await errands.goLive(seller);
  await errands.sayAndBeRead(seller, sentence);
  await stopAndReadBack(sentence);
  await cable.carriedNoTranslation();
}

/** The cable carries the seller's own voice, and no provider is called. */
async function originalOnly(ownVoice?: 'mixed'): Promise<void> {
  await errands.inSupportMode(seller, () => chooseOutputMode('仅原声', ownVoice));
  const dialsBefore = dials().length;
  const microphoneCard = await watchTexts(main(), '#mic-summary');
  await errands.goLive(seller);
  assert.ok((await microphoneCard()).includes('可以开始讲话'));
  const cable = await audio.recordCable();
  await Promise.all([speak(0), heard(cable, mandarinSentences[0]!)]);
  await picture('original');
  await cable.stop();
  await press('结束翻译', '返回直播台');
  await nothingIsLeftRunning();
  assert.equal(dials().length, dialsBefore);
}

async function saleInTheWorkbench(): Promise<void> {
  const { source, translation } = MARKED_SALE[2]!;
  await press('完成并返回', '开始直播翻译');
  await sees('真实同传中');
  await errands.sayAndBeHeard(seller, 2);
  assert.deepEqual(await main().locator('.sentence-row:visible').allTextContents(), [source + translation]);
  await seller.unfold('纠正这句');
  await write('原话里的词', '青松保温杯');
  await write('正确译法', 'Evergreen flask');
  await press('本场改用此译法');
  await sees('新会话已就绪');

  await press('暂停翻译');
  await sees('翻译已暂停');
  await nothingIsLeftRunning();
  await press('继续翻译');
  await sees('真实同传中');
  errands.assertTermsInForce(seller, { 青松保温杯: 'Evergreen flask' });

  await press('停止直播翻译', '确定');
  await sees('翻译 1 句');
  await press('完成并返回');
  await sees('1 条非高风险纠错已放入“设置”的“专用词”，等你确认。');
  await nothingIsLeftRunning();
}

step('a new seller is ready', async () => {
  await seller.launch({ agree: true });
  await errands.register(seller);
  await errands.prepareSound(seller);
  await press('我已听到译音');
  await errands.chooseCable(seller);
});

step('the platform: the price is confirmed, a dropped connection returns, and the session is settled', async () => {
  await press('开始翻译');
  await seller.answerDialog('开始同传');
  await button('结束翻译').waitFor();
  await errands.sayAndBeHeard(seller, 0);
  assert.equal(qwen.connections.length, 1);
  qwen.faults.push({ kind: 'drop-opening' });
  qwen.connections[0]!.strike({ kind: 'close', code: 1011 });
  await sees('已恢复，翻译继续');
  await errands.sayAndBeHeard(seller, 1);
  await stopAndReadBack(0, 1);

  const { active, reports } = membership.state.platformSessions[0]!;
  assert.equal(active, false);
  assert.equal(reports.at(-1)?.final, true);
  assert.ok(Object.values(reports.at(-1)!.usage).some((amount) => Number(amount) > 0));
});

step('the platform, original voice only', () => originalOnly('mixed'));

step('Qwen with its voice, in the workbench: a correction outlasts a pause, which frees the microphone', async () => {
  await errands.inSupportMode(seller, async () => {
    await errands.enterOwnKey(seller, '千问');
    // A pause would leave it in the mix, and need the microphone.
    await chooseOutputMode('译音和字幕', 'left out');
    await saleInTheWorkbench();
  });
  await press('返回直播台');
});

step('Qwen, subtitles only, at its old address', async () => {
  await errands.inSupportMode(seller, async () => {
    await press('设置', '翻译服务');
    // The form is filled before it is shown.
    await field('业务空间 ID').waitFor();
    // No screen shows this field, but settings from earlier versions may hold it.
    await main()
      .locator('#qwen-ws-url')
      .evaluate((field: HTMLInputElement, address) => void (field.value = address), OLD_QWEN_ADDRESS);
    await errands.saveSettings(seller);
  });
  await subtitlesOnly(3);
  assert.equal(qwen.connections.at(-1)!.url.origin, new URL(OLD_QWEN_ADDRESS).origin);
  const metrics = readJson(join(seller.desktop.userData, 'session-metrics-latest.json'), null);
  assert.partialDeepStrictEqual(metrics, { snapshot: { audio: { translationSocketCloseEvents: 1 } } });
});

step('Qwen, original voice only', () => originalOnly('mixed'));

step('Volcengine with its voice: while that is away the subtitles go on, and it returns by itself', async () => {
  // From the hidden workbench: on a busy machine another warning takes the place of the shell's banner.
  const state = (text: string) => main().locator('#header-runtime', { hasText: text }).waitFor({ state: 'attached' });
  await errands.inSupportMode(seller, async () => {
    await errands.enterOwnKey(seller, '豆包');
    await chooseOutputMode('译音和字幕');
  });
  await press('设置', '千问', '豆包');
  await main().getByRole('dialog').waitFor({ state: 'detached' });
  await press('汀帆同传');
  await errands.goLive(seller);
  const dialsAtStart = volcengineAst.connections.length;
  await errands.sayAndBeHeard(seller, 0);

  seedTts.faults.push(...errands.refusals());
  seedTts.connections.at(-1)!.strike({ kind: 'drop' });
  await errands.sayAndBeRead(seller, 1);
  await state('直播继续 · 译音');
  await picture('voice-away');
  seedTts.faults.length = 0;
  await state('真实同传中');
  await errands.sayAndBeHeard(seller, 2);
  await stopAndReadBack(0, 1, 2);
  assert.equal(volcengineAst.connections.length, dialsAtStart);
});

step('Volcengine, subtitles only', () => subtitlesOnly(3));
step('Volcengine, original voice only', () => originalOnly());
