// A seller's whole evening on an own Qwen key, in the real application. The tests are its stages, in order.
import assert from 'node:assert/strict';
import { after, afterEach, test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { startReadySeller } from '../harness/ready-seller.ts';
import { heard, listed, microphoneReleased, SALE, sayAndHear } from './sale.ts';

/**
 * Given the file's own `after` in place of a test's context, the seller lives until all the tests
 * are over. Each test needs the session as the one before left it.
 */
const seller = await startReadySeller({ after });
const { shows, told, press } = seller;
const { qwen } = seller.standIns;
/**
 * A function, because a correction, a resume or a drop brings a new connection, and the checks
 * mean the latest.
 */
const connection = () => qwen.connections.at(-1)!;
const sessionUpdate = () => JSON.stringify(connection().requests[0]);
afterEach(() => assert.deepEqual(seller.pageErrors, []));

test("spoken Mandarin comes out as the model's voice on the cable, a subtitle and a history row", async () => {
  await seller.prepare('qwen');
  await press('show-overlay-button');
  await seller.start();
  await sayAndHear(seller, SALE[0]!);
  await listed(seller, SALE.slice(0, 1));
});

test('a corrected term is in the next connection', async () => {
  // Shows that the term is absent at first, so finding it below proves that the correction brought
  // it.
  assert.doesNotMatch(sessionUpdate(), /Evergreen flask/);
  await seller.type('live-correction-source', '青松保温杯');
  await seller.type('live-correction-target', 'Evergreen flask');
  // It is refused until the seller has been quiet for a moment.
  await until(async () => {
    await press('live-correction-button');
    await shows('#live-correction-button:enabled');
    return (await seller.textOf('#live-correction-state')).startsWith('新会话已就绪');
  });
  assert.match(sessionUpdate(), /"青松保温杯":"Evergreen flask"/);
});

test('a pause frees the microphone and the provider, and the resume keeps the correction', async () => {
  await press('pause-translation-button');
  await shows('#session-summary', '翻译已暂停');
  await microphoneReleased(seller);
  // This includes the connection that the correction replaced, not just the latest.
  await until(() => qwen.connections.every(({ closed }) => closed));
  await press('pause-translation-button');
  await told('翻译已继续');
  // The latest connection is open again, so the next check reads the request of the resumed
  // session and not of the paused one.
  assert.equal(connection().closed, null);
  assert.match(sessionUpdate(), /Evergreen flask/);
});

test('what is said while the provider is away is translated when it is back', async () => {
  const refusals = Array.from({ length: 20 }, () => ({ kind: 'refuse', status: 503 }) as const);
  // The refusals are queued before the drop, so that even the first attempt to reconnect meets
  // one. Twenty are meant to outlast the sentence; the rest are thrown away below.
  qwen.faults.push(...refusals);
  connection().strike({ kind: 'drop' });
  await told('正在恢复翻译连接');
  await seller.say(1);
  // The recording starts while the provider is still away, so the second sentence is on it from
  // its beginning.
  const cable = await seller.audio.recordCable();
  // From here on the next attempt is accepted. The `online` event then tells the page what a
  // browser reports when the network returns.
  qwen.faults.length = 0;
  await seller.main.evaluate(() => window.dispatchEvent(new Event('online')));
  await told('翻译连接已恢复，暂存音频按顺序继续发送。');
  await listed(seller, SALE.slice(0, 2));
  await heard(cable, SALE[1]!);
  await cable.stop();
});

test('a stop in the middle of a sentence still finishes and saves it, and ends on the summary', async () => {
  const cable = await seller.audio.recordCable();
  await press('stop-button');
  // Not awaited, because the stop has to be confirmed while the sentence is still being spoken.
  const speaking = seller.say(2);
  // Two characters of the source on the screen prove that the sentence has begun to arrive.
  await shows('#source-text', SALE[2]!.source.slice(0, 2));
  await seller.main.getByRole('button', { name: '确定', exact: true }).click();
  await shows('#session-summary', '已安全停止');
  await heard(cable, SALE[2]!);
  await Promise.all([cable.stop(), speaking]);
  await microphoneReleased(seller);
  await until(() => connection().closed);

  await told('1 条非高风险纠错已放入“待我确认”。');
  await shows('#session-end-counts', '翻译 3 句');
  // The record counts as saved once it has an end; until then the search is repeated.
  const saved = await until(async () => (await seller.ask('listTranslationHistory')).find(({ endedAt }) => endedAt));
  const { entries } = await seller.ask('getTranslationHistory', saved.id);
  // One record holds all three sentences in order, across the correction, the pause and the lost
  // connection. Source texts and unfinished translations are filtered out.
  assert.deepEqual(
    entries.filter(({ kind, final }) => kind === 'translation' && final).map(({ text }) => text),
    SALE.slice(0, 3).map(({ translation }) => translation),
  );
});
