// The settings, and the routing guide that they open.
import assert from 'node:assert/strict';
import { test, type TestContext } from 'node:test';
import { LIVE_FAULTS } from '../../../messages/live-notices.ts';
import { SESSION_REFUSALS } from '../../../messages/session-refusals.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import { SMALLEST_WINDOW } from '../../../testing/page-tests.ts';
import { describeOutput } from '../../snapshot/output.ts';
import type { ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import { changed, IDLE, LIVE, UNREADY } from '../../testing/sample-snapshots.ts';
import { shellTests, type ShellOptions } from '../../testing/shell-tests.ts';
import { outputDeviceName } from '../routing/voice-roles.ts';
import { sizeClass } from './subtitle-section.ts';

/**
 * Drives the settings and the routing guide through a page, with sample snapshots for the state
 * and set answers for the facade. openSettings opens the shell on a snapshot, goes to the settings
 * and adds visit, which changes the section. In a test, change alters parts of the snapshot,
 * answers decides how a facade call ends, and takeCalls hands over the calls made since it was
 * last asked, so each comparison covers the steps just before it. Two tests check plain functions
 * and open no page.
 */
const openShell = shellTests(import.meta);
/**
 * The rejection is made at each call, so no rejected promise exists before someone is there to
 * handle it.
 */
const refuse = () => Promise.reject(new Error('refused'));
const UNROUTED = changed(IDLE, { checks: UNREADY.unrouted });
const LONG_DEVICE = '扬声器 (2- Realtek(R) High Definition Audio with a very long driver name)';

async function openSettings(t: TestContext, snapshot: ShellSnapshot, options?: ShellOptions) {
  const shell = await openShell(t, snapshot, options);
  await shell.button('设置').click();
  // getByText is content with part of a label, so '隐私' finds '隐私与 AI 标识'. The search stays inside
  // the list because the same words may stand as a heading beside it.
  const visit = (section: string) => shell.page.locator('main nav').getByText(section).press('Enter');
  return { ...shell, visit };
}

// The pairs 30 and 31, and 40 and 41, lie on either side of the two limits; 18 and 72 stand for
// sizes outside the offered ones.
test('a stored font size marks its class', () =>
  assert.deepEqual([18, 30, 31, 40, 41, 72].map(sizeClass), [28, 28, 34, 34, 48, 48]));

test('only the whole form of the system output gives the name in its brackets', () => {
  // The first label has brackets within brackets, the second has none, and the third holds the
  // whole form but does not start with it.
  const labels = ['跟随系统（耳机（USB））', '跟随系统', '耳机（跟随系统（A））'];
  assert.deepEqual(labels.map(outputDeviceName), ['耳机（USB）', '跟随系统', '耳机（跟随系统（A））']);
});

test('on a laptop, the buttons at the end of a section can be scrolled out from under the subtitles', async (t) => {
  // What remains of 1920 x 1080 at 125 %.
  const { button, visit } = await openSettings(t, UNROUTED, { size: { width: 1264, height: 777 } });
  await visit('声音设备');
  const last = button('我已听到译音');
  await last.evaluate((it) => it.closest('main')!.scrollTo(0, 1000));
  const { y, height } = (await last.boundingBox())!;
  // The lower edge of the button has to lie above 777 - 104 = 673, which leaves the strip under it
  // to the subtitles.
  assert.ok(y + height < 777 - 104, `${y + height}`);
});

test('each control saves its own setting, and keeps the focus across the rebuild', async (t) => {
  const { page, answers, button, change, visit, takeCalls, focusKey } = await openSettings(t, UNROUTED);
  // The answer also changes the snapshot, as a real save would. That is what rebuilds the page and
  // puts the focus to the test.
  answers.setServiceSource = (source) => change({ service: { source } });
  await button('平台服务').press('Enter');
  await button('自备接口').press('Enter');
  assert.deepEqual(await takeCalls(), [['setServiceSource', 'byok']]);
  assert.equal(await focusKey(), 'settings-source');
  await button('试听').click();

  await visit('声音设备');
  await button('麦克风 (USB Audio Device)').click();
  await button('麦克风阵列 (Realtek Audio)').click();
  await visit('字幕窗');
  await button('大').click();
  await page.getByLabel('显示原话').click();
  await page.getByLabel('允许拖动字幕').click();
  await visit('公屏翻译');
  await page.getByLabel(SHELL_TEXT.chatHandle).fill(' @mei ');
  await page.keyboard.press('Enter');
  // The list shows what each control makes of its input: '大' becomes 48, allowing the drag becomes
  // clickThrough false, and the spaces around the handle are trimmed.
  assert.deepEqual(await takeCalls(), [
    ['previewVoice'],
    ['setMicrophone', 'array'],
    ['setSubtitleStyle', { fontSize: 48 }],
    ['setSubtitleStyle', { displayMode: 'target-and-source' }],
    ['setSubtitleStyle', { clickThrough: false }],
    ['setPublicChat', true, '@mei'],
  ]);

  // The call still goes out when it is refused, but the snapshot keeps the old value, so the
  // switch has to return to being on.
  answers.setPublicChat = refuse;
  await page.getByRole('checkbox').click();
  assert.deepEqual(await takeCalls(), [['setPublicChat', false, '@mei']]);
  assert.equal(await page.getByRole('checkbox').isChecked(), true);
  // The promise holds the first save open. Clicking the switch takes the focus from the field,
  // whose change is saved first, so the switch is tapped while that save is still running. Both
  // calls must arrive.
  const saving = Promise.withResolvers<void>();
  answers.setPublicChat = () => saving.promise;
  await page.getByLabel(SHELL_TEXT.chatHandle).fill('@li');
  await page.getByRole('checkbox').click();
  saving.resolve();
  assert.deepEqual(await takeCalls(), [
    ['setPublicChat', true, '@li'],
    ['setPublicChat', false, '@li'],
  ]);
  // Now the other way round: the switch is still being saved when the handle changes. The snapshot
  // still says on, so the second call proves that the handle is sent with the switch as tapped,
  // which is off.
  const switching = Promise.withResolvers<void>();
  answers.setPublicChat = () => switching.promise;
  await page.getByRole('checkbox').click();
  await page.getByLabel(SHELL_TEXT.chatHandle).fill('@an');
  await page.keyboard.press('Tab');
  switching.resolve();
  assert.deepEqual(await takeCalls(), [
    ['setPublicChat', false, '@li'],
    ['setPublicChat', false, '@an'],
  ]);
  // The switch is saved first, and the screen built anew.
  await change({ publicChat: { enabled: false, handle: 'li' } });
  // The first change turned the switch off but still had the old handle. This one brings the new
  // handle alone, which must reach the field that is already built.
  await change({ publicChat: { enabled: false, handle: 'an' } });
  assert.equal(await page.getByLabel(SHELL_TEXT.chatHandle).inputValue(), 'an');
  await change({ publicChat: { available: false } });
  // The comments section is still the open one here, yet its entry must leave the list.
  assert.equal(await button('公屏翻译').count(), 0);
});

test('home leads to the routing card, and confirming there keeps the focus in it', async (t) => {
  // What remains of 1366 x 768. The subtitles' frame lies on the page's end.
  const size = { width: 1280, height: 697 };
  const { page, answers, button, show, takeCalls, focusKey } = await openShell(t, UNROUTED, { size });
  // In this answer the route is confirmed, so the button that was just pressed disappears and its
  // focus needs a new place.
  answers.confirmRoute = () => show(IDLE);
  await page.getByRole('button', { name: '直播软件' }).first().press('Enter');
  assert.equal(await page.textContent('[aria-current=page]'), '声音设备');
  // The focus goes to the card itself and not to the entry in the list, so the seller lands on
  // what home pointed to.
  assert.equal(await focusKey(), 'settings-routing');
  const { y, height } = (await button('我已听到译音').boundingBox())!;
  // The limit here is 697 - 104 = 593, and it must hold without any scrolling by the test.
  assert.ok(y + height < size.height - 104, `${y + height}`);
  await button('我已听到译音').press('Enter');
  assert.deepEqual(await takeCalls(), [['confirmRoute']]);
  // The status line bears the same focus key as the button that went away, so the focus passes to
  // it.
  assert.equal(await page.textContent(':focus'), '✓ 直播软件接入已确认');
});

test('during a session, only what may change is usable', async (t) => {
  const { page, visit } = await openSettings(t, changed(LIVE, { checks: UNREADY.unrouted }));
  // Each row gives a section, the number of lock banners in it, and the focus keys of the controls
  // that stay enabled, in page order.
  for (const [section, banners, usable] of [
    ['翻译', 1, []],
    ['声音设备', 1, ['routing-guide', 'route-confirm']],
    ['字幕窗', 1, ['overlay', 'subtitle-drag']],
    ['专用词', 1, ['term-search']],
    ['常见问答', 0, ['faq-add']],
    ['公屏翻译', 1, []],
    ['外观', 0, ['tf-settings-appearance']],
  ] as const) {
    // The translation section is the one that opens first, so it needs no visit.
    if (section !== '翻译') await visit(section);
    const controls = page.locator('.tf-settings-section :is(button, input, select):enabled');
    // The whole list is compared, so a control that stays enabled by mistake fails the test even
    // if it has no focus key.
    assert.deepEqual(await controls.evaluateAll((all) => all.map((it) => it.dataset.focusKey)), usable, section);
    assert.equal(await page.getByText(SHELL_TEXT.settingsLocked).count(), banners, section);
  }
});

test('a long list stays where the seller reads it when the microphone hears the first word', async (t) => {
  const term = {
    targetText: 'thermos',
    targetLanguage: 'en',
    enabled: true,
    highRisk: false,
    replaced: '',
    whyUnused: '',
  };
  // Thirty entries make both lists long enough to be scrolled by 700 pixels.
  const many = Array.from({ length: 30 }, (_, index) => index);
  const { page, change, visit, takeCalls } = await openSettings(t, changed(IDLE, { checks: UNREADY.unheard }), {
    answers: {
      listTerms: () => many.map((index) => ({ ...term, id: `t${index}`, sourceText: `${index}号保温杯` })),
      listFaq: () => many.map((index) => ({ question: `${index}号多久发货`, answer: '两天。' })),
    },
  });
  for (const section of ['专用词', '常见问答']) {
    // The first round ends with a microphone that has been heard. Setting it back gives the second
    // round the same change to go through.
    await change({ checks: UNREADY.unheard });
    await visit(section);
    await takeCalls();
    const offsetOf = (main: Element) => main.scrollTop;
    await page.locator('main').evaluate((main) => main.scrollTo(0, 700));
    // The list has nothing to do with this check, so the redraw that it causes must leave the
    // scroll position alone.
    await change({ checks: { microphone: { detail: '麦克风 (USB Audio Device)', status: 'ready', blocking: false } } });
    await takeCalls();
    assert.equal(await page.locator('main').evaluate(offsetOf), 700, section);
  }
});

test('the privacy view is disposed with its section, also when it arrives late; a failure is told', async (t) => {
  const { page, control, visit, bannerText } = await openSettings(t, IDLE, {
    answers: { createComplianceSettingsView: refuse },
  });
  await visit('隐私');
  await page.getByText('隐私设置读取失败，请重新进入此页。').waitFor();
  // The failure is told twice: in the section itself, and through report in the general banner.
  assert.equal(await bannerText(), SHELL_TEXT.failed);

  const views = await control.evaluateHandle(({ inPage }) => {
    const state = { disposed: 0, deliver() {} };
    const view = {
      element: Object.assign(document.createElement('p'), { textContent: 'the view' }),
      dispose: () => state.disposed++,
    };
    // Each request puts its own resolve in place of the last one, so deliver always answers the
    // newest request, and the test decides when the view arrives.
    inPage.createComplianceSettingsView = () => new Promise((resolve) => (state.deliver = () => resolve(view)));
    return state;
  });
  await visit('隐私');
  await views.evaluate((it) => it.deliver());
  await page.getByText('the view').waitFor();
  // Visiting the section again disposes the view that was shown and asks for a second one, which
  // is still on its way when the next line leaves.
  await visit('隐私');
  await visit('外观');
  await views.evaluate((it) => it.deliver());
  // One view was disposed after being shown, the other after arriving too late.
  assert.equal(await views.evaluate((it) => it.disposed), 2);
});

// The same missing device is told in different words before and during a session, so both are
// tried.
for (const [when, snapshot, notice] of [
  ['before a sale', IDLE, SESSION_REFUSALS.outputMissing],
  ['in a sale', LIVE, LIVE_FAULTS.outputLost.running],
] as const)
  test(`${when}, the guide sends nobody to a device that is missing`, async (t) => {
    // No choice has this id, which is what makes the output count as missing.
    const { page, button, visit } = await openSettings(t, changed(snapshot, { output: { id: 'unplugged' } }));
    await visit('声音设备');
    await button('查看接入步骤').click();
    await page.locator('dialog').getByText(notice).waitFor();
    // Without a usable device there is no name worth copying, so the button must be gone as well.
    assert.equal(await button('复制设备名').count(), 0);
  });

test('the guide warns of what else the viewers would hear, and knows the other name of a cable', async (t) => {
  const outputs = [
    { id: 'default', label: '默认 - 扬声器 (Realtek Audio)' },
    { id: 'speakers', label: '扬声器 (Realtek Audio)' },
    { id: 'headphones', label: '耳机 (USB Audio)' },
    { id: 'cable', label: 'CABLE Input (VB-Audio Virtual Cable)' },
  ];
  const { page, button, change, visit } = await openSettings(t, IDLE);
  await visit('声音设备');
  // An empty id leaves the choice to the system, whose default here is the same speaker as in the
  // second row, so both expect the same advice. The headphones get the warning about other sounds.
  // The cable is called Input where the voice is played and Output where the streaming software
  // picks it up.
  for (const [saved, advice] of [
    ['', '只采集一个'],
    ['speakers', '只采集一个'],
    ['headphones', '微信通话等所有声音'],
    ['cable', '选「CABLE Output (VB-Audio Virtual Cable)」'],
  ] as const) {
    await change({ output: describeOutput(outputs, saved, '') });
    await button('查看接入步骤').click();
    const second = page.locator('dialog li').nth(1);
    assert.ok((await second.innerText()).includes(advice), `${saved}: ${await second.innerText()}`);
    // The guide keeps the texts it was opened with, so each round closes it and opens a new one.
    await button('关闭').click();
  }
});

test('without a voice, nothing asks for a muted microphone, nor for a voice that the service lacks', async (t) => {
  const { page, button, change, visit } = await openSettings(t, changed(IDLE, { outputMode: 'subtitles' }));
  await visit('声音设备');
  // Turning the voice on is offered, while the route test is not, as there is no voice to test
  // with.
  assert.deepEqual([await button('启用译音').count(), await button('检查声音接入').count()], [1, 0]);
  await button('查看接入步骤').click();
  // The instructions differ with the software, so each set is searched for advice that would
  // silence the seller.
  for (const software of ['LIVE Studio', 'OBS']) {
    await button(software).click();
    assert.match(await page.locator('dialog').innerText(), /麦克风不要静音/);
    assert.doesNotMatch(await page.locator('dialog').innerText(), /来源静音|要静音，观众才/);
  }
  await button('关闭').click();
  // The second round lifts the lock again, so that the language alone is the reason for the
  // missing button.
  for (const difference of [{ locked: true }, { locked: false, language: 'uk' }]) {
    await change(difference);
    assert.equal(await button('启用译音').count(), 0);
  }
});

test('the guide follows the chosen software, and confirms a copy until two seconds after the last', async (t) => {
  const { page, button, visit, focusKey } = await openSettings(
    t,
    changed(IDLE, { output: { label: '跟随系统（耳机）' } }),
    {
      // The clock is put in before the page loads, so the timers of the page run on it from the
      // start.
      prepare: (blank) => blank.clock.install({ time: 0 }),
    },
  );
  const copied = await page.evaluateHandle(() => {
    const texts: string[] = [];
    navigator.clipboard.writeText = async (text) => void texts.push(text);
    return texts;
  });
  const pictures = () =>
    page
      .locator('dialog img')
      .evaluateAll((all: HTMLImageElement[]) =>
        Promise.all(all.map((it) => it.decode().then(() => it.src.split('routing-')[1]))),
      );
  await visit('声音设备');
  await button('查看接入步骤').press('Enter');
  assert.deepEqual(await pictures(), ['live-studio-audio.svg', 'live-studio-subtitle.svg']);
  await button('OBS').press('Enter');
  assert.deepEqual(await pictures(), ['obs-audio.svg', 'obs-subtitle.svg']);

  await page.clock.pauseAt(3_600_000);
  await button('复制设备名').press('Enter');
  await page.clock.runFor(1500);
  // The second copy comes at 1500 ms. Its label must last through 3499 and go at 3500; had the
  // first timer survived, it would have gone at 2000.
  await button('已复制').press('Enter');
  await page.clock.runFor(1999);
  assert.equal(await button('已复制').count(), 1);
  await page.clock.runFor(1);
  assert.equal(await button('复制设备名').count(), 1);
  // The system's wrapper around the name is not copied, since the streaming software lists the
  // device without it.
  assert.deepEqual(await copied.jsonValue(), ['耳机', '耳机']);
  await page.clock.resume();
  await page.keyboard.press('Escape');
  await page.locator('dialog').waitFor({ state: 'detached' });
  // Closing the guide gives the focus back to the button that opened it.
  assert.equal(await focusKey(), 'routing-guide');
});

test('every section and the guide fit and pass axe-core', async (t) => {
  const { page, button, change, visit, inspect } = await openSettings(t, UNROUTED);
  await inspect('settings-translation');
  // The devices come last because the guide is opened from there right after the loop.
  for (const [section, picture] of Object.entries({
    字幕窗: 'subtitle',
    公屏翻译: 'comments',
    外观: 'appearance',
    声音设备: 'devices',
  })) {
    await visit(section);
    await inspect(`settings-${picture}`);
  }
  await button('查看接入步骤').click();
  await button('OBS').click();
  await inspect('routing-guide');
  await button('关闭').click();

  await page.setViewportSize(SMALLEST_WINDOW);
  // A very long name in the smallest window tries the wrapping, and the subtitles-only mode brings
  // in its extra card.
  await change({
    output: { label: `跟随系统（${LONG_DEVICE}）`, systemDefaultVirtual: true },
    outputMode: 'subtitles',
    checks: { audio: { status: 'ready' } },
  });
  await inspect('settings-devices-small');
  await button('查看接入步骤').click();
  await inspect('routing-guide-small');
});
