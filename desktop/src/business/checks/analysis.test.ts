/*
 * These tests fix which findings stop a translation from being spoken and which only ask for a
 * review. They start with the risk scan of one text, go on to the analysis of a pair of texts, and
 * end with market rules added on top. The tables hold an input and its expected verdict, and each
 * row becomes a test of its own. The rule tests use a real store filled in steps, then a stub that
 * returns malformed answers. Two tests also look through the serialized result for words that must
 * not leave the checks.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SpeechGate } from '../../shared/business/translation-analysis.ts';
import { hostileTexts, randomTexts } from '../testing/hostile-texts.ts';
import { approved, importRules, openLibrary, rule } from '../testing/rules.ts';
import { buildBusinessTranslationAnalysis as analyze } from './base-analysis.ts';
import { buildPolicyAwareBusinessAnalysis } from './policy-aware-business-analysis.ts';
import { scanBusinessRisk } from './risk-scan.ts';

const codes = (items: SpeechGate['reasons' | 'warnings']) => items.map(({ code }) => code);

/**
 * Each row lists the expected matches, one inner list per reason and in the order of the reasons.
 * The second row shows that terms are found inside longer words: "Never" in "Nevertheless" and
 * "cure" in "secure". In the fourth, the word and ten digits offer eleven matches, but only ten
 * are expected, so the last digit is missing.
 */
const scans = [
  ['全网最低价，只要99元', 'high', [['99元', '9'], ['全网最低']]],
  ['Nevertheless secure', 'high', [['Never'], ['cure']]],
  ['¥29.9, ships today', 'medium', [['¥2', '2', '9'], ['ships today']]],
  ['price 0123456789', 'medium', [['price', ...Array.from('012345678')]]],
  ['９９ 好看', 'none', []],
] as const;
for (const [text, severity, matches] of scans)
  test(`scans ${text}`, () => {
    const scan = scanBusinessRisk(text);
    assert.equal(scan.severity, severity);
    assert.deepEqual(
      scan.reasons.map((reason) => reason.matches),
      matches,
    );
  });

/**
 * The third value is the negation status, the fourth the codes that block. A status of review does
 * not settle the gate by itself: "我们不退" against "We will refund" is blocked as unverified, while
 * "好的" against "OK" is let through with the same status. The last row expects its code twice, as
 * two findings of the same kind are listed separately.
 */
const gates: [source: string, translation: string, negation: string, blockedBy: string[], language?: string][] = [
  ['这款不防水', 'This one is waterproof', 'failed', ['negation-consistency-failed']],
  ['这款不防水', 'It isn’t waterproof', 'passed', []],
  ['现在有货', 'It is in stock now', 'passed', []],
  ['没问题', 'No problem', 'passed', []],
  ['我们不退', 'We will refund', 'review', ['negation-consistency-unverified']],
  ['OK', 'not OK', 'review', ['negation-consistency-unverified']],
  ['好的', 'OK', 'review', []],
  ['这款不防水', '防水です', 'review', [], 'ja'],
  ['价格是 29.9 元', 'The price is ¥29.9', 'passed', ['numeric-consistency-failed']],
  ['5 公斤', '5kg', 'review', ['numeric-consistency-unverified']],
  ['买 3 送 1', 'Buy 1, get 3', 'review', ['numeric-consistency-unverified']],
  ['5 公斤', '5 Kilo', 'review', [], 'de'],
  ['保证美白', 'Nice', 'review', ['high-risk-business-item', 'high-risk-business-item']],
];
for (const [source, translation, negation, blockedBy, targetLanguage] of gates)
  test(`${source} / ${translation} is ${blockedBy.length > 0 ? 'blocked' : 'let through'}`, () => {
    // Rows without a fifth value pass undefined, which exercises the default language.
    const analysis = analyze(source, translation, { targetLanguage });
    assert.equal(analysis.negation.status, negation);
    assert.deepEqual(codes(analysis.speechGate.reasons), blockedBy);
    // The flag and `warningOnly` must agree with the list of reasons: one reason is enough to
    // block, and without any the gate may only warn.
    assert.equal(analysis.automaticBlockApplied, blockedBy.length > 0);
    assert.equal(analysis.speechGate.warningOnly, blockedBy.length === 0);
  });

test('names every reversed concept, and quotes neither text', () => {
  const analysis = analyze('不防水，不包邮，X777 保证', 'Waterproof, free shipping, X777');
  // Delivery is named before waterproofing although the source mentions them the other way round,
  // so the order does not follow the text.
  assert.equal(analysis.negation.reasons[0]?.message, '发货或配送、防水能力的肯定/否定方向在源文与译文中明确相反。');
  // The quotation marks in the pattern belong to the JSON. They forbid the term as a complete
  // string value, not as part of a longer message.
  assert.doesNotMatch(JSON.stringify(analysis), /777|"保证"|free shipping/);
});

