/*
 * These tests pin the two texts that the frame derives from a session's facts, the tuning line and
 * the correction panel's state, along with the cleaning of a corrected term. The first two are
 * table-driven: a base object describes a normal running session, and each row overrides a few of
 * its facts and gives the expected outcome. The functions under test take plain values, so no page
 * or session is needed. The expected texts contain default numbers, so a change to DEFAULT_TUNING
 * can fail them too.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_TUNING } from '../../session/session-policy.ts';
import { correctedTerm, correctionView, type CorrectionFacts } from './correction-view.ts';
import { liveTuningText, type TuningFacts } from './live-tuning.ts';

const running: TuningFacts = {
  liveRunning: true,
  liveStarting: false,
  liveStopRequested: false,
  runtimeSessionId: 'session-1',
  translationPaused: false,
  translationTuning: null,
  activeSessionSettings: { provider: 'qwen', outputMode: 'voice' },
  currentSession: { currentQwenSilenceDurationMs: 800 },
};
/**
 * The requested 500 ms differs on purpose from the 800 ms that the base session has confirmed,
 * which brings out the mismatch wording.
 */
const tuning = {
  ...DEFAULT_TUNING,
  revision: 7,
  qwenSilenceDurationMs: 500,
  qwenSpeechSegmentation: 'sentence',
} as const;
/**
 * The second string is just the beginning of the expected line, so rows may stop where the rest no
 * longer matters.
 */
const tunings: [Partial<TuningFacts>, string][] = [
  [
    {},
    '本场使用默认参数 · 停顿请求 800 ms（厂商已确认） · 短句播报（弱标点处 ≥ 4 词或 ≥ 18 字符）。后台改动在下次开播读取。',
  ],
  [
    { translationTuning: tuning },
    '本场测试参数 · 修订 7 · 停顿请求 500 ms（厂商实际 800 ms，与请求不一致） · 整句播报',
  ],
  [{ translationPaused: true }, '翻译已暂停 · 本场使用默认参数 · 停顿请求 800 ms（停顿未确认）'],
  [{ liveStopRequested: true }, '本场正在停止 · '],
  [{ liveStopRequested: true, liveRunning: false }, '未开播 · '],
  [{ liveStarting: true, liveRunning: false, runtimeSessionId: '' }, '正在读取本场参数 · '],
  [{ activeSessionSettings: { provider: 'volcengine', outputMode: 'voice' } }, '豆包 · 千问测试参数不适用。'],
  [{ activeSessionSettings: { provider: 'qwen', outputMode: 'original' } }, '仅原声 · '],
];
for (const [difference, start] of tunings)
  test(`the tuning line begins "${start}"`, () =>
    assert.equal(liveTuningText({ ...running, ...difference }).slice(0, start.length), start));

const correctable: CorrectionFacts = {
  running: true,
  translating: true,
  onPlatform: false,
  usesQwen: true,
  originalOnly: false,
};
/**
 * With translating false the correction is refused while the text still offers it, because the
 * text does not depend on that fact.
 */
const corrections: [Partial<CorrectionFacts>, boolean, RegExp][] = [
  [{}, true, /可一键换入/],
  [{ running: false }, false, /开播后可用/],
  [{ translating: false }, false, /可一键换入/],
  [{ onPlatform: true }, false, /平台接口请先停止/],
  [{ usesQwen: false }, false, /火山当前不支持/],
  [{ originalOnly: true }, false, /仅原声/],
];
for (const [difference, available, text] of corrections)
  test(`a correction is ${available ? 'offered' : 'not offered'} with ${JSON.stringify(difference)}`, () => {
    const view = correctionView({ ...correctable, ...difference });
    assert.equal(view.available, available);
    assert.match(view.stateText, text);
  });

test('a corrected word loses the marks of its sentence, but not those of a saved term', () => {
  // The saved term is 'Yahoo!', so 'yahoo!' counts as saved despite its case and keeps both its
  // mark and its typed spelling. Marks alone leave an empty term.
  for (const [typed, term] of [
    ['，青松保温杯。', '青松保温杯'],
    ['Hydra Flask?', 'Hydra Flask'],
    ['U.S.', 'U.S.'],
    ['yahoo!', 'yahoo!'],
    ['……', ''],
  ] as const)
    assert.equal(correctedTerm(typed, { 'Yahoo!': '雅虎' }), term);
});
