// One evening of a seller, through the bridge of a real host with a running session.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { approved, importRules, rule } from '../../desktop/src/business/testing/rules.ts';
import { reactToPublicChat } from '../../desktop/src/host/service-wiring/public-chat.ts';
import { addApproved, cup, pan } from '../../desktop/src/product-knowledge/testing/products.ts';
import type { PublicChatEvent } from '../../desktop/src/shared/public-chat/public-chat-events.ts';
import { sessionHost } from '../session-control/session-host.ts';

/**
 * Two phrases for one category that differ in language. The dashboard later suggests the Chinese
 * one.
 */
const outwardPhrases = [
  { category: 'price', language: 'en', text: 'It costs 59 yuan' },
  { category: 'price', language: 'zh-CN', text: '到手 59 元' },
];

test('comments become answered questions, bad replies are held back, and no text reaches the log', async (t) => {
  const { ask, host, services, start, records, platform } = await sessionHost(t, 'byok');
  addApproved(services.productKnowledgeStore, { ...cup, outwardPhrases });
  addApproved(services.productKnowledgeStore, pan);
  importRules(services.marketComplianceStore, 'demo', [rule('miracle', { ...approved, market: 'global' })]);
  await start();

  function threeViewersAsk(text: string, categoryId: string) {
    for (const viewer of 'abc') {
      // The viewer's letter goes in front of the text, so the three comments have different ids,
      // such as "ahow much is it" and "bhow much is it", and count as three messages.
      const event = { kind: 'chat', detail: { id: viewer + text, text, categoryId } } as PublicChatEvent;
      reactToPublicChat(host, services.businessAssistant, event);
    }
  }
  async function questions() {
    const { highFrequencyQuestions } = await ask('getBusinessAssistantDashboard', { market: 'us' });
    // Keyed by category, so the checks don't depend on the order of the questions.
    return Object.fromEntries(highFrequencyQuestions.map((question) => [question.category, question]));
  }
  const analyze = (sourceText: string, translatedText: string, provenance = 'public-chat-preview') =>
    ask('analyzeBusinessTranslation', { provenance, sourceText, translatedText });

  threeViewersAsk('how much is it', 'price');
  threeViewersAsk('when will it arrive', 'shipping');
  threeViewersAsk('cookie: what size?', 'size');
  // No product has been chosen yet and the store holds two, so the assistant asks the host to
  // confirm one and suggests no price.
  assert.match((await questions()).price!.suggestion.message, /请主播先确认商品/);
  assert.equal((await analyze('这个很轻', 'Very light')).speechGate.reasons[0]?.code, 'product-reference-ambiguous');
  // The same sentence, but from the live provider: the ambiguity is now a mere warning to review,
  // and nothing is blocked automatically.
  assert.partialDeepStrictEqual(await analyze('这个很轻', 'Very light', 'live-provider-event'), {
    automaticBlockApplied: false,
    speechGate: { status: 'review', warnings: [{ code: 'product-reference-ambiguous-warning' }] },
  });

  // From here on "这个" means the cup. The same three questions are read again without new comments.
  await ask('setCurrentProduct', { id: cup.id });
  assert.partialDeepStrictEqual(await questions(), {
    price: { suggestion: { status: 'approved-source', text: '到手 59 元', tone: { label: '美国市场' } } },
    shipping: { suggestion: { message: '当前商品没有这一类已审批话术，请主播人工回复。' } },
    size: { productResolution: { reason: 'question-text-refused' }, suggestion: { text: '' } },
  });
  // Three topics from three viewers each make nine, the refused one included.
  assert.equal((await ask('getBootstrap')).businessAssistant.windowMessageCount, 9);

  assert.equal((await analyze('这个很轻', 'Very light')).automaticBlockApplied, false);
  assert.partialDeepStrictEqual(await analyze('这个很神奇', 'A miracle cup'), {
    speechGate: { status: 'blocked', reasons: [{ ruleId: 'rule_miracle' }] },
    marketCompliance: { translation: { matches: [{ reason: '虚构的夸大宣传规则' }] } },
    productReference: { resolvedProductName: cup.name },
  });
  await assert.rejects(analyze('好', 'OK', 'typed'), /业务检查只接受/);
  await assert.rejects(analyze('好', ' '), /需要同时提供/);
  // One character over the limit of 2000. The much longer text below meets the limit of 8000 first
  // and so gets the other message.
  await assert.rejects(analyze('好'.repeat(2001), 'OK'), /待解析话术不能超过 2000/);
  await assert.rejects(analyze('好'.repeat(20_000), 'OK'), /源文不能超过 8000/);

  assert.deepEqual(await ask('speechRiskReminder', { text: '全网最低价' }), { shown: true });
  assert.ok(platform.window('reminder'));

  await ask('stopRuntime', {});
  // Stopping the session empties the questions.
  assert.deepEqual(await questions(), {});
  // Four analyses succeeded: two before the product was chosen and two after. The four refused
  // ones leave no record of a check.
  assert.equal((await records(/translation_checked/)).length, 4);
  // The pattern matches every record, so this searches the whole log for pieces of the comments,
  // translations, rules and phrases used above.
  assert.doesNotMatch(JSON.stringify(await records(/./)), /how much|cookie|miracle|很轻|神奇|夸大|到手|全网最低/);
});
