// The whole window at its section "翻译辅助", with a real host whose stores the test has filled.
import type { TestContext } from 'node:test';
import { windowTests } from '../../startup/testing/window-tests.ts';
import { atBusinessCard } from './business-card.ts';

type RealHost = Awaited<ReturnType<ReturnType<typeof windowTests>>>['real'];

/** Call it once at the top of a test file. */
export function businessPageTests() {
  const openWindow = windowTests(import.meta);

  return async function openBusinessCard(t: TestContext, fillStores?: (real: RealHost) => unknown) {
    const opened = await openWindow(t, {}, {}, { prepareHost: async (real) => fillStores?.(real) });
    const { page, parts } = opened;
    await opened.showWorkbench();
    await parts.evaluate(({ workbench }) => {
      workbench.showSettingsSection('products');
      workbench.showWorkspace('setup');
    });
    /** As far as the panels can tell. */
    const goLive = () =>
      parts.evaluate(({ state, workbench }) => {
        state.live.goLive({} as never, { epochMs: Date.now(), monotonicMs: 1 });
        workbench.setRuntimeState('running', '真实同传中');
      });
    return { ...opened, ...atBusinessCard(page), goLive };
  };
}
