// A signed-in host that is ready for a session, with the steps that a seller takes for the context memory.
import type { TestContext } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { CONTEXT_TEXT_MODEL, DEFAULT_CONTEXT_ENDPOINT } from '../../desktop/src/shared/memory/context-memory.ts';
import { sessionHost } from '../session-control/session-host.ts';

/**
 * The tail `planted-text-key` is what a test later looks for in the user data folder, so a change
 * here must also reach that pattern.
 */
export const CONNECTION = {
  endpoint: DEFAULT_CONTEXT_ENDPOINT,
  model: CONTEXT_TEXT_MODEL,
  apiKey: 'stand-in-planted-text-key',
};

/**
 * The connection is saved before the switch-on because a switch-on without one is refused.
 */
export async function contextHost(t: TestContext) {
  const run = await sessionHost(t, 'byok');
  const { ask, services } = run;
  await ask('saveContextMemoryConnection', CONNECTION);
  await ask('setContextMemoryEnabled', true);
  const status = async () => (await ask('getContextMemoryConfiguration')).status;
  let sentences = 0;
  return {
    ...run,
    status,
    // A started session does not yet mean an active memory, so this waits for the status before
    // handing out the id.
    async goLive(...difference: Parameters<typeof run.start>): Promise<string> {
      const { id } = await run.start(...difference);
      await until(async () => (await status()).active);
      return id;
    },
    // The counter is shared by the sessions of one host, so a repeated text still gets a new
    // source id: `s1`, then `s2`.
    say: (sessionId: string, stableSourceText: string) =>
      ask('updateMemoryWorkingContext', { sessionId, stableSourceText, sourceId: `s${++sentences}`, isFinal: true }),
    approvedProduct(name: string, texts: readonly string[]): string {
      const products = services.productKnowledgeStore;
      const provenance = { sourceType: 'manual', sourceReference: '说明书', observedAt: '2026-01-01T00:00:00Z' };
      const knowledgeItems = texts.map((text) => ({ category: '卖点', text, ...provenance }));
      const { id } = products.upsert({ sku: name, name, category: '水杯', knowledgeItems }).entry;
      products.approve(id, { reviewer: '店长' });
      return id;
    },
  };
}
