// A sale at high speed through the bridge, with a full term memory, the history, the context memory and product switches.
import assert from 'node:assert/strict';
import type { TestContext } from 'node:test';
import { setTimeout as sleep } from 'node:timers/promises';
import { fileOf, manyTerms } from '../../desktop/src/memory/terms/testing/opened-store.ts';
import { contextHost } from './context-host.ts';

const SENTENCES_PER_PRODUCT = 200;

/** Returns the function that speaks the next sentences and tells how many batches the model has completed. */
export async function beginSale(t: TestContext) {
  const { ask, say, goLive, approvedProduct, services, standIns, platform } = await contextHost(t);
  const terms = manyTerms(500);
  services.memoryStore.importData(fileOf(terms));
  const texts = Array.from(
    { length: 100 },
    (_, index) => `第${index}个特点是${index % 10 ? '做工细致，手感很好' : '杯盖防漏'}`,
  );
  const products = ['青云杯', '白鹭壶', '远山碗'].map((name) => approvedProduct(name, texts));
  await ask('testContextMemoryConnection');
  const sessionId = await goLive();
  // As the page does before it connects. It also builds the index that every recall then uses.
  await ask('getMemorySessionContext', { sessionId, targetLanguage: 'en' });
  let spoken = 0;

  async function speak(number: number): Promise<void> {
    const praise = number % 10 ? '，今天刚刚拿到直播间，大家可以仔细看看' : '的杯身是不锈钢';
    const sourceText = `家人们看第${number}件，${terms[number % terms.length]!.sourceText}${praise}`;
    const entry = { id: String(number), final: true, atMs: number * 3000 };
    const entries = [
      { ...entry, kind: 'source', text: sourceText },
      { ...entry, kind: 'translation', text: `Everyone, have a close look at item ${number}` },
    ];
    const requests: (() => Promise<unknown>)[] = [
      () => say(sessionId, sourceText),
      () => ask('recallMemoryForSentence', { sessionId, targetLanguage: 'en', sourceText }),
      () => ask('appendTranslationHistory', { sessionId, entries }),
    ];
    const id = products[(number / SENTENCES_PER_PRODUCT) % products.length];
    if (id) requests.push(() => ask('setCurrentProduct', { id }));
    for (const request of requests) {
      await request();
      // A real page's requests arrive in separate turns of the event loop.
      await sleep(1);
    }
  }

  return async (sentences: number): Promise<number> => {
    for (const end = spoken + sentences; spoken < end; spoken++) await speak(spoken);
    // What the test's doubles remember is not the host's memory.
    standIns.text.requests.length = platform.window('main')!.sent.length = 0;
    const { enabled, completedBatchCount } = services.memoryStore.getLiveContextStatus(sessionId);
    assert.ok(enabled && completedBatchCount > 0, 'the context memory is not working');
    return completedBatchCount;
  };
}
