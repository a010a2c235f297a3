// The user's folder of a seller who is signed in and set up, with empty stores or with full ones.
import { join } from 'node:path';
import { signIn } from '../../desktop/src/membership/testing/member.ts';
import { createTranslationHistoryStore } from '../../desktop/src/memory/history/translation-history-store.ts';
import { MAX_MEMORY_CANDIDATES, MAX_MEMORY_ENTRIES, MAX_USAGE_EVENTS } from '../../desktop/src/memory/terms/limits.ts';
import { createMemoryStore } from '../../desktop/src/memory/terms/memory-store.ts';
import { fileOf, manyTerms, term } from '../../desktop/src/memory/terms/testing/opened-store.ts';
import { createProtectedStrings } from '../../desktop/src/platform/chromium/protected-strings.ts';
import { createProductKnowledgeStore } from '../../desktop/src/product-knowledge/store/product-knowledge.ts';
import { addApproved, numberedProduct } from '../../desktop/src/product-knowledge/testing/products.ts';
import { MAX_HISTORY_APPEND_ENTRIES } from '../../desktop/src/shared/memory/translation-history.ts';
import type { startMembershipService } from '../../stand-ins/membership/server.ts';
import type { TestDesktop } from '../harness/desktop.ts';
import { launchAccepted } from '../harness/started-application.ts';

type MembershipService = Awaited<ReturnType<typeof startMembershipService>>;

/** Neither store has a limit of its own. These are the largest import, and a sale on every day of a year. */
const PRODUCTS = { count: 500, facts: 20, factLength: 160 };
const TRANSCRIPTS = 365;
const TERMS_PER_SENTENCE = 8;

/**
 * The selector matches the button only while it is enabled, so waiting for it also waits until it
 * can be pressed.
 */
export const START_BUTTON = '.tf-home .tf-primary-action button:enabled';

function fillMemory(userData: string): void {
  const store = createMemoryStore({ filePath: join(userData, 'memory-v1.sqlite') });
  const terms = manyTerms(MAX_MEMORY_ENTRIES);
  store.importData(fileOf(terms));
  // The number goes into both wordings, so no two candidates are alike.
  for (let number = 0; number < MAX_MEMORY_CANDIDATES; number++)
    store.createCandidate(term(`第${number}个说法`, `wording ${number}`));
  // The recalls below carry this session's id, so it is begun before them.
  store.beginSession({ sessionId: 'sale' });
  // The source texts of the last eight terms. Joined into one sentence, they give a recall eight
  // terms to find.
  const named = terms.slice(-TERMS_PER_SENTENCE).map(({ sourceText }) => sourceText);
  // The rows are reckoned, not read back: a recall is taken to record one for each of its eight
  // terms. A limit of 100 would take 13 calls, as the last one may overshoot.
  for (let rows = 0; rows < MAX_USAGE_EVENTS; rows += TERMS_PER_SENTENCE)
    store.safeRecallForSentence({
      sessionId: 'sale',
      targetLanguage: 'en',
      provider: 'qwen',
      sourceText: named.join(),
    });
  // Closed here so that the application, started later on this folder, finds the database file
  // released.
  store.close();
}

function fillProducts(userData: string): void {
  const store = createProductKnowledgeStore({ databasePath: join(userData, 'product-knowledge-v1.sqlite') });
  // 500 products with 20 facts apiece make 10,000 facts.
  for (let number = 0; number < PRODUCTS.count; number++)
    addApproved(store, numberedProduct(number, PRODUCTS.facts, PRODUCTS.factLength));
  store.close();
}

async function fillHistory(userData: string, scope: string): Promise<void> {
  const store = createTranslationHistoryStore({
    directory: join(userData, 'translation-history'),
    codec: createProtectedStrings(() => userData),
    getScope: () => scope,
  });
  // One append takes no more than this many entries, so a transcript is filled by a single call.
  // The sentences lie 4 s apart: number 10 is at 40,000 ms. The same array serves all transcripts,
  // so ids are unique within one but repeat between them.
  const entries = Array.from({ length: MAX_HISTORY_APPEND_ENTRIES }, (_, number) => ({
    id: `sentence-${number}`,
    kind: 'source',
    text: '这款连衣裙是纯棉的，今天下单再送一条腰带。',
    final: true,
    atMs: number * 4000,
  }));
  // Every transcript uses the session id 'sale', so one has to be ended before the next begins.
  // Awaiting each step keeps that order.
  for (let day = 0; day < TRANSCRIPTS; day++) {
    await store.begin('sale');
    await store.append('sale', entries);
    await store.end('sale');
  }
}

/** Returns the environment in which any build starts as that seller. A second sign-in at one service ends the first. */
export async function prepareSeller(desktop: TestDesktop, membership: MembershipService, stores: 'empty' | 'full') {
  // The folder's name tells the two kinds apart, so an empty and a full seller can be prepared on
  // the same desktop.
  const userData = join(desktop.folder, `${stores}-stores`);
  const environment = { TINGFAN_USER_DATA: userData, MORVIK_MEMBERSHIP_URL: membership.url };
  // The application itself runs once on the new folder, so the sign-in and the page's storage are
  // written by the code that later reads them.
  const { ask, main, quit } = await launchAccepted(desktop, { environment });
  await signIn(ask);
  // Marks the preparation as completed in the page's own storage, which has to happen while the
  // window is open.
  await main.evaluate(() => localStorage.setItem('tingfan.shell.preparation.v1', '{"step":3,"completed":true}'));
  // The application must have ended before the stores are filled, or two processes would be
  // writing to the same folder.
  await quit();
  if (stores === 'full') {
    fillMemory(userData);
    fillProducts(userData);
    // The scope joins the service's address and the account's id, so the transcripts belong to
    // that account. It takes the first account, which must be the one that signed in above.
    await fillHistory(userData, `${membership.url}:${membership.state.accounts[0]!.id}`);
  }
  return environment;
}
