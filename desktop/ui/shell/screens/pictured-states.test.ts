// Every state of home, live and summary must fit the window and pass axe-core. Set TINGFAN_PICTURES to look at them.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { calculateOverlayBounds, DEFAULT_OVERLAY_SIZE } from '../../../src/host/windows/overlay-window-placement.ts';
import { createDesk } from '../../../src/host/windows/testing/desk.ts';
import { LIVE_FAULTS, LIVE_NOTICES } from '../../messages/live-notices.ts';
import { SESSION_REFUSALS } from '../../messages/session-refusals.ts';
import { WORKBENCH_REFUSALS } from '../../messages/workbench-refusals.ts';
import { SMALLEST_WINDOW } from '../../testing/page-tests.ts';
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';
import { changed, IDLE, LIVE, NEW_VERSION, STARTING, SUMMARY, UNREADY } from '../testing/sample-snapshots.ts';
import { changesDuring, shellTests } from '../testing/shell-tests.ts';

/**
 * Renders sample snapshots in a real page and measures where things lie. The first tests go
 * through whole tables of states, each shown in the same page after the one before, and check
 * scrolling, repeated updates and accessibility. The later ones take window sizes of common
 * laptops and compare the boxes of buttons, notices and dialogs with the strip that the subtitle
 * window covers. Most limits are therefore distances from the foot of the page, and a change of
 * the overlay's size or place has to be carried into them.
 */
const openShell = shellTests(import.meta);
/** What remains of 1920 x 1080 at 125 % without the taskbar and the title bar. */
const FULL_HD_LAPTOP = { width: 1536, height: 793 };
/** The first window on 1440 x 900. */
const HIGHER_LAPTOP = { width: 1264, height: 801 };
const MAXIMIZED = { width: 1920, height: 1009 };
const LONG_DEVICE = '跟随系统（扬声器 (2- Realtek(R) High Definition Audio with a very long driver name)）';

/**
 * The three slow states differ in where the delay sits, which decides the text of the strip in the
 * live view. Sound unsent for 119 seconds points to the upload, and the same delay in what is
 * heard, with nothing unsent, to the translation. In the third, the 30 seconds of sound delay win
 * over the unsent sound, because the computer is asked about first.
 */
const ordinary: Record<string, ShellSnapshot> = {
  home: IDLE,
  'home-attention': changed(IDLE, { update: NEW_VERSION, checks: UNREADY.noMicrophone, microphoneLevel: 0 }),
  live: LIVE,
  'live-reconnecting': changed(LIVE, {
    connection: { reconnecting: true, attempt: 2 },
    publicChat: { enabled: false },
  }),
  'live-upload-slow': changed(LIVE, { connection: { unsentMs: 119_000 } }),
  'live-translation-slow': changed(LIVE, { connection: { heardLateMs: 119_000 } }),
  'live-computer-slow': changed(LIVE, { connection: { unsentMs: 119_000, soundDelayMs: 30_000 } }),
  'live-held': changed(LIVE, { inputHeld: true, audienceQueuedMs: null }),
  summary: SUMMARY,
};

/**
 * These states carry the longest or most awkward content and are shown in the smallest window.
 * Unbroken runs of 200 and 500 letters can't wrap at a space, and the Thai and Arabic texts bring
 * other line heights, word breaks and directions. A session of 4072 seconds is in its second hour,
 * at 1 hour, 7 minutes and 52 seconds.
 */
