// What 500 products of 20 facts cost the host: one resolution, the largest import, and the stalls during a session.
import assert from 'node:assert/strict';
import { mkdtempDisposableSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { serialize } from 'node:v8';
import { inRepository } from '../../../desktop/scripts/repository.ts';
import { createProductFeed } from '../../../desktop/src/memory/live-context/control/product-feed.ts';
import { createLiveContextTokenizer } from '../../../desktop/src/memory/live-context/live-context-tokenizer.ts';
import { createMemoryStore } from '../../../desktop/src/memory/terms/memory-store.ts';
import { hostWireFormat } from '../../../desktop/src/platform/chromium/page/wire-format.ts';
import { createProductMaintenanceHandlers } from '../../../desktop/src/product-knowledge/maintenance/handlers.ts';
import { createProductPublisher } from '../../../desktop/src/product-knowledge/maintenance/publishing.ts';
import { createProductKnowledgeStore } from '../../../desktop/src/product-knowledge/store/product-knowledge.ts';
import { addApproved, numberedProduct } from '../../../desktop/src/product-knowledge/testing/products.ts';
import { median, msOf, percentile, report } from '../figures.ts';
import { longestStallMs } from '../stalls.ts';

// The folder is removed when the module ends, so both databases in it are closed before that.
using folder = mkdtempDisposableSync(join(tmpdir(), 'tingfan-bench-'));
const store = createProductKnowledgeStore({ databasePath: join(folder.path, 'products.sqlite') });
const products = (items: number, length: number) =>
  Array.from({ length: 500 }, (_, number) => numberedProduct(number, items, length));

/**
 * Built ahead of the timing, so the preflight's figure leaves out making the text.
 */
const largest = JSON.stringify(products(6, 70));
/**
 * The empty preflight only gives the variable a first value and its type. The timed call below
 * replaces it with the real plan, which the commit then uses.
 */
let plan = store.preflightImport([]);
report(
  `preflight of 500 products in ${Math.round(Buffer.byteLength(largest) / 1024)} KiB`,
  msOf(() => (plan = store.preflightImport(largest))),
  'ms',
);
report(
  'their commit',
  msOf(() => store.commitImport(plan)),
  'ms',
);

/**
 * Replaces the small imported products by ones with 20 items of length 160. The number is read
 * back from the SKU after its first four characters, and the stored id comes last in the object,
 * so it wins and the entry keeps its identity.
 */
const ids = store
  .listEntries()
  .map(({ id, sku }) => addApproved(store, { ...numberedProduct(Number(sku.slice(4)), 20, 160), id }));
report('reading all products anew, after a change and at the start', msOf(store.listEntries), 'ms');

const { countTokens } = createLiveContextTokenizer({ appPath: inRepository() });
const memory = createMemoryStore({
  filePath: join(folder.path, 'memory.sqlite'),
  liveContext: { enabled: true, countTokens, organize: async () => ({ facts: [] }) },
});
// The same id has to appear in the feed's live session and in the status asked for at the end, or
// the texts would belong to another session.
memory.beginSession({ sessionId: 'bench' });
const feed = createProductFeed({ buffer: () => memory, products: () => store, liveSessionId: () => 'bench', log() {} });

/** Event and reply are serialised as each platform's bridge would. */
const bridges = { Electron: serialize, Chromium: hostWireFormat.write };
/**
 * The publisher's `push` looks this variable up at each call, so one set of handlers can serve
 * both platforms.
 */
let send: (value: unknown) => unknown = bridges.Electron;

const exportPath = join(folder.path, 'export.json');
const handlers = createProductMaintenanceHandlers({
  store,
  publishProductKnowledge: createProductPublisher({
    store,
    syncLiveContextProductSources: feed.syncLiveContextProductSources,
    push: (_kind, payload) => send(payload),
  }),
  runtimeActive: () => true,
  dialogs: { chooseFileToOpen: async () => undefined, chooseFileToSave: async () => exportPath },
  log() {},
});

for (const [index, [platform, write]] of Object.entries(bridges).entries()) {
  send = write;
  const switches: number[] = [];
  // Electron gets products 0 to 19 and Chromium 20 to 39, so the second platform doesn't switch to
  // products that the first has already sent to the context memory.
  for (const id of ids.slice(index * 20, index * 20 + 20)) {
    const { own } = await longestStallMs(async () => {
      // The handler reads its caller from `this`, so the call supplies the main window's top
      // frame. The reply is serialised inside the measured span.
      send(await handlers.setCurrentProduct.call({ window: 'main', topFrame: true }, { id }));
      // The product's texts reach the context memory one in each turn.
      for (let turn = 0; turn < 30; turn++) await nextTurn();
    });
    switches.push(own);
  }
  report(`longest stall of 20 switches with context memory, ${platform} (aim: 50)`, Math.max(...switches), 'ms');
  report('  their median', median(switches), 'ms');
}
// Without a single completed batch, the switches would have been timed with an idle context
// memory, and the figures would mean nothing.
assert.ok(memory.getLiveContextStatus('bench').completedBatchCount > 0, 'the context memory got no texts');
memory.close();

for (const text of ['这个多少钱', '第77号保温杯多少钱', '这个和那个哪个好']) {
  // Of 2000 samples, about 20 lie above the 99th percentile, so a single hiccup does not decide
  // that figure.
  const times = Array.from({ length: 2000 }, () => msOf(() => store.resolveProductReference(text)));
  report(`resolving ${text}, median (aim: 1)`, median(times), 'ms');
  report('the same, 99th percentile', percentile(times, 0.99), 'ms');
}

const { own } = await longestStallMs(() => handlers.exportProductKnowledge());
report(`longest stall of an export of ${Math.round(statSync(exportPath).size / 1e6)} MB (aim: 50)`, own, 'ms');
store.close();
