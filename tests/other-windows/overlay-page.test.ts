// The real overlay page under the host's overlay window, during a live session.
import assert from 'node:assert/strict';
import { after, test } from 'node:test';
import { isDeepStrictEqual } from 'node:util';
import { until } from '../../desktop/src/base/testing/until.ts';
import { createOverlayControl } from '../../desktop/src/host/windows/overlay-window.ts';
import type { OverlayUpdateRequest } from '../../desktop/src/shared/host/overlay.ts';
import { asRecord } from '../../desktop/src/shared/values.ts';
import { planSynchronizedCues } from '../../desktop/ui/audio/cues/cue-planner.ts';
import { startDesktop } from '../harness/desktop.ts';

/**
 * Puts the overlay page under the host's own overlay control, with fixed answers for the session
 * and the settings. The page's two messages come back through handlers here: boxes that the
 * control accepts are kept in `reports`, confirmed subtitles in `confirmed`. `say` sends a
 * subtitle and returns when both lists show that the page has caught up. The tests share one
 * window and these lists, and the first needs a page that has not had a subtitle yet.
 */
const desktop = await startDesktop({ after });
const { platform, page: pageOf } = await desktop.openPlatform();
const reports: unknown[] = [];
const confirmed: number[] = [];

const overlay = createOverlayControl({
  platform,
  displayForMainWindow: platform.displays.primary,
  getSettings: () => ({ overlayClickThrough: false, subtitleFontSize: 34 }),
  onClosed() {},
  liveSessionId: () => 'live',
  isStopping: () => false,
  isQuitting: () => false,
  onPageGone() {},
  onRendered: ({ requestId }) => confirmed.push(requestId),
  log() {},
  flushMetrics() {},
});
// Only accepted boxes are recorded, so the last entry is the one that the control has taken over.
platform.messaging.handle('setOverlayInteractiveBounds', (_from, bounds) => {
  const reply = overlay.setOverlayInteractiveBounds(bounds);
  if (reply.accepted) reports.push(bounds);
  return reply;
});
platform.messaging.handle('confirmOverlayRendered', (from, request) =>
  overlay.confirmOverlayRendered(asRecord(request).requestId, from),
);
// The handlers above must be in place before the overlay is shown, because its page may send its
// first box right away.
overlay.setOverlayVisible(true);
const page = await pageOf('overlay');

const captionBox = () => page.locator('#overlay-caption').boundingBox();
/**
 * The box is measured again on each try and must equal the last report exactly. A report that is
 * older than the present layout therefore keeps the wait going.
 */
const hostKnowsCaptionBox = () => until(async () => isDeepStrictEqual(reports.at(-1), await captionBox()));

/** Waits for the page's confirmation. */
async function say(subtitle: Partial<OverlayUpdateRequest>): Promise<void> {
  const diagnosticContext = { sessionId: 'live', segmentStartElapsedMs: 0, generation: 1 };
  const { requestId } = overlay.updateOverlay({ active: true, diagnosticContext, ...subtitle }, { topFrame: true });
  // The id comes from this very update, so a late confirmation of an earlier subtitle cannot end
  // the wait.
  await until(() => confirmed.includes(requestId));
  await hostKnowsCaptionBox();
}

test('before a session an empty box can be found and placed', async () => {
  await page.locator('.empty.idle').waitFor();
  await hostKnowsCaptionBox();
  assert.equal(await page.locator('body').innerText(), 'AI生成');
  assert.ok((await captionBox())!.height >= 56);
});

test('a subtitle is drawn as text, confirmed, and its box reported', async () => {
  await say({
    translation: '<b>Hello</b>',
    source: '大家好',
    fontSize: 48,
    position: 'middle',
    provider: 'volcengine',
  });
  // The tags come back as visible letters, which shows that the translation was not taken as
  // markup.
  assert.deepEqual((await page.locator('body').innerText()).split(/\n+/), ['AI生成', '<b>Hello</b>', '大家好']);
  assert.equal(await page.locator('#overlay-translation').evaluate((line) => getComputedStyle(line).fontSize), '48px');
  const { y, height } = (await captionBox())!;
  // The middle of the box must be at 135 px, give or take less than one: a box from 100 with a
  // height of 70 fits.
  assert.ok(Math.abs(y + height / 2 - 135) < 1);
});

test('a translation in a script with its own glyphs or line rules names its language, and the next one drops it', async () => {
  for (const [translation, language] of [
    ['今日は79元です', 'ja'],
    ['오늘은 79위안입니다', 'ko'],
    ['79 หยวนเท่านั้น', 'th'],
    ['Only 79 yuan', null],
  ] as const) {
    await say({ translation });
    // The English line follows the Thai one, so a `lang` that was left standing would show up as
    // "th" where null is expected.
    assert.equal(await page.getAttribute('#overlay-translation', 'lang'), language);
  }
});

