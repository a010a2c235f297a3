/*
 * Runs startMessage over a table of starts and matches each Chinese text against a pattern. A row
 * holds changed settings, changed facts and the pattern, and is laid over one usual successful
 * start, so it names only what differs.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { ProductContribution } from '../../../src/shared/memory/session-memory-types.ts';
import { planWith, QWEN } from '../testing/session-rig.ts';
import { startMessage, type StartedFacts } from './start-message.ts';

const { settings } = planWith(QWEN);
const chat = (autoReplyEnabled: boolean) => ({
  publicChat: { ...settings.publicChat, enabled: true, autoReplyEnabled },
});
/**
 * The cast lets the fixture carry just the three product fields that the message reads.
 */
const productKnowledge = { applied: true, termCount: 2, productName: '保温杯' } as ProductContribution;

const cases: [Partial<Settings>, Partial<StartedFacts>, RegExp][] = [
  [{}, {}, /^本场由会员手动选择千问.*“模型原生声音”。千问直接.*已载入 3 条本场参考译法。当前只做本机.*完成验收。$/],
  [{ provider: 'volcengine' }, {}, /选择豆包.*“温柔型”。实时翻译稳定句段/],
  [{ apiSource: 'platform' }, { hostedAudio: true }, /^本场使用已确认报价.*计费。.*“模型原生声音”/],
  [{ apiSource: 'platform' }, { free: true }, /^本场使用平台接口，公测期间免费使用。/],
  [{ apiSource: 'platform' }, { styleLabel: undefined }, /“自然型”/],
  [{ liveMixEnabled: true }, {}, /混合输出；/],
  [{ outputMode: 'original', liveMixEnabled: true }, {}, /^本场不调用语音翻译厂商。已进入仅原声状态/],
  [{}, { memory: { appliedCount: 3, productKnowledge } }, /参考译法。 其中 2 条来自本场已确认商品“保温杯”/],
  [chat(true), {}, /完成验收。 公屏是独立链路.*会自动直发/],
  [chat(false), { outcome: 'recovering' }, /后台重连.*安全停止页面。 公屏是独立链路.*自动回复已关闭/],
];
for (const [changes, facts, expected] of cases)
  test(`the start message matches ${expected.source}`, () => {
    const usual = {
      outcome: 'ready',
      memory: { appliedCount: 3 },
      free: false,
      hostedAudio: false,
      styleLabel: '温柔型',
    } as const;
    // The row's facts are spread last and replace whole values. Memory is not merged, which is why
    // the product row has to repeat appliedCount 3.
    assert.match(startMessage({ ...usual, settings: { ...settings, ...changes }, ...facts }), expected);
  });
