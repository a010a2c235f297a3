// What the business assistant costs the host, and how many right and wrong translations its checks block.
import { readFileSync, statSync } from 'node:fs';
import { inRepository } from '../../../desktop/scripts/repository.ts';
import { createBusinessAssistant } from '../../../desktop/src/business/assistant/business-assistant.ts';
import { businessAssistantDashboard } from '../../../desktop/src/business/assistant/dashboard.ts';
import { createBusinessAnalysis } from '../../../desktop/src/business/checks/final-analysis.ts';
import { marketComplianceSnapshot } from '../../../desktop/src/business/market-rules/snapshot.ts';
import { hostileTexts } from '../../../desktop/src/business/testing/hostile-texts.ts';
import { approved, importRules, openLibrary, rule } from '../../../desktop/src/business/testing/rules.ts';
import { containsSecretMaterial } from '../../../desktop/src/product-knowledge/entry/secret-material.ts';
import { addApproved, numberedProduct, openStore } from '../../../desktop/src/product-knowledge/testing/products.ts';
import { median, msOf, report } from '../figures.ts';

/**
 * Both stores register their clean-up here and so stay open until the process exits. Handlers of
 * that event can only do synchronous work.
 */
const untilExit = { after: (cleanUp: () => void) => void process.once('exit', cleanUp) };
const numbersBelow = (length: number) => Array.from({ length }, (_, number) => number);
/**
 * The median keeps a slow first run or a single pause out of the figure. An odd number of rounds
 * has one in the middle.
 */
const medianMs = (run: () => unknown, rounds = 51) => median(numbersBelow(rounds).map(() => msOf(run)));

const { store: products } = openStore(untilExit);
/**
 * These twenty categories are the ones that the comments below ask about, so every product has a
 * phrase for every frequent question.
 */
const outwardPhrases = numbersBelow(20).map((topic) => ({
  category: `topic${topic}`,
  language: 'zh',
  text: '到手 59 元',
}));
const productIds = numbersBelow(500).map((number) =>
  addApproved(products, { ...numberedProduct(number, 20), outwardPhrases }),
);
products.switchCurrentProduct(productIds[0]);

const assistant = createBusinessAssistant();
const COMMENTS = 100_000;
/**
 * Each comment has its own id, and id % 20 spreads them evenly: 100,000 comments make 5,000 for
 * each topic.
 */
const floodMs = msOf(() => {
  for (const id of numbersBelow(COMMENTS))
    assistant.ingestComment({ sourceMessageId: id, text: `how much is this one ${id}`, category: `topic${id % 20}` });
});
// COMMENTS / floodMs is a rate per millisecond. A flood of 500 ms would give 200, reported as
// 200,000 a second.
report('comments ingested', (COMMENTS / floodMs) * 1000, 'a second');
const dashboardPorts = { assistant, products: { ...products, containsSecretMaterial } };
report(
  'dashboard, 20 frequent questions over 500 products',
  medianMs(() => businessAssistantDashboard(dashboardPorts)),
  'ms',
);

const { store: ruleStore, filePath } = openLibrary(untilExit);
// Five packs of 200 rules make the 1,000 rules that the reports name. With twelve terms each,
// which differ by pack, rule and term, a reply is checked against 12,000 terms.
for (const pack of numbersBelow(5)) {
  const terms = (number: number) => numbersBelow(12).map((term) => `claim ${pack} ${number} ${term}`);
  const rules = numbersBelow(200).map((number) =>
    rule(`p${pack}_${number}`, { ...approved, language: 'und', terms: terms(number) }),
  );
  importRules(ruleStore, `bench${pack}`, rules);
}
const { buildBusinessTranslationAnalysis: analyze } = createBusinessAnalysis({
  ruleStore,
  resolveProductReference: products.resolveProductReference,
  settings: () => ({ businessMarket: 'us', targetLanguage: 'en' }),
  sessionLanguage: () => undefined,
});
/**
 * padEnd repeats each sentence and cuts it off at exactly 150 characters, so the last repetition
 * can be incomplete.
 */
const reply = [
  ''.padEnd(150, '这款是 59 元，不含电池。'),
  ''.padEnd(150, 'It is 59 yuan, without batteries. '),
] as const;
// This must come before the repeated measurement below, and is timed once: only the first analysis
// after the import meets a changed library, and a median would hide its cost.
report(
  'a reply against 1,000 approved rules, the first after a change',
  msOf(() => analyze(...reply)),
  'ms',
);
report(
  'a reply against 1,000 approved rules',
  medianMs(() => analyze(...reply)),
  'ms',
);
report(
  `snapshot of that library, ${Math.round(statSync(filePath).size / 1024)} KiB`,
  medianMs(() => marketComplianceSnapshot(ruleStore)),
  'ms',
);

/**
 * Three rounds for each text let the median drop one chance pause. The maximum over the texts then
 * keeps the worst of them.
 */
const slowestMs = (texts: string[], run: (text: string) => unknown) =>
  Math.max(...texts.map((text) => medianMs(() => run(text), 3)));
// The first argument is cut to 1,999 characters and closed with a #, which makes 2,000, while the
// second is the whole text.
report(
  'slowest hostile text, 2,000 and 5,000 characters, 1,000 rules',
  slowestMs(hostileTexts(5000), (text) => analyze(`${text.slice(0, 1999)}#`, text)),
  'ms',
);

/**
 * The first line of the file is skipped. In the others, column 0 holds the source sentence, 1 its
 * right translation and 2 a wrong one.
 */
const sentences = readFileSync(inRepository('tests/fixtures/live-sale-sentences.txt'), 'utf8')
  .trim()
  .split('\n')
  .slice(1)
  .map((line) => line.split(' | '));
for (const [column, kind] of [
  [1, 'right'],
  [2, 'wrong'],
] as const) {
  // The two counts read in opposite ways: a blocked right translation is a false alarm, a blocked
  // wrong one is a catch.
  const blocked = sentences.filter((row) => analyze(row[0]!, row[column]!).automaticBlockApplied);
  report(`${kind} translations blocked`, blocked.length, `of ${sentences.length}`);
}
