/*
 * Checks what the home, live and summary screens say for a given snapshot, without opening a page.
 * Most cases lay a small change over a sample snapshot, hand the result to a view function and
 * compare the fields that matter. The live view also needs a recovery state, which nextRecovery
 * carries from one snapshot to the next. Times are passed in as plain numbers, so no test has to
 * wait for a clock.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { SHELL_TEXT } from '../../messages/shell-text.ts';
import { describeOutput } from '../snapshot/output.ts';
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';
import { changed, IDLE, LIVE, SUMMARY, UNREADY, type SnapshotChange } from '../testing/sample-snapshots.ts';
import { homeView } from './home/home-view.ts';
import { liveView, liveWalletStatusText, NEVER_INTERRUPTED, nextRecovery } from './live/live-view.ts';
import { summaryView } from './summary/summary-view.ts';

/**
 * Registers one test per case. NoInfer keeps the expectations from taking part in the inference of
 * View, so a misspelt field is a type error instead of becoming part of the type.
 */
function viewCases<View extends object>(
  screen: string,
  base: ShellSnapshot,
  view: (snapshot: ShellSnapshot) => View,
  cases: [SnapshotChange, NoInfer<Partial<View>>][],
): void {
  // The change serves as the name of the test, so a failure shows which state caused it. The
  // comparison is partial at every depth: fields that a case leaves out are not checked, and a
  // case that matters for one must name it.
  for (const [change, expected] of cases)
    test(`${screen} with ${JSON.stringify(change)}`, () =>
      assert.partialDeepStrictEqual(view(changed(base, change)), expected));
}

// Where viewers hear no translation, silence gives the reason and the remedy. The advice to keep
// the microphone in the streaming software open belongs in that text as long as the seller's own
// voice is not mixed in. A closed subtitle window outranks a service that can't speak the
// language: with both, the remedy is "subtitles", since changing the service is not what is
// missing first.
viewCases('home', IDLE, (snapshot) => homeView(snapshot, false), [
  [{}, { speakerWarning: '', billingNote: '公测期间免费使用', chatLink: '公屏翻译 · 已开启' }],
  [{}, { speaks: true, silence: null }],
  [
    { outputMode: 'subtitles' },
    {
      speaks: false,
      description: '',
      silence: { text: '现在只显示字幕，观众听不到译音。直播软件里的麦克风不要静音。', remedy: 'voice' },
      routing: { state: 'neutral', detail: '只采集字幕窗' },
    },
  ],
  [
    { voiceMuted: true },
    {
      speaks: true,
      description: '',
      silence: { text: '译音比例为 0，观众听不到译音。直播软件里的麦克风不要静音。', remedy: 'voice' },
      routing: { state: 'neutral', detail: '不用采集声音' },
    },
  ],
  // The next sale has no voice either.
  [{ outputMode: 'subtitles', microphoneLeftOpen: true }, { microphoneWarning: '' }],
  [{ output: { id: 'unplugged' } }, { speaks: true, description: '' }],
  [{ output: { systemDefaultVirtual: true } }, { speakerWarning: SHELL_TEXT.defaultSpeakerVirtual }],
  // Another default in Windows would take the voice away from the streaming software.
  [
    { output: { id: 'default', systemDefaultVirtual: true } },
    { speakerWarning: SHELL_TEXT.defaultSpeakerVirtual + SHELL_TEXT.defaultSpeakerHasVoice },
  ],
  [
    { outputMode: 'original', ownVoiceMixed: true },
    { description: '', silence: { text: '现在只播放原声，观众听不到译音。', remedy: 'voice' } },
  ],
  [
    { outputMode: 'original' },
    {
      silence: { text: '现在没有翻译，也不播放原声。直播软件里的麦克风不要静音。', remedy: 'voice' },
      routing: { state: 'neutral', detail: '不用采集声音' },
    },
  ],
  // With the microphone open there as well, the viewers would hear the seller twice.
  [
    { outputMode: 'subtitles', ownVoiceMixed: true },
    {
      silence: { text: '现在只显示字幕，观众听不到译音。', remedy: 'voice' },
      routing: { state: 'ready', detail: SHELL_TEXT.routeReady },
    },
  ],
  [
    { outputMode: 'subtitles', language: 'uk', service: { label: '千问' } },
    {
      silence: {
        text: '千问不能说乌克兰语，观众只看得到字幕，听不到译音。直播软件里的麦克风不要静音。',
        remedy: 'service',
      },
    },
  ],
  [
    { outputMode: 'subtitles', subtitle: { visible: false } },
    {
      silence: {
        text: '现在只用字幕，而字幕窗已关闭，观众看不到也听不到翻译。直播软件里的麦克风不要静音。',
        remedy: 'subtitles',
      },
    },
  ],
  [
    { outputMode: 'subtitles', language: 'uk', service: { label: '千问' }, subtitle: { visible: false } },
    {
      silence: {
        text: '千问不能说乌克兰语，只能用字幕，而字幕窗已关闭，观众看不到也听不到翻译。直播软件里的麦克风不要静音。',
        remedy: 'subtitles',
      },
    },
  ],
  [{ checks: UNREADY.unheard }, { microphone: { state: 'neutral', detail: UNREADY.unheard.microphone.detail } }],
  [{ checks: UNREADY.overlayClosed }, { subtitles: { state: 'neutral', detail: '字幕窗已关闭' } }],
  [{ checks: UNREADY.unrouted }, { routing: { state: 'alert', detail: '本机播放' } }],
  [
    { checks: { audio: { status: 'attention', detail: '' } }, output: { isVirtual: true } },
    { routing: { state: 'alert', detail: SHELL_TEXT.routeManual } },
  ],
  [{ service: { source: 'byok' } }, { billingNote: SHELL_TEXT.byokBilling }],
  [
    { publicBetaEnabled: false, publicChat: { available: false } },
    { billingNote: '', chatLink: '' },
  ],
  [
    { publicChat: { available: false, problem: '请先加密保存公屏连接凭证' } },
    { chatLink: '公屏翻译 · 需要处理：请先加密保存公屏连接凭证' },
  ],
]);