test('one line stands in the middle, and of two the lower one grows without moving its words', async () => {
  const lastLineOf = async (translation: string, source = '') => {
    await say({ translation, source });
    // A range around the text yields one rectangle for each drawn line, which the element's own
    // box would not tell. The edges returned are those of the last line.
    return page.locator('#overlay-translation').evaluate((paragraph) => {
      const text = new Range();
      text.selectNodeContents(paragraph);
      const lines = [...text.getClientRects()];
      const { left, right } = lines.at(-1)!;
      return { left, right, lines: lines.length };
    });
  };
  const { left, right } = await lastLineOf('Welcome');
  const { x, width } = (await captionBox())!;
  // Compares the middle of the words with the middle of the box: in a box from 20 with a width of
  // 600, the words must be centred on 320.
  assert.ok(Math.abs((left + right) / 2 - (x + width / 2)) < 1);
  // Already two lines long, so the words added below lengthen the lower line and do not start a
  // new one.
  const long = 'It does not leak, even upside down. It comes in three colors: white,';
  const before = await lastLineOf(long);
  // The Chinese may come later.
  for (const source of ['', '它不漏水。']) {
    const after = await lastLineOf(`${long} green and pink.`, source);
    // The left edge must stay exactly where it was. Had the lower line been centred, each added
    // word would push it to the left.
    assert.deepEqual([before.lines, after.lines, after.left], [2, 2, before.left]);
  }
});

test('a viewer who can read the Chinese on a phone can read the mark too', async () => {
  await say({ translation: 'Hello', source: '大家好' });
  const heightOf = (selector: string) =>
    page.locator(selector).evaluate((element) => {
      // Measures the text itself, since an element's box can also contain padding.
      const text = new Range();
      text.selectNodeContents(element);
      return text.getBoundingClientRect().height;
    });
  const [mark, source] = [await heightOf('header'), await heightOf('#overlay-source')];
  assert.ok(mark >= source, `the mark is ${mark} px high, the Chinese ${source} px`);
});

test('the longest subtitle keeps its box and the mark inside the window, also in the smallest one', async () => {
  const window = overlay.window()!;
  const usual = window.bounds();
  for (const size of [usual, { width: 640, height: 180 }]) {
    window.setBounds({ ...usual, width: size.width, height: size.height });
    // The page learns of its new size later than the host sets it, and a box measured before that
    // would belong to the old layout.
    await page.waitForFunction((wanted) => innerHeight === wanted, size.height);
    for (const fontSize of [18, 34, 52, 72]) {
      // A thousand letters without a space offer no ordinary place to break a line, and W is among
      // the widest letters.
      await say({ translation: 'W'.repeat(1000), source: '长'.repeat(500), fontSize });
      const { x, y, width, height } = (await captionBox())!;
      // All four edges count: in the window of 640 by 180, a box from 20 with a height of 161
      // would end at 181 and fail.
      const inside = x >= 0 && y >= 0 && x + width <= size.width && y + height <= size.height;
      assert.ok(inside, `at ${fontSize} px in ${size.height} px: ${y} to ${y + height}`);
    }
  }
  // The tests that follow use the same window and expect its usual size.
  window.setBounds(usual);
});

test('an unchanged box is reported again after hiding and after resizing, when the host has forgotten it', async () => {
  const window = overlay.window()!;
  await say({ translation: 'Hello' });
  // With the list emptied, the old report of the same box cannot satisfy the wait, so the page has
  // to send it again.
  reports.length = 0;
  overlay.setOverlayVisible(false);
  overlay.setOverlayVisible(true);
  await hostKnowsCaptionBox();
  reports.length = 0;
  window.setBounds({ ...window.bounds(), width: 700 });
  // The box is 28 px narrower than the window. Waiting for 672 first keeps a report of the old
  // width from passing as the new one.
  await until(async () => (await captionBox())!.width === 672);
  await hostKnowsCaptionBox();
});

test('under another window the page counts as hidden, but is captured: the host learns of a box that grows', async () => {
  await say({ translation: 'Hello' });
  // An own property hides the browser's getter, so the page reads `hidden` as true. Deleting it at
  // the end uncovers the real value again.
  await page.evaluate(() => Object.defineProperty(document, 'hidden', { value: true, configurable: true }));
  // Sent without `say`, so that the test hangs on the reported box alone and not on a
  // confirmation.
  overlay.updateOverlay({ active: true, translation: 'Two whole lines of words. '.repeat(3) }, { topFrame: true });
  await until(async () => (await captionBox())!.height > 120);
  await hostKnowsCaptionBox();
  await page.evaluate(() => Reflect.deleteProperty(document, 'hidden'));
});

test('between two sentences nothing is drawn and nothing takes the mouse', async () => {
  overlay.updateOverlay({ sessionActive: true }, { topFrame: true });
  // A null report tells the host that there is no box. Until it arrives, the host still holds the
  // last one.
  await until(() => reports.at(-1) === null);
  assert.equal(await page.locator('#overlay-caption').isVisible(), false);
});

test('a planned cue never outgrows the lines that its font size has', async () => {
  const sentence = 'WOW, warm wool mitts for $9.90, 今天下单就送一份好礼！';
  // Pairs of a font size and the most lines allowed at it.
  for (const [fontSize, lines] of [
    [18, 2],
    [34, 2],
    [52, 1],
    [72, 1],
  ] as const)
    for (const { translatedText } of planSynchronizedCues(sentence, '', { fontSize })) {
      await say({ translation: translatedText, fontSize });
      const drawnLines = await page.locator('#overlay-translation').evaluate((paragraph) => {
        const text = new Range();
        text.selectNodeContents(paragraph);
        // A line may be drawn in several pieces, so distinct bottom edges are counted: bottoms of
        // 40, 40 and 80 make two lines.
        return new Set(Array.from(text.getClientRects(), ({ bottom }) => bottom)).size;
      });
      assert.ok(drawnLines <= lines, `"${translatedText}" takes ${drawnLines} lines at ${fontSize} px`);
    }
});
