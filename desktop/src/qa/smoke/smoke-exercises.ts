// The start-up smoke's tries of the host's services. Each undoes its change, also when it fails half-way.
import { readFile } from 'node:fs/promises';
import { withDeadline } from '../../shared/async.ts';
import type { Settings } from '../../shared/host/settings.ts';
import { STARTED_MARK } from '../../shared/host/started-mark.ts';
import { sleep } from '../../shared/timers.ts';
import { asRecord, type PlainRecord } from '../../shared/values.ts';
import { pageFailure } from '../modes/watched-pages.ts';
import type { StartupSmokePorts } from './smoke-ports.ts';

/**
 * testSettingsFrom saves this style and readProductUi waits until the page reports it, so both
 * must use the same constant.
 */
export const TEST_STYLE = 'gentle';
export const TEST_RENDERING = 'embedded memory smoke';

const PAGE_LIMIT_MS = 60_000;
/**
 * The pause comes before each reading, and the limit counts these pauses alone, not the time that
 * the readings take.
 */
const DRAW_PAUSE_MS = 80;
const DRAW_LIMIT_MS = 10_000;
const STARTED_SCRIPT = `performance.getEntriesByName('${STARTED_MARK}').length > 0`;
const BACKGROUND_SCRIPT =
  "[document.documentElement, document.body].map((element) => getComputedStyle(element).backgroundColor).join('|')";

/** Fails when a page dies or the work hangs, which nobody would see behind a hidden window. */
export function watchingPages<Answer>(ports: StartupSmokePorts, work: () => Promise<Answer>): Promise<Answer> {
  // A function, so that both windows are looked up when the deadline starts the work and not
  // earlier. The failures stand before the work in the race: of promises that have already
  // settled, the first in the list wins.
  const failures = () => [ports.mainWindow(), ports.overlayWindow()].map((window) => pageFailure(window, ports));
  const { timers, signal } = ports;
  // The limit covers the whole of `work`. The longest hold that parseStartupSmoke allows is 15,000
  // ms, so a hold that runs in here ends well before the 60,000 ms are over. Losing the race does
  // not stop the work itself.
  return withDeadline(() => Promise.race([...failures(), work()]), {
    timeoutMs: PAGE_LIMIT_MS,
    timeoutError: () => new Error('页面没有响应'),
    timers,
    signal,
  });
}

/**
 * Waits for the main page first and then for the overlay, and asks the overlay two scripts:
 * whether the start mark has been set, and the computed background of the root element and the
 * body, joined by "|".
 */
export function readOverlay(ports: StartupSmokePorts) {
  return watchingPages(ports, async () => {
    await ports.waitForLoad(ports.mainWindow());
    const overlay = await ports.waitForLoad(ports.overlayWindow());
    return {
      started: (await overlay.evaluate(STARTED_SCRIPT)) === true,
      transparent: overlay.options.transparent === true,
      background: String(await overlay.evaluate(BACKGROUND_SCRIPT)),
    };
  });
}

/** A slow machine starts the page and draws the saved style late, so it is read until then. The last reading counts. */
export function readProductUi(ports: StartupSmokePorts): Promise<PlainRecord> {
  return watchingPages(ports, async () => {
    // Read once before the loop, so each reading runs the same script.
    const script = await readFile(ports.productUiScript, 'utf8');
    const main = await ports.waitForLoad(ports.mainWindow());
    // With pauses of 80 ms `waitedMs` runs 0, 80, 160 and so on to 10,000, which allows 126
    // readings at most.
    for (let waitedMs = 0; ; waitedMs += DRAW_PAUSE_MS) {
      await sleep(DRAW_PAUSE_MS, ports.timers);
      const productUi = asRecord(await main.evaluate(script));
      // Both are needed: a page may have started and still show the style from before the settings
      // were saved.
      const isReady = productUi.windowStarted === true && productUi.presenterStyle === TEST_STYLE;
      // Running out of time is no error here. The unready reading is returned, and the caller
      // finds the unmet conditions in it.
      if (isReady || waitedMs >= DRAW_LIMIT_MS) return productUi;
    }
  });
}

/**
 * Returns a changed copy, so the caller can still restore the settings it passed in.
 */
export function testSettingsFrom(settings: Settings): Settings {
  // The size must differ from the present one, or a save that did nothing would look like a
  // success: 35 becomes 36, and 20 becomes 35.
  const subtitleFontSize = settings.subtitleFontSize === 35 ? 36 : 35;
  return { ...settings, provider: 'qwen', presenterStyle: TEST_STYLE, subtitleFontSize };
}