// The advice depends on where the voice goes compared with the system default. If the default is
// headphones but the voice goes to the speakers, the seller is told to choose the headphones. On
// the virtual cable it is normal that the seller doesn't hear the voice.
for (const [systemDefault, saved, advice] of [
  ['耳机 (AirPods)', 'speakers', '请在“译音输出”里选耳机'],
  ['耳机 (AirPods)', 'headphones', '建议戴耳机'],
  ['耳机 (AirPods)', '', '建议戴耳机'],
  ['扬声器 (Realtek Audio)', 'speakers', '建议戴耳机'],
  ['耳机 (AirPods)', 'cable', '你这边听不到译音，属正常'],
] as const)
  test(`with "${systemDefault}" as the default and the voice on "${saved}", home says "${advice}"`, () => {
    // The label of the default entry contains that of a real device, so the same headphones can
    // appear under two ids.
    const outputs = [
      { id: 'default', label: `默认 - ${systemDefault}` },
      { id: 'speakers', label: '扬声器 (Realtek Audio)' },
      { id: 'headphones', label: '耳机 (AirPods)' },
      { id: 'cable', label: 'CABLE Input (VB-Audio Virtual Cable)' },
    ];
    // The output is described by the real function and not written by hand, so the test covers the
    // path from the list of devices to the advice.
    const { description } = homeView(changed(IDLE, { output: describeOutput(outputs, saved, '') }), false);
    // Only the end is compared, as other text may come before the advice. The whole description is
    // the message on failure.
    assert.ok(description.endsWith(advice), description);
  });

// Without prices the note says that they are still to come. With them it names the typical and the
// continuous rate, here 9 and 12, and leaves out the one for silence.
viewCases('paid home', changed(IDLE, { publicBetaEnabled: false }), (snapshot) => homeView(snapshot, true), [
  [{}, { billingNote: SHELL_TEXT.pricePending }],
  [
    { balance: { perMinuteBeans: { silence: 1, typical: 9, continuous: 12 } } },
    { billingNote: '参考：常见直播约 9 豆/分钟，连续说话约 12 豆/分钟' },
  ],
]);