const smallest: Record<string, ShellSnapshot> = {
  'home-troubled': changed(IDLE, {
    notice: '本机加密或存储暂不可用，本场翻译记录未保存；翻译可继续。',
    update: NEW_VERSION,
    checks: { ...UNREADY.unheard, ...UNREADY.unrouted, ...UNREADY.overlayClosed, ...UNREADY.offline },
    output: { label: LONG_DEVICE, systemDefaultVirtual: true },
    subtitle: { visible: false },
  }),
  'home-without-chat': changed(IDLE, {
    service: { source: 'byok' },
    publicChat: { problem: '请先加密保存千问 API Key，公屏双向翻译才能工作' },
    output: { id: 'default', label: LONG_DEVICE, systemDefaultVirtual: true },
  }),
  'home-starting': changed(STARTING, { outputMode: 'subtitles' }),
  'home-unseen': changed(IDLE, {
    outputMode: 'subtitles',
    language: 'uk',
    checks: UNREADY.overlayClosed,
    subtitle: { visible: false },
  }),
  'live-slow': changed(LIVE, { audienceQueuedMs: 7000, session: { elapsedSeconds: 4072 } }),
  'live-scripts': changed(LIVE, {
    audienceQueuedMs: 3000,
    output: { label: LONG_DEVICE },
    captions: [
      { id: 'a', source: '很长的一句话。'.repeat(20), translation: 'W'.repeat(200) },
      { id: 'b', source: '倒过来也不会漏水。', translation: 'คว่ำขวดแล้วน้ำก็ไม่รั่วซึม ใช้ได้ทั้งน้ำร้อนและน้ำเย็น' },
      {
        id: 'current',
        source: 'Nike 鞋原价129元，今天只要79元。',
        translation: 'Nike Air السعر الأصلي 129 يوانًا، واليوم 79 يوانًا فقط.',
      },
    ],
    comments: [
      { id: 'long', author: 'n'.repeat(80), source: 'w'.repeat(500), translation: '好'.repeat(500) },
      { id: 'brand', author: 'noor', source: 'iPhone 15 متوفر بكم؟', translation: '' },
      ...LIVE.comments.slice(-1),
    ],
  }),
  'live-without-chat': changed(LIVE, {
    publicChat: {
      connected: false,
      notice: {
        tone: 'warning',
        text: '公屏连接鉴权失败，请更新接口密钥或登录凭证。处理好后（可请客服协助），结束翻译并重新开始，公屏就会恢复。',
      },
    },
    comments: [],
  }),
  'live-draining': changed(LIVE, {
    phase: 'stopping',
    session: { draining: true },
    audienceQueuedMs: null,
    captions: [],
    comments: [],
  }),
  'summary-settling': changed(SUMMARY, {
    session: { reason: '同传已停止：会员会话已结束', settlement: 'RECONCILING' },
  }),
};

// The ordinary states leave the size to openShell. The object keys become the test's name, so a
// new state appears there by itself.
for (const [states, size] of [
  [ordinary, undefined],
  [smallest, SMALLEST_WINDOW],
] as const)
  test(`${Object.keys(states).join(', ')}: nothing scrolls, and the same snapshot again changes nothing`, async (t) => {
    const { page, show, inspect } = await openShell(t, IDLE, { size });
    for (const [state, snapshot] of Object.entries(states)) {
      await show(snapshot);
      // The second show gets the very same snapshot, so whatever changes in the page comes from
      // the update itself and not from new data.
      assert.deepEqual(await changesDuring(page, () => show(snapshot)), [], state);
      await inspect(state);
      // A scrollHeight is never less than the clientHeight, so a difference of 0 means that the
      // content fits.
      assert.equal(await page.locator('main').evaluate((main) => main.scrollHeight - main.clientHeight), 0, state);
    }
  });

test('in the smallest window no notice covers a title, and a long translation leaves its source in view', async (t) => {
  // The rejected answer is kept for the end of the test, where a click on the pause button has to
  // bring up a long refusal.
  const { page, button, show, change, takeCalls, inspect } = await openShell(t, smallest['home-troubled']!, {
    size: SMALLEST_WINDOW,
    answers: { setInputHeld: () => Promise.reject(new Error('两行的提示。'.repeat(10))) },
  });
  // The box is null for an element that isn't visible. Reading its numbers then throws, so a
  // vanished element fails the test, too.
  const boxOf = async (selector: string) => (await page.locator(selector).boundingBox())!;
  const title = await boxOf('h1');
  const notice = await boxOf('.tf-update-notice');
  // Two ways of not overlapping are accepted: the notice begins to the right of the title, or it
  // ends above it.
  assert.ok(notice.x >= title.x + title.width || notice.y + notice.height <= title.y);

  const caption = {
    id: 'current',
    source: '很长的一句话。'.repeat(5),
    translation: 'A very long sentence. '.repeat(20),
  };
  await show(changed(LIVE, { notice: '两行的提示。'.repeat(10), alert: 'memory-rebuilt', captions: [caption] }));
  // Measures both boxes anew at each call, since a higher banner may push the title down. The
  // argument only labels a failure.
  async function assertTitleFree(notice?: string): Promise<void> {
    const banners = await boxOf('.tf-notice');
    assert.ok(banners.y + banners.height <= (await boxOf('h1')).y, notice);
  }
  await assertTitleFree();
  // The translation is far longer than the list can show. If the list stood scrolled to its very
  // end, the Chinese source would lie above the list's upper edge.
  assert.ok((await boxOf('.tf-caption-source')).y >= (await boxOf('.tf-captions')).y);
  // The subtitles lie over the foot of a window that fills its display, and end some 50 px above the edge.
  for (const size of [MAXIMIZED, HIGHER_LAPTOP, FULL_HD_LAPTOP, SMALLEST_WINDOW]) {
    await page.setViewportSize(size);
    // The middle of each button must lie in the lowest 40 px, which is below the subtitles. At a
    // height of 793, that is below 753.
    for (const key of ['primary-action', 'input-hold', 'live-faq']) {
      const { y, height } = await boxOf(`[data-focus-key="${key}"]`);
      assert.ok(y + height / 2 > size.height - 40, `${key} at ${size.height}`);
    }
  }

  // Windows' title bar and borders take the rest of the smallest window.
  await page.setViewportSize({ width: SMALLEST_WINDOW.width - 16, height: SMALLEST_WINDOW.height - 39 });
  const notices = Object.values({ ...LIVE_FAULTS, ...LIVE_NOTICES });
  // Some texts may serve several notices or phases, and the set shows each of them once.
  for (const standingWarning of new Set(notices.flatMap(({ running, paused, ending }) => [running, paused, ending]))) {
    await change({ alert: null, standingWarning });
    await assertTitleFree(standingWarning);
  }

  // Now an alert, a standing warning and the refusal of the click have to stand together. The
  // count comes first, as a missing banner would make the check of the title too easy.
  await change({ alert: 'memory-rebuilt', standingWarning: LIVE_FAULTS.captureStopped.running });
  await button('暂停翻译').click();
  await takeCalls();
  assert.equal(await page.locator('.tf-notice > *').count(), 3);
  await assertTitleFree();
  await inspect('live-three-banners');
});

