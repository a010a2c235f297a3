// What 500 terms and 500 products cost the page's thread, which also carries the live audio.
import { productKnowledgeSnapshot } from '../../desktop/src/product-knowledge/maintenance/publishing.ts';
import { createProductKnowledgeStore } from '../../desktop/src/product-knowledge/store/product-knowledge.ts';
import { addApproved, numberedProduct, provenance } from '../../desktop/src/product-knowledge/testing/products.ts';
import type { BootstrapReply } from '../../desktop/src/shared/bridge/bootstrap.ts';
import { median, report } from './figures.ts';
import { inStartedWindow, type WindowParts } from './started-window.ts';

/**
 * The products are built in a store in this process, and the terms are copied from one entry that
 * the running host made. Both go to the page in a single call, where `timePanels` applies them to
 * the real panels and times each step. Only the lists of times come back, and their medians are
 * reported here. The steps inside the page follow a fixed order, because each starts from the
 * state that the one before has left.
 */
const COUNT = 500;

/** Runs in the page. Every time includes the layout that the next frame would need. */
function timePanels(
  { panels, workbench, state, elements }: WindowParts,
  stored: Pick<BootstrapReply, 'memory' | 'productKnowledge'>,
) {
  // Asking for the rectangle forces the browser to do the layout at once, inside the measured
  // span, instead of leaving it to the next frame.
  function time<Value>(values: readonly Value[], run: (value: Value) => void): number[] {
    return values.map((value) => {
      const begun = performance.now();
      run(value);
      document.body.getBoundingClientRect();
      return performance.now() - begun;
    });
  }
  const numbers = Array.from({ length: 21 }, (_, number) => number);
  // Each run gets an object of its own, as a new snapshot would be. The copies are made before the
  // timing begins, so cloning is not counted.
  const copies = <Value>(value: Value) => numbers.map(() => structuredClone(value));

  function changeLock(number: number): void {
    // Even numbers go live and odd ones end the session, so each call changes the state. The last
    // number is 20, which leaves it running; the label measurement that follows relies on this to
    // change nothing but the label.
    if (number % 2) state.live.endSession();
    else state.live.goLive({} as never, { epochMs: Date.now(), monotonicMs: 1 });
    workbench.setRuntimeState(number % 2 ? 'idle' : 'running', String(number));
  }

  // This has to come first, while the workbench is still hidden; the line below it shows the
  // workbench for all later measurements.
  const hidden = time([structuredClone(stored)], ({ memory, productKnowledge }) => {
    panels.applyMemorySnapshot(memory);
    panels.applyProductKnowledge(productKnowledge);
  });
  elements.legacyWorkbench.hidden = false;
  // The first draw is split off and reported separately, so it does not mix with the 20 later
  // updates.
  const [firstTerms, ...terms] = time(copies(stored.memory), (one) => panels.applyMemorySnapshot(one));
  const [firstProducts, ...products] = time(copies(stored.productKnowledge), (one) =>
    panels.applyProductKnowledge(one),
  );
  return {
    'both snapshots while the workbench is hidden, as at the start-up': hidden,
    'the first draw of both lists, in support mode': [firstTerms! + firstProducts!],
    'a later snapshot of the terms': terms,
    'a later snapshot of the products, as when the current one is switched': products,
    'setRuntimeState that locks or unlocks both lists': time(numbers, changeLock),
    'setRuntimeState with a new label': time(numbers, (number) => workbench.setRuntimeState('running', `${number}`)),
  };
}

const store = createProductKnowledgeStore({});
const price = { amount: '59', currency: 'CNY', ...provenance };
for (let number = 0; number < COUNT; number++) addApproved(store, { ...numberedProduct(number, 3), price });
/**
 * The snapshot is taken before the store closes, and only the snapshot is used afterwards.
 */
const productKnowledge = productKnowledgeSnapshot(store);
store.close();

await inStartedWindow(async (parts, { ask }) => {
  // One real entry supplies the right shape. The 500 copies differ only in their id, which spares
  // 500 requests to the host.
  const { entry, snapshot } = await ask('upsertMemory', {
    sourceText: '大桃',
    targetText: 'peach',
    targetLanguage: 'en',
  });
  const entries = Array.from({ length: COUNT }, (_, number) => ({ ...entry, id: `mem_${number}` }));
  const times = await parts.evaluate(timePanels, { memory: { ...snapshot, entries }, productKnowledge });
  // A step that was measured once has a list of one time, and its median is that time.
  for (const [what, samples] of Object.entries(times)) report(what, median(samples), 'ms');
});