// Each case starts from NEVER_INTERRUPTED, so no earlier break affects its strip. The limits are
// tested on both sides: 5999 ms and 6000 ms both read as 6 seconds, but only the second asks the
// seller to slow down. Of several delays the longest gives the number, so 3000 and 17,000 make 17
// seconds. The cause is chosen separately: with 17,000 ms unsent and a sound delay of 3000 ms, the
// computer is blamed. While stopping, no strip is shown, whatever else is wrong.
viewCases('live', LIVE, (snapshot) => liveView(snapshot, nextRecovery(NEVER_INTERRUPTED, snapshot, 0), 0), [
  [{ audienceQueuedMs: 1999 }, { title: '同传翻译中', clock: '42:18', strip: null, audienceText: '观众已跟上' }],
  [{ audienceQueuedMs: 5999 }, { audienceLevel: 'behind', audienceText: '观众慢 6 秒' }],
  [{ audienceQueuedMs: 6000 }, { audienceLevel: 'slow-down', audienceText: '观众慢 6 秒 · 说慢一点' }],
  [
    { inputHeld: true, audienceQueuedMs: null },
    { title: '翻译已暂停', strip: 'held', holdLabel: '继续翻译', audienceLevel: null },
  ],
  [{ inputHeld: true, ownVoiceMixed: true }, { stripText: '现在说的话不会翻译，但观众仍听得到你的原声。' }],
  [{ inputHeld: true, ownVoiceMixed: true, fault: 'outputLost' }, { stripText: SHELL_TEXT.heldNote }],
  [
    { inputHeld: true, connection: { reconnecting: true } },
    { stripText: '正在恢复连接（第1次），观众暂时听不到新的译音…' },
  ],
  [{ connection: { reconnecting: true } }, { strip: 'reconnecting', audienceText: '' }],
  [
    { outputMode: 'subtitles', connection: { reconnecting: true } },
    { stripText: '正在恢复连接（第1次），观众暂时看不到新的字幕…' },
  ],
  [{ connection: { unsentMs: 5999 } }, { strip: null, audienceText: '观众已跟上' }],
  [
    { connection: { unsentMs: 17_000 } },
    { stripText: '网络上传太慢，译文晚 17 秒以上。请检查网络和 VPN', audienceText: '' },
  ],
  [
    { connection: { unsentMs: 3000, heardLateMs: 17_000 } },
    { stripText: '网络上传太慢，译文晚 17 秒以上。请检查网络和 VPN' },
  ],
  [
    { connection: { heardLateMs: 12_000 } },
    { stripText: '译文晚 12 秒以上：网络太慢或翻译服务太忙。请检查网络和 VPN', audienceText: '' },
  ],
  [
    { connection: { unsentMs: 3000, soundDelayMs: 15_000 } },
    { stripText: '电脑太忙，译文晚 15 秒以上。请关掉不用的程序', audienceText: '' },
  ],
  [
    { connection: { unsentMs: 17_000, soundDelayMs: 3000 } },
    { stripText: '电脑太忙，译文晚 17 秒以上。请关掉不用的程序' },
  ],
  [{ outputMode: 'original', connection: { soundDelayMs: 15_000 } }, { strip: null }],
  [
    { phase: 'stopping', connection: { reconnecting: true, unsentMs: 17_000 } },
    { title: '正在结束翻译', strip: null, holdLabel: '' },
  ],
  [{ outputMode: 'subtitles' }, { voice: '', output: '', holdLabel: '暂停翻译' }],
  [{ fault: 'outputLost' }, { title: '同传翻译中', output: '', strip: 'missed', stripText: '观众现在听不到译音' }],
  [{ fault: 'outputLost', subtitle: { visible: false } }, { stripText: '观众收不到新的翻译' }],
  [
    { fault: 'microphoneLost', outputMode: 'subtitles' },
    { title: '翻译已中断', stripText: '观众收不到新的翻译' },
  ],
  [{ outputMode: 'subtitles', subtitle: { visible: false } }, { stripText: '观众收不到新的翻译' }],
  [{ subtitle: { visible: false } }, { strip: null }],
  [{ phase: 'stopping', fault: 'outputLost' }, { strip: null }],
  [{ outputMode: 'original' }, { title: '仅原声，没有翻译', holdLabel: '', voice: '', output: '' }],
  [{ fault: 'voiceStopped' }, { title: '同传翻译中', audienceText: '' }],
  [{ voice: 'gone' }, { voice: '待检查' }],
]);

