// Saves ever newer versions of one rule until it is killed, and prints the revision of each finished change.
import { writeSync } from 'node:fs';
import { createMarketComplianceRuleStore } from '../../desktop/src/business/market-rules/market-compliance-rules.ts';
import { byWang, rule } from '../../desktop/src/business/testing/rules.ts';

const store = createMarketComplianceRuleStore({ filePath: process.argv[2]! });
for (let version = store.load().state.revision + 1; ; version++)
  writeSync(1, `${store.upsertRule(rule('aaa', { version }), byWang).state.revision}\n`);