for (const [what, height, taskbar, stretched] of [
  ['1440 x 900', 900, 48, 0],
  ['2560 x 1440 at 150 % without a taskbar', 960, 0, 0],
  ['3000 x 2000 at 200 % with a small taskbar', 1000, 30, 0],
  ['1280 x 1024', 1024, 48, 0],
  ['full HD', 1080, 48, 0],
  ['full HD, made a little higher', 1080, 48, 60],
] as const)
  test(`during a sale, subtitles of four lines leave the stop button free in the first window on ${what}`, async (t) => {
    // The overlay is placed within the work area, which ends above the taskbar: on 1440 x 900, the
    // height is 900 - 48 = 852.
    const workArea = { x: 0, y: 0, width: 1500, height: height - taskbar };
    const { main } = createDesk(t, { displays: [{ id: 'desk', workArea }] });
    // The host's own code chooses the window's size and place, so a change there is tested here as
    // well.
    const window = main.createMainWindow().bounds();
    // Windows' title bar and borders take the rest.
    const size = { width: window.width - 16, height: window.height - 39 + stretched };
    const { page } = await openShell(t, LIVE, { size, display: { width: 1500, height } });
    const button = (await page.locator('[data-focus-key="primary-action"]').boundingBox())!;
    // Turns the button's place in the page into one on the display, where the subtitles are
    // measured. Of the 39 px taken from the height, 31 lie above the page.
    const middle = window.y + 31 + button.y + button.height / 2;
    const subtitles = calculateOverlayBounds(workArea, DEFAULT_OVERLAY_SIZE);
    const foot = subtitles.y + subtitles.height - 8;
    // The subtitles grow upwards from their foot, so the button may lie above four lines of them
    // or below the foot. With a foot at 800, a middle between 568 and 800 fails.
    assert.ok(middle < foot - 232 || middle > foot, `${middle} lies between ${foot - 232} and ${foot}`);
  });

test('on a small laptop, the subtitles cover no check before a start, no prepared answer, and no way back', async (t) => {
  const { page, show, button } = await openShell(t, IDLE, {
    answers: { listFaq: () => [{ question: '多久发货', answer: '两天。' }] },
  });
  // What remains of 1366 x 768 at 125 %, and of 1920 x 1080 at 150 %.
  for (const size of [
    { width: 1077, height: 527 },
    { width: 1264, height: 633 },
  ])
    for (const [screen, row] of [
      [IDLE, '.tf-readiness'],
      [SUMMARY, '.tf-actions'],
    ] as const) {
      await page.setViewportSize(size);
      await show(screen);
      const { y, height } = (await page.locator(row).boundingBox())!;
      const middle = y + height / 2;
      // The row has to sit in a narrow band at the foot: between 487 and 507 in the first size,
      // and between 593 and 613 in the second.
      assert.ok(middle > size.height - 40 && middle < size.height - 20, `${row}: ${middle} of ${size.height}`);
    }
  // The page still has the last size of the loop above, 1264 x 633, and the limits from here on
  // count from that 633.
  for (const [screen, link] of [
    [IDLE, '公屏翻译 · 已开启'],
    [SUMMARY, '这场翻译有问题？告诉我们'],
  ] as const) {
    await show(screen);
    const { y, height } = (await button(link).boundingBox())!;
    // Their empty frame begins here.
    assert.ok(y + height / 2 < 633 - 110, `${link}: ${y + height / 2}`);
  }
  await show(LIVE);
  await button('常见问答').click();
  // The whole dialog must end by 449, not just its middle, since the prepared answer is to be read
  // while the subtitles show.
  const { y, height } = (await page.getByRole('dialog').boundingBox())!;
  // Two lines of them begin here.
  assert.ok(y + height <= 633 - 184, `${y + height}`);
});