/**
 * Resets the assistant before and after, so earlier comments do not count in the dashboard and
 * none of these stay behind. The caller takes its count of the comments left after this has
 * returned.
 */
export function exerciseAssistant({ assistant }: StartupSmokePorts) {
  const pricePair = ['价格是 29.9 元', 'The price is ¥29.9'] as const;
  assistant.reset();
  try {
    // Three wordings of one question share a category, while the index gives each its own message
    // id, from `smoke-comment-1` to `smoke-comment-3`.
    for (const [index, text] of ['How do I order?', 'Where can I buy?', 'How to purchase?'].entries())
      assistant.ingestComment({
        sourceMessageId: `smoke-comment-${index + 1}`,
        text,
        category: 'order',
        question: '如何下单',
      });
    return {
      dashboard: assistant.dashboard('us'),
      numeric: assistant.checkNumericConsistency(...pricePair),
      analysis: assistant.analyze(...pricePair, { market: 'us', targetLanguage: 'en' }),
    };
  } finally {
    assistant.reset();
  }
}

/**
 * Adds a term, reads its rendering back through the session context, and then removes the term and
 * restores the on/off state.
 */
export function exerciseTermMemory({ termMemory }: StartupSmokePorts) {
  const before = termMemory.getSnapshot();
  // The process id in the source text keeps it apart from the seller's own terms, since an upsert
  // replaces an entry for the same term.
  const term = { sourceText: `内置记忆烟测-${process.pid}`, targetText: TEST_RENDERING, targetLanguage: 'en' };
  let entryId: string | undefined;
  if (!before.enabled) termMemory.setEnabled(true);
  try {
    // The id is set only once the upsert has returned. If that throws, `entryId` stays undefined
    // and nothing is removed.
    entryId = termMemory.upsert({ category: 'term', ...term }).entry.id;
    return {
      before,
      entryId,
      rendering: termMemory.getSessionContext({ targetLanguage: 'en' }).phrases[term.sourceText],
    };
  } finally {
    // The nested `finally` switches the memory off again even when removing the term throws.
    try {
      if (entryId) termMemory.remove(entryId);
    } finally {
      if (!before.enabled) termMemory.setEnabled(false);
    }
  }
}

export function exerciseProfiles({ profiles }: StartupSmokePorts, settings: Settings) {
  const name = `候选包主播方案烟测-${process.pid}`;
  // Stands before the `try` because a refused save, as in a full store, gives no id to remove.
  const saved = profiles.save({ name, settings });
  let readBack, removal;
  try {
    readBack = profiles.get(saved.profile.id);
  } finally {
    // Runs also when reading back throws, so the trial profile does not stay in the list.
    removal = profiles.remove(saved.profile.id);
  }
  // `left` is read after the removal, so it shows whether the profile is really gone.
  return { name, saved, readBack, removal, left: profiles.snapshot().profiles };
}

/** Only the session's record is opened: no provider, lease or microphone is involved. */
export async function exerciseSession({ runtime, metrics, logger, log }: StartupSmokePorts) {
  const record = runtime.start({
    connectionMode: 'direct',
    provider: 'qwen',
    targetLanguage: 'en',
    outputMode: 'original',
    proxyBaseUrl: '',
    presenterStyle: 'natural',
    memoryScope: {},
  });
  // Set while the session is still open. The recent metrics are read after the stop and the flush.
  let current;
  try {
    log('runtime.started', { ...record });
    log('runtime.external_call_plan', {
      speechProvider: 'none',
      speechProviderSelection: 'single',
      outputMode: 'original',
      publicChatEnabled: false,
      publicChatTranslationProvider: 'none',
      publicChatTransportProvider: 'none',
      crossVendorCallsExpected: false,
      automaticCrossProviderFailover: false,
    });
    current = metrics.getCurrent();
  } finally {
    // `stop` may return null. Spreading null gives an empty object, so the line is logged in
    // either case.
    log('runtime.stopped', { ...runtime.stop('packaged_smoke') });
  }
  // Both flushes must end before the return: the recent metrics are read right after them, and the
  // caller copies the log file next.
  await Promise.all([metrics.flush(), logger.flush()]);
  return { id: record.id, current, recent: metrics.getRecent() };
}