test('random and hostile texts get a verdict; only a blank or overlong one is refused', () => {
  // Each text is compared with itself, so its numbers cannot disagree. The status may ask for a
  // review but must not be a failure. Blank texts are skipped because they raise an error, which
  // is tested below.
  for (const text of [...randomTexts(2000), ...hostileTexts(300)])
    if (text.trim()) assert.notEqual(analyze(text, text).numeric.status, 'failed', text);
  assert.throws(() => analyze(' ', 'a'), { message: '数值一致性检查文本不能为空' });
  // The two limits show the order of the checks. A text of 5,001 characters passes the numeric
  // check and is refused by the risk scan; one of 10,001 is already refused by the numeric check.
  assert.throws(() => analyze('好', 'a'.repeat(5001)), { message: '待扫描话术不能超过 5000 个字符' });
  assert.throws(() => analyze('好', 'a'.repeat(10_001)), { message: '数值一致性检查文本不能超过 10000 个字符' });
});

const reply = { sourceText: '是两件', translatedText: 'It is two pieces', market: 'US', targetLanguage: 'en' };

test('approved rules decide the gate by their risk, and the reviewer stays unnamed', (t) => {
  const { store: ruleStore } = openLibrary(t);
  const check = (difference = {}) => buildPolicyAwareBusinessAnalysis({ ruleStore, ...reply, ...difference });
  // With no rules imported yet, silence is not a pass. Each of the two texts brings its own
  // warning.
  assert.deepEqual(codes(check().speechGate.warnings), ['market-compliance-unknown', 'market-compliance-unknown']);

  // The reply contains "two", the term of the rule without approval. The gate must still pass
  // afterwards, which shows that such a rule has no effect.
  importRules(ruleStore, 'one', [
    rule('miracle', approved),
    rule('unapproved', { terms: ['two'] }),
    rule('lucky', { ...approved, language: 'und', terms: ['开光'], riskLevel: 'medium' }),
  ]);
  assert.partialDeepStrictEqual(check().speechGate, { status: 'passed', requiresReview: false });
  // A medium risk in the source gives a warning and a request for review, where the high risk
  // below blocks.
  assert.equal(
    check({ sourceText: '是两件开光的' }).speechGate.warnings[0]?.message,
    '源文命中中风险市场规则，仅提示人工复核。',
  );

  // The capitals show that the rule matches regardless of case. The source has no match of its own
  // and is still reported as such.
  const blocked = check({ translatedText: 'It is two pieces, a MIRACLE' });
  assert.partialDeepStrictEqual(blocked, {
    speechGate: {
      status: 'blocked',
      reasons: [{ code: 'high-risk-approved-market-rule', scope: 'translation', ruleId: 'rule_miracle' }],
    },
    marketCompliance: { overallOutcome: 'flagged', overallRisk: 'high', noMatchScopes: ['source'] },
  });
  assert.doesNotMatch(JSON.stringify(blocked), /李经理/);
  // The malformed market must come back as an unknown result with a reason, not as an error that
  // would cost the caller the other checks.
  assert.equal(check({ market: 'u s' }).marketCompliance.source.unknownReason, 'rule-store-error');
});

/**
 * What a broken library might return: nothing, an outcome outside the known ones, and matches with
 * an odd version or risk level. None of them may pass as clean or block.
 */
const oddAnswers = [
  [null, 'invalid-rule-store-result'],
  [{ outcome: 'fine' }, 'unspecified-unknown'],
  [{ outcome: 'flagged', matches: [{ ruleId: 'rule_a', version: 0, riskLevel: 'high' }] }, 'invalid-flagged-result'],
  [
    { outcome: 'flagged', matches: [{ ruleId: 'rule_a', version: 1, riskLevel: 'HIGH' }] },
    'market-rule-approval-unverified',
  ],
] as const;
for (const [answer, expected] of oddAnswers)
  test(`an odd answer of the library only warns: ${expected}`, () => {
    const { speechGate } = buildPolicyAwareBusinessAnalysis({ ruleStore: { check: () => answer }, ...reply });
    assert.equal(speechGate.status, 'review');
    // The reason is compared if the warning carries one, otherwise the code, so the second column
    // of the table may hold either.
    assert.equal(speechGate.warnings[0]?.unknownReason ?? speechGate.warnings[0]?.code, expected);
  });
