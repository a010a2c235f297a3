// What the seller is told while he sells. Each notice has all its words here, so that a new wording changes no other one.
import type { OutputMode } from '../../src/shared/host/settings.ts';
import { always, moment, state, type Notice, type Words } from './notice.ts';

/** It lasts until its cause is gone, and no message takes its place. */
export interface Fault extends Notice {
  readonly viewersGet: 'nothing' | 'subtitles';
}

const fault = (viewersGet: Fault['viewersGet'], words: Words): Fault => ({ ...state(words), viewersGet });
const sayAgain = (text: string): Words => ({
  running: `${text}重要的内容请再说一遍。`,
  paused: `${text}重要的内容请点“继续翻译”后再说一遍。`,
  ending: `${text}重要的内容请重新开始翻译后再说一遍。`,
});

const CHECK_THE_INPUT = '请降低输入音量或检查收音环境；程序仍在保护性运行。';
const UNPAID = '接口欠费、额度用完，或用得太频繁（如几台电脑同时用）';
/** A switch in Qwen's console. While it is on, no top-up helps. */
const PAY_PER_USE = '关掉“免费额度用完即停”';
/** As `QUEUE_CAPACITY_MS` has it. */
const KEPT_SPEECH = '两分钟';
/** The silence of the pause pushes them out: old offers must not be repeated. */
const WORDS_BEFORE_PAUSE = `暂停后${KEPT_SPEECH}内恢复，会补上之前说的话`;
/** The stop waits for the line (`LAST_WORDS_LIMIT_MS`), and no setting can be changed before it has ended. */
const STOP_WAITS =
  '翻译服务连不上，还有话没传给观众；两分钟内恢复，会把这些话补上。不想等，请点红色圆形按钮，立即结束。';

/**
 * The most urgent first: of several that hold, the seller reads only that one, and the live screen says what that one
 * leaves the viewers. So those that leave them nothing come before all others.
 */
export const LIVE_FAULTS = {
  keyRefused: fault(
    'nothing',
    always(
      '自备接口的密钥被翻译服务拒绝（填错、过期、未开通，或千问的业务空间 ID 不对），现在没有翻译。请结束后在“设置”里改用平台服务，或联系客服。',
    ),
  ),
  quotaSpentFromStart: fault(
    'nothing',
    // An account that has translated before is verified.
    always(
      `自备接口欠费、额度用完、没有实名认证，或用得太频繁（如几台电脑同时用）。请结束后充值或认证，千问还要${PAY_PER_USE}，或改用平台服务。`,
    ),
  ),
  /** It goes on being asked, and a stop would throw away what is still to be translated. */
  quotaSpent: fault('nothing', {
    running: `自备${UNPAID}，现在没有翻译。请给接口充值，千问还要${PAY_PER_USE}；恢复后会补上刚才说的话。`,
    paused: `自备${UNPAID}。请给接口充值，千问还要${PAY_PER_USE}；${WORDS_BEFORE_PAUSE}。`,
    ending: `自备${UNPAID}。请给接口充值，千问还要${PAY_PER_USE}；恢复后会把没翻译的话补上。`,
  }),
  settingsRefused: fault(
    'nothing',
    always('翻译服务不接受本场设置，现在没有翻译。请结束翻译，换声音、翻译方向或删掉新加的专用词，再重新开始。'),
  ),
  neverConnected: fault(
    'nothing',
    always('连不上翻译服务，现在没有翻译。请检查网络、VPN 和电脑时间，结束翻译后重新开始；仍失败时请联系客服。'),
  ),
  serviceAway: fault('nothing', {
    running: `翻译服务连不上，观众收不到新的翻译；恢复后会补上最近${KEPT_SPEECH}说的话。等不及时，请结束翻译，在“设置”里换服务或联系客服。`,
    paused: `翻译服务连不上，观众收不到新的翻译；${WORDS_BEFORE_PAUSE}。等不及时，请结束翻译，在“设置”里换服务或联系客服。`,
    ending: STOP_WAITS,
  }),
  microphoneLost: fault('nothing', {
    running: '麦克风不见了，说的话不会翻译。插好原来的麦克风，翻译会自动继续；要换一个，请先结束翻译。',
    paused: '麦克风不见了。插好原来的麦克风，再点“继续翻译”；要换一个，请先结束翻译。',
    ending: '',
  }),
  microphoneForbidden: fault('nothing', {
    running: '电脑不再允许使用麦克风，说的话不会翻译。请在系统的隐私设置里允许使用麦克风，翻译会自动继续。',
    paused: '电脑不再允许使用麦克风。请在系统的隐私设置里允许使用麦克风，再点“继续翻译”。',
    ending: '',
  }),
  microphoneTaken: fault('nothing', {
    running: '麦克风打不开，可能被其他程序占用，说的话不会翻译。请关掉那个程序或重新插好麦克风，翻译会自动继续。',
    paused: '麦克风打不开，可能被其他程序占用。请关掉那个程序或重新插好麦克风，再点“继续翻译”。',
    ending: '',
  }),
  captureStopped: fault('nothing', {
    running: '麦克风没有声音，说的话不会翻译。正在自动恢复；一直不好，请重新插一下麦克风。',
    paused: '麦克风没有声音。正在自动恢复；一直不好，请重新插一下麦克风。',
    ending: '',
  }),
  microphoneMuted: fault('nothing', {
    running: '麦克风被静音了，说的话不会翻译。请在耳机、键盘或电脑设置里取消静音，翻译会自动继续。',
    // Then it is what the seller wants.
    paused: '',
    ending: '',
  }),
  outputLost: fault('subtitles', {
    running: '声音输出设备不见了，观众现在听不到译音。接好后译音会自动恢复；要换一个，请先结束翻译。',
    paused: '声音输出设备不见了，观众现在听不到译音。接好后再点“继续翻译”；要换一个，请先结束翻译。',
    ending: '声音输出设备不见了，观众现在听不到译音。接好后译音会自动恢复。',
  }),
  voiceRefused: fault(
    'subtitles',
    always(
      '译音接口的密钥被拒绝（填错、过期或未开通），观众现在只能看到字幕。请结束翻译后改用平台服务，或联系客服更换密钥。',
    ),
  ),
  voiceUnpaid: fault('subtitles', {
    running: `译音${UNPAID}，观众现在只能看到字幕。请给接口充值，译音会自动恢复。`,
    paused: `译音${UNPAID}，观众现在只能看到字幕。请给接口充值，再点“继续翻译”。`,
    ending: `译音${UNPAID}，观众现在只能看到字幕。请给接口充值，译音会自动恢复。`,
  }),
  voiceUnavailable: fault('subtitles', always('独立译音暂不可用；平台直播和字幕继续。')),
  voiceStopped: fault('subtitles', always('译音中断了，观众现在只能看到字幕。要恢复译音，请结束翻译后重新开始。')),
};