test('on a small laptop, the button that saves a correction is in view, also after a refusal, and not below the subtitles', async (t) => {
  const { page, button } = await openShell(t, LIVE);
  // The dialog stays open through both sizes, so the second one also starts with the refusal of
  // the first.
  await button('译得不对？加个专用词').click();
  // What remains of 1920 x 1080 and of 1366 x 768 at 150 %. Two lines of subtitles begin 184 above the foot of the first.
  for (const [width, height, foot] of [
    [1264, 633, 633 - 184],
    [895, 442, 442],
  ] as const) {
    await page.setViewportSize({ width, height });
    // The exact match matters: the refusal that appears below also contains 保存.
    const save = page.getByRole('dialog').getByText('保存', { exact: true });
    const before = (await save.boundingBox())!;
    const middle = before.y + before.height / 2;
    // The middle must lie above 439 in the first size. In the second, the limit is the window's
    // own foot, which leaves 432.
    assert.ok(middle < foot - 10, `${middle} of ${foot}`);
    // Refused, as it is while the seller speaks, and pressed again.
    await save.click();
    // Waits only until the text is in the page, as it need not be in view.
    await page.getByText('请填写完整后再保存').waitFor({ state: 'attached' });
    // The refusal may not move the button, or a second press at the same spot would miss it.
    assert.deepEqual(await save.boundingBox(), before);
  }
});

test('on a laptop, the subtitles that the set-up opens do not lie on the button that leads on', async (t) => {
  const atStep = (step: number) =>
    changed(IDLE, {
      virtualAudio: { installed: false },
      onboarding: { step, completed: false },
      output: { label: '扬声器 (Realtek(R) Audio)', playsOnSystemDefault: true },
    });
  const { page, show, button } = await openShell(t, atStep(2));
  // What remains of 1920 x 1080 at 150 %, and at 125 %.
  for (const size of [{ width: 1264, height: 633 }, { width: 1264, height: 777 }, HIGHER_LAPTOP])
    for (const [step, label] of [
      [2, '继续'],
      [3, '我已听到译音'],
    ] as const) {
      await page.setViewportSize(size);
      await show(atStep(step));
      const { y, height } = (await button(label).boundingBox())!;
      // The limits are 529, 673 and 697 for the three heights.
      assert.ok(y + height / 2 < size.height - 104, `${label}: ${y + height / 2} of ${size.height}`);
    }

  // A virtual cable's long name makes the last step higher: there the seller can at least scroll.
  await page.setViewportSize({ width: 1264, height: 633 });
  await show(changed(atStep(3), { output: { label: 'CABLE Input (VB-Audio Virtual Cable)', isVirtual: true } }));
  // 1000 is more than there is to scroll, and the browser stops at the end.
  await page.locator('main').evaluate((main) => main.scrollTo(0, 1000));
  const { y, height } = (await button('我已听到译音').boundingBox())!;
  // Here the whole button must clear the limit of 529, and not only its middle.
  assert.ok(y + height < 633 - 104, `${y + height}`);
});

test('on a small laptop with large text, no refusal covers the start button', async (t) => {
  // What remains of 1366 x 768 at 150 %.
  const { page, show } = await openShell(t, IDLE, { size: { width: 895, height: 442 } });
  // Measured once, before any refusal shows, so each notice is compared with the place where the
  // seller last saw the button.
  const { y: top } = (await page.locator('[data-focus-key="primary-action"]').boundingBox())!;
  for (const notice of [...WORKBENCH_REFUSALS, ...Object.values(SESSION_REFUSALS)]) {
    await show(changed(IDLE, { notice }));
    const { y, height } = (await page.locator('.tf-notice').boundingBox())!;
    assert.ok(y + height <= top, notice);
  }
});

test('on a small laptop with large text, the seller can still read the newest sentence', async (t) => {
  // What remains of 1366 x 768 at 150 %.
  const { page } = await openShell(t, LIVE, { size: { width: 895, height: 433 } });
  // Several captions match, and the last one in the page is the newest.
  const boxOf = async (selector: string) => (await page.locator(selector).last().boundingBox())!;
  const { y: top } = await boxOf('.tf-captions');
  assert.ok((await boxOf('.tf-caption-translation')).y >= top);
  const chinese = await boxOf('.tf-caption-source');
  assert.ok(chinese.y >= top, 'in Chinese');
  // Three lines of subtitles begin here.
  assert.ok(chinese.y + chinese.height <= 433 - 48 - 186, `${chinese.y + chinese.height}`);
});