// The order of the calls matters, since each state is made from the one before.
test('a restored connection is told for five seconds, but not in a pause, nor when the session stops', () => {
  const lost = nextRecovery(NEVER_INTERRUPTED, changed(LIVE, { connection: { reconnecting: true } }), 0);
  // The connection is back at 1000. The second call, at 2000, must keep that start: the five
  // seconds end at 6000, and would end at 7000 if each snapshot began them anew.
  const back = nextRecovery(nextRecovery(lost, LIVE, 1000), LIVE, 2000);
  assert.equal(liveView(LIVE, back, 5999).strip, 'restored');
  assert.equal(liveView(LIVE, back, 6000).strip, null);
  // This much unsent sound would bring up the strip about a slow upload. The news of the restored
  // connection comes first until its time is over.
  const late = changed(LIVE, { connection: { unsentMs: 17_000 } });
  assert.partialDeepStrictEqual(liveView(late, back, 5999), { strip: 'restored', audienceText: '' });
  // The pause outranks the restored connection even within the five seconds.
  assert.equal(liveView(changed(LIVE, { inputHeld: true }), back, 5999).strip, 'held');
  // Stopping clears the state altogether, so an interruption from before can't show up later as
  // restored.
  assert.deepEqual(nextRecovery(lost, changed(LIVE, { phase: 'stopping' }), 1000), NEVER_INTERRUPTED);
});

test('attempts that were given up are not called a restored connection', () => {
  const lost = nextRecovery(NEVER_INTERRUPTED, changed(LIVE, { connection: { reconnecting: true } }), 0);
  // The snapshot is no longer reconnecting, just as after a success. The fault alone tells that
  // the attempts ended without a connection.
  const givenUp = changed(LIVE, { fault: 'keyRefused' });
  const view = liveView(givenUp, nextRecovery(lost, givenUp, 1000), 1000);
  assert.partialDeepStrictEqual(view, { strip: 'missed', title: '翻译已中断', audienceText: '' });
});

/**
 * The amounts are whole numbers in strings. 12340000 reads as 1,234 豆, so one of these is 10,000
 * micro.
 */
const wallet = {
  sessionId: 's',
  sessionBalanceMicro: '12340000',
  graceActive: false,
  graceLeftMicro: '150',
  consumptionMicroPerMinute: '100',
  estimatedRemainingSeconds: null,
};
// Minutes are rounded down: 150 micro at 100 a minute last 1.5 minutes and read as 1, and 50 last
// less than one, so the text says that the stop is near. With a consumption of 0 there is nothing
// to divide by, and no time is given.
for (const [difference, text] of [
  [{}, '余额 1,234 豆'],
  [{ estimatedRemainingSeconds: 59 }, '余额 1,234 豆 · 按当前速度约还能播不足 1 分钟'],
  [{ estimatedRemainingSeconds: 600 }, '余额 1,234 豆 · 按当前速度约还能播 10 分钟'],
  [{ graceActive: true }, '余额已用完，宽限中：约 1 分钟后停止，请立即充值'],
  [{ graceActive: true, graceLeftMicro: '50' }, '余额已用完，宽限中，即将停止，请立即充值'],
  [{ graceActive: true, consumptionMicroPerMinute: '0' }, '余额已用完，宽限中，请立即充值'],
] as const)
  test(`the wallet line reads ${text}`, () => assert.equal(liveWalletStatusText({ ...wallet, ...difference }), text));

// Money is off here, so a cost of 3 still gives an empty spent. A missing recap counts as zeros,
// which also leaves the note about reminders empty. The same settlement reads differently with and
// without the public beta: the first confirms the stop, the second settles the charge.
viewCases('summary', SUMMARY, (snapshot) => summaryView(snapshot, false), [
  [
    {},
    {
      heading: '这场辛苦了',
      reason: '翻译已停止',
      elapsed: '约 1 小时 48 分钟',
      recapSentences: '862 句',
      remaining: '',
    },
  ],
  [{ session: { recap: null, costYuan: 3 } }, { recapReminders: '0 次', note: '', spent: '' }],
  [{ session: { reason: '余额已用完' } }, { heading: '翻译已中断', reason: '余额已用完', interrupted: true }],
  [
    { session: { settlement: 'DRAINING' } },
    { settling: true, reason: SHELL_TEXT.confirmingStop, retry: SHELL_TEXT.retryStop },
  ],
  [
    { session: { settlement: 'DRAINING' }, publicBetaEnabled: false },
    { settling: true, reason: SHELL_TEXT.settling, retry: SHELL_TEXT.retrySettlement },
  ],
]);

// With money on, the same cost is shown as yuan with two decimals, and 50,000 micro make 5 豆.
viewCases('paid summary', SUMMARY, (snapshot) => summaryView(snapshot, true), [
  [
    { session: { costYuan: 3 }, balance: { micro: 50_000 } },
    { spent: '¥3.00', remaining: '5 豆' },
  ],
]);