export type StandingFault = keyof typeof LIVE_FAULTS;

/** Without the subtitle window, the viewers would get nothing. */
export function needsSubtitles(fault: StandingFault | null, outputMode: OutputMode | undefined): boolean {
  if (outputMode === 'original') return false;
  const left = fault && LIVE_FAULTS[fault].viewersGet;
  return left === 'subtitles' || (outputMode === 'subtitles' && left !== 'nothing');
}

export const LIVE_NOTICES = {
  /** In place of a fault, where more is known than the session can tell. */
  onlyServiceAway: state({
    running: `翻译服务连不上，观众收不到新的翻译。恢复后会补上最近${KEPT_SPEECH}说的话；一直不好，请联系客服。`,
    paused: `翻译服务连不上，观众收不到新的翻译。${WORDS_BEFORE_PAUSE}；一直不好，请联系客服。`,
    ending: STOP_WAITS,
  }),
  outputLostUnseen: state({
    running: '声音输出设备不见了，字幕窗也关着，观众收不到翻译。请打开“字幕窗”并接好设备；要换一个，请先结束翻译。',
    paused: '声音输出设备不见了，字幕窗也关着，观众收不到翻译。请打开“字幕窗”并接好设备；要换一个，请先结束翻译。',
    ending: '声音输出设备不见了，字幕窗也关着，观众收不到翻译。请打开“字幕窗”并接好设备。',
  }),
  subtitlesClosed: state(always('字幕窗已关闭，观众现在看不到字幕，也听不到译音。请打开“字幕窗”。')),
  speechLost: state(sayAgain(`翻译中断或落后超过${KEPT_SPEECH}，有些话没能翻译，观众没收到。`)),
  outage: state({
    running: `网络断了，观众收不到新的翻译。恢复后会补上最近${KEPT_SPEECH}说的话；断网满 30 分钟，本场会停止。`,
    paused: `网络断了，观众收不到新的翻译。${WORDS_BEFORE_PAUSE}；断网满 30 分钟，本场会停止。`,
    ending: STOP_WAITS,
  }),
  membershipOffline: state({
    running: '暂时连不上会员服务，翻译仍在继续。请检查网络；30 分钟内未恢复，本场会自动停止。',
    paused: '暂时连不上会员服务，可以随时继续翻译。请检查网络；30 分钟内未恢复，本场会自动停止。',
    ending: '',
  }),

  retriesExhausted: state(always('翻译连接有限重试已耗尽，平台直播继续；当前翻译已暂停，旧字幕和旧译音不会补发。')),
  diagnosticsNotSaved: state(always('实时翻译诊断未保存，当前问题报告可能缺少停顿过程；翻译仍按原流程运行。')),
  outputSuspended: state(always('同传声音播放通道仍处于暂停状态；请检查输出设备后重试，平台直播不受影响')),
  voiceReconnecting: state(always('独立译音正在限定次数内重连；平台直播继续。')),
  voiceWithoutText: state(
    always('豆包声音句界先于任何可证明的文字单元到达，已停止本句译音并切换为仅字幕，避免跨句错配。'),
  ),
  voiceMismatched: state(
    always('豆包文字句界与声音句界无法一一对应，本场已切换为仅字幕，避免把上一句字幕配到下一句声音。'),
  ),

  clipping: moment(always(`麦克风持续爆音，${CHECK_THE_INPUT}`)),
  noisy: moment(always(`麦克风持续噪声偏高，${CHECK_THE_INPUT}`)),
  echo: state(always('检测到译音可能回流进麦克风，疑似回授内容已替换为等长静音帧；请检查虚拟音频路由。')),
  voiceInMicrophone: moment(always('麦克风收到了译音，你的话可能漏译。请戴耳机，或关掉直播软件里译音的外放。')),
  voicePastHeadphones: moment(always('麦克风收到了译音，你的话可能漏译。请调小耳机音量；接的是音箱，就换耳机。')),
  streamInMicrophone: moment(always('旁边多半有手机或电脑在外放这场直播。请把它静音，否则观众会听到重复的话。')),
  subtitlesJustClosed: moment(always('字幕窗刚才被关掉了。要让观众看到字幕，请打开“字幕窗”。'), 'subtitles'),
  outputBack: moment(always('声音输出设备已重新连接，请在直播软件里确认观众能听到译音。')),
  /** Such as by headphones, which a message may have asked for. The streaming software perhaps still records the old device. */
  outputFollowed: moment(
    always(
      '电脑换了播放设备，译音也跟着换了。请在直播软件里确认观众听得到；听不到，就在那里改选新设备（微信通话等声音，观众也会听到）。',
    ),
  ),
  /** Software that records the computer's sound follows the system, away from the voice. */
  outputStayed: moment(
    always('电脑换了播放设备，译音还在原来的设备。请在直播软件里确认观众听得到；听不到，就在那里改选原来的设备。'),
  ),
  previewUnheard: moment(
    always('试听进了虚拟声卡，你听不到，这是正常的；正在直播时，观众会听到。想自己听，请在直播软件里打开监听。'),
  ),
  sentenceNotSpoken: moment(always('本句译音入队失败，已保留字幕；直播与后续句继续。')),
  sentenceWithoutSource: moment(
    always('当前千问译文缺少可核对的同句原文关联，已保留在主播工作区，不对外显示或发声；后续句继续。'),
  ),
  sentenceDropped: moment(always('千问当前句关联冲突，已丢弃该异常片段；直播与后续句继续。')),
  sentenceRefused: moment(sayAgain('有一句话没翻译成，观众没收到。')),
  sentenceCancelled: moment(sayAgain('有一句话没翻译完，观众可能没收全。')),
};

/** Notices with a name or a figure in them. */
export const microphoneReplaced = (label: string) =>
  moment(
    always(`麦克风已改用“${label}”，因为上次选的没有接好，或是虚拟声卡。要换别的，请在“设置”里选择。`),
    'microphone',
  );
export const microphoneBack = (label: string) =>
  moment(always(`麦克风已换回“${label}”，因为它又接上了。要换别的，请在“设置”里选择。`), 'microphone');
export const soundInterrupted = (maxGapMs: number) =>
  moment(always(`检测到收音数据中断，最长间隔 ${maxGapMs} ms；请检查设备负载或弱网环境。`));
export const sentencesSkipped = (count: number, total: number) =>
  moment(always(`译音积压，已跳过 ${count} 句（本场共 ${total} 句），观众没听到这几句。`));
export const sentenceWithdrawn = (isBeingSpoken: boolean) =>
  state(
    always(
      `当前句原文与译文关联冲突，未播片段已撤回；${isBeingSpoken ? '已开始的当前句会播完，后续句继续。' : '直播与后续句继续。'}`,
    ),
  );
