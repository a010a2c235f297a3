// What a live session tells the seller when something goes wrong. The lookup lets these pass: in mid-sale the seller has
// asked for nothing, so "try again" would hide both what happened and that the broadcast goes on.
import { isOneOf } from '../../src/shared/values.ts';
import { SERVICE_CHANGE } from './service-change.ts';
import { SESSION_STOP_MESSAGES } from './session-stop.ts';

const CHECK_THE_INPUT = '请降低输入音量或检查收音环境；程序仍在保护性运行。';
const KEY_REFUSED = '自备接口的密钥被翻译服务拒绝（填错、过期或未开通）';
const UNPAID = '接口欠费、额度用完，或用得太频繁（如几台电脑同时用）';
/** A switch in Qwen's console. While it is on, no top-up helps. */
const PAY_PER_USE = '关掉“免费额度用完即停”';
const USE_ANOTHER_SERVICE = '在“设置”里改用平台服务，或联系客服更换密钥。';

/** As `QUEUE_CAPACITY_MS` has it. */
const KEPT_SPEECH = '两分钟';

export const LIVE_NOTICES = {
  clipping: `麦克风持续爆音，${CHECK_THE_INPUT}`,
  noisy: `麦克风持续噪声偏高，${CHECK_THE_INPUT}`,
  retriesExhausted: '翻译连接有限重试已耗尽，平台直播继续；当前翻译已暂停，旧字幕和旧译音不会补发。',
  keyRefused: `${KEY_REFUSED}，现在没有翻译。请结束翻译后${USE_ANOTHER_SERVICE}`,
  /** It goes on being asked, and a stop would throw away what is still to be translated. */
  quotaSpent: `自备${UNPAID}，现在没有翻译。请给接口充值，千问还要${PAY_PER_USE}；恢复后会补上刚才说的话。`,
  quotaSpentFromStart: `自备${UNPAID}，现在没有翻译。请结束后给接口充值，千问还要${PAY_PER_USE}，或改用平台服务。`,
  /** These two are said when the voice can't speak the opening. It is a service of its own, which new accounts often lack. */
  keyRefusedAtStart:
    '自备接口的密钥被翻译服务拒绝（填错、过期或没有开通语音合成），翻译没有开始。请到服务商的网站核对密钥和开通情况，或在“设置”里改用平台服务。',
  quotaSpentAtStart: `译音${UNPAID}，翻译没有开始。请先给接口充值，或${USE_ANOTHER_SERVICE}`,
  neverConnected: '连不上翻译服务，现在没有翻译。请检查网络、VPN 和电脑时间，结束翻译后重新开始；仍失败时请联系客服。',
  settingsRefused:
    '翻译服务不接受这场的设置，多半是所选的声音、翻译方向或新加的专用词，现在没有翻译。请结束翻译，改掉后重新开始；仍失败时请联系客服。',
  serviceAway: `翻译服务连不上，观众收不到新的翻译；恢复后会补上最近${KEPT_SPEECH}说的话。等不及时，请结束翻译，在“设置”里换服务或联系客服。`,
  /** For whoever has no other service to change to. */
  onlyServiceAway: `翻译服务连不上，观众收不到新的翻译；恢复后会自动继续，并补上最近${KEPT_SPEECH}说的话。一直不恢复时，请联系客服。`,
  /** The stop waits for the line (`LAST_WORDS_LIMIT_MS`), and no setting can be changed before it has ended. */
  stopWaitsForService:
    '翻译服务连不上，还有话没传给观众；两分钟内恢复，会补上刚才说的话。等不及时，请点翻译台上的红色圆形按钮，立即结束。',
  voiceNotConnectedAtStart: '连不上译音服务，翻译没有开始。请检查网络、VPN 和电脑时间后重新开始；仍失败时请联系客服。',
  microphoneMissing: '没找到实体麦克风，请插好麦克风后重新检测。',
  microphoneLost:
    '麦克风不见了，现在说的话不会被翻译。插好原来的麦克风，翻译会自动继续；要换另一个，请结束翻译后重新开始。',
  microphoneForbidden:
    '电脑不再允许使用麦克风，现在说的话不会被翻译。请在系统的隐私设置里允许使用麦克风，翻译会自动继续。',
  microphoneTaken:
    '麦克风打不开，可能正被其他程序独占，现在说的话不会被翻译。请关闭那个程序或重新插好麦克风，翻译会自动继续。',
  microphoneSilent: '麦克风没有声音传来。请重新插一下麦克风，或换一个麦克风后再开始。',
  microphoneHangs: '麦克风没有反应。请重新插一下麦克风；仍不行时，请重启电脑后再开始。',
  deviceListHangs: '读不到声音设备，可能是摄像头或虚拟摄像头卡住了。请关闭虚拟摄像头，或重启电脑后再开始。',
  captureStopped: '麦克风没有声音传来，现在说的话不会被翻译。正在自动重新打开；一直不恢复时，请重新插一下麦克风。',
  microphoneMuted:
    '麦克风被静音了，现在说的话不会被翻译。请按耳机或键盘上的静音键，或在电脑的声音设置里取消静音，翻译会自动继续。',
  outputLost:
    '声音输出设备不见了，观众现在听不到译音。请检查虚拟声卡或耳机，接好后译音会自动恢复；要换另一个，请结束翻译后重新选择译音输出。',
  outputLostUnseen:
    '声音输出设备不见了，字幕窗也关着，观众收不到翻译。接好后译音会自动恢复；要换另一个，请结束翻译后重新选择译音输出；也可以先打开“字幕窗”。',
  voiceStopped: '译音中断了，观众现在只能看到字幕。要恢复译音，请结束翻译后重新开始。',
  subtitlesClosed: '字幕窗已关闭，观众现在看不到字幕，也听不到译音。请打开“字幕窗”。',
  subtitlesJustClosed: '字幕窗刚才被关掉了。要让观众看到字幕，请打开“字幕窗”。',
  outputBack: '声音输出设备已重新连接，请在直播软件里确认观众能听到译音。',
  /** Such as by headphones, which a message may have asked for. The streaming software perhaps still records the old device. */
  outputFollowed:
    '电脑换了默认的声音输出，译音也跟着换了。请在直播软件里确认观众能听到译音；听不到时，请在那里改选新的设备。',
  /** Software that records the computer's sound follows the system, away from the voice. */
  outputStayed:
    '电脑换了默认的声音输出，译音还在原来的设备上播放。请在直播软件里确认观众能听到译音；听不到时，请在那里改选原来的设备。',
  membershipOffline: '暂时连不上会员服务，翻译仍在继续。请检查网络；30 分钟内未恢复，本场会自动停止。',
  outage: `网络连不上，观众现在收不到新的翻译；恢复后会补上最近${KEPT_SPEECH}说的话。请检查网络；30 分钟内未恢复，本场会自动停止。`,
  serviceBusy: '正在保存或检查服务，请稍候再开始。',
  stopUnconfirmed: '译音与字幕已停止，但软件没有确认本场已结束。可以直接重新开始；如果无法开始，请重新打开软件。',
  pauseFailed: '暂停翻译未能安全完成，请使用“停止直播翻译”结束本场软件会话。',
  resumeFailed: '继续翻译失败，可稍后重试。',
  resumedWhileReconnecting: '已恢复收音，翻译接口正在限定次数内重连；只处理恢复后的新口播。',
  platformCannotPause: '平台接口暂不支持暂停恢复。如需重连，请停止直播翻译，完成结算后重开。',
  correctionWithoutSession: '请先开始千问真实同传，再提交本场纠错。',
  correctionOnPlatform: '平台接口请先停止并完成结算，更新词典后重新开播；本场不会复用已消费的连接票据。',
  correctionIncomplete: '请填写需要纠正的中文和以后希望采用的译法。',
  correctionUnsupported: '当前翻译服务不支持直播中自动切换译法会话',
  correctionNotReady: '真实翻译会话尚未准备好',
  correctionUnderWay: '另一个会话交接正在进行，请稍候',
  correctionRefused: '翻译服务没有接受新的译法，翻译照旧继续。请过一会儿再试。',
  correctionNeedsPause: '主播语音或云端译文尚未收尾，请停顿片刻后再提交纠错',
  diagnosticsNotSaved: '实时翻译诊断未保存，当前问题报告可能缺少停顿过程；翻译仍按原流程运行。',
  echo: '检测到译音可能回流进麦克风，疑似回授内容已替换为等长静音帧；请检查虚拟音频路由。',
  voiceInMicrophone:
    '麦克风听到了译音，已自动打开回声消除。请戴耳机，或在直播软件里关掉译音的外放，否则你的话可能漏译，译音也可能被再翻译一遍。',
  voicePastHeadphones:
    '麦克风听到了译音，已自动打开回声消除。请调小耳机音量；如果接的其实是音箱，请换成耳机，否则你的话可能漏译，译音也可能被再翻译一遍。',
  streamInMicrophone:
    '麦克风听到了几秒前的译音，多半来自正在播放这场直播的手机或电脑。请把它静音，否则译音会被反复翻译，观众会听到重复的话。',
  outputMissing: '没找到上次使用的声音输出设备，观众会听不到译音。请接好设备，或重新选择译音输出，再开始翻译。',
  previewUnheard:
    '试听的声音进了虚拟声卡，你自己听不到，这是正常的；正在直播的话，观众会听到。想自己听，在直播软件里打开这个声音的监听。',
  outputCannotOpen: '所选同传声音输出设备无法打开；请检查虚拟音频设备后重试，平台直播不受影响',
  outputCannotStart: '同传声音播放通道无法启动；请检查输出设备后重试，平台直播不受影响',
  outputSuspended: '同传声音播放通道仍处于暂停状态；请检查输出设备后重试，平台直播不受影响',
  voiceReconnecting: '独立译音正在限定次数内重连；平台直播继续。',
  voiceUnavailable: '独立译音暂不可用；平台直播和字幕继续。',
  voiceRefused:
    '译音接口的密钥被拒绝（填错、过期或未开通），观众现在只能看到字幕。请结束翻译后改用平台服务，或联系客服更换密钥。',
  voiceUnpaid: `译音${UNPAID}，观众现在只能看到字幕。请给接口充值，译音会自动恢复。`,
  sentenceNotSpoken: '本句译音入队失败，已保留字幕；直播与后续句继续。',
  sentenceWithoutSource: '当前千问译文缺少可核对的同句原文关联，已保留在主播工作区，不对外显示或发声；后续句继续。',
  sentenceDropped: '千问当前句关联冲突，已丢弃该异常片段；直播与后续句继续。',
  sentenceRefused: '有一句话翻译服务没能处理，已跳过，观众没收到这一句；后续句继续。重要的内容请再说一遍。',
  sentenceCancelled: '有一句话的翻译中途被取消，观众可能没收到或没收全；后续句继续。重要的内容请再说一遍。',
  speechLost: `翻译中断或落后超过${KEPT_SPEECH}，有些话没能翻译，观众没收到。重要的内容请再说一遍。`,
  openingNotSpoken: '开场语音提示未能生成，请重试。',
} as const;

export const microphoneReplaced = (label: string) =>
  `麦克风已改用“${label}”，因为上次选的没有接好，或是虚拟声卡。要换别的，请在“设置”里选择。`;

export const microphoneBack = (label: string) => `麦克风已换回“${label}”，因为它又接上了。要换别的，请在“设置”里选择。`;

export const MICROPHONE_REPLACED =
  /^麦克风已(?:改用“.{1,200}”，因为上次选的没有接好，或是虚拟声卡|换回“.{1,200}”，因为它又接上了)。要换别的，请在“设置”里选择。$/;

/** Part of what is said after a stop. It is no longer true once the seller has decided on all of them. */
export const CORRECTIONS_WAIT = /\d 条非高风险纠错已放入“设置”的“专用词”，等你确认。/;

/** Notices with figures or names in them. */
export const LIVE_NOTICE_PATTERNS = [
  MICROPHONE_REPLACED,
  /^译音积压，已跳过 \d{1,4} 句（本场共 \d{1,5} 句），观众没听到这几句。$/,
  /^检测到收音数据中断，最长间隔 \d{1,7} ms；请检查设备负载或弱网环境。$/,
];

const STOP_NOTICES = [LIVE_NOTICES.stopUnconfirmed, ...Object.values(SESSION_STOP_MESSAGES)];

/** Why a session has ended, and behind that what became of its last words and its corrections. */
export const STOP_REPORT = new RegExp(`^(?:${STOP_NOTICES.join('|')}) [\\p{Script=Han}\\d，、；。“” ]+$`, 'u');

const PASSING_NOTICES = [
  // One shout or a strip of packing tape is enough for them, and the next one brings them back.
  LIVE_NOTICES.clipping,
  LIVE_NOTICES.noisy,
  LIVE_NOTICES.outputBack,
  LIVE_NOTICES.outputFollowed,
  LIVE_NOTICES.outputStayed,
  LIVE_NOTICES.subtitlesJustClosed,
  LIVE_NOTICES.previewUnheard,
  LIVE_NOTICES.voiceInMicrophone,
  LIVE_NOTICES.voicePastHeadphones,
  LIVE_NOTICES.streamInMicrophone,
  LIVE_NOTICES.sentenceNotSpoken,
  LIVE_NOTICES.sentenceWithoutSource,
  LIVE_NOTICES.sentenceDropped,
  LIVE_NOTICES.sentenceRefused,
  LIVE_NOTICES.sentenceCancelled,
];

/** It tells of a moment that is over, not of a state: no later message will say that all is well again. */
export function isPassingNotice(text: string): boolean {
  return isOneOf(text, PASSING_NOTICES) || [...LIVE_NOTICE_PATTERNS, SERVICE_CHANGE].some((rule) => rule.test(text));
}

/** Notices that hold more than their fixed words, such as a provider's error, and what is shown in their place. */
export const QUOTING_NOTICE_RULES = [
  [/；平台直播继续，译音连接仅按限定次数恢复。$/, LIVE_NOTICES.voiceReconnecting],
  [/^本句译音入队失败：/, LIVE_NOTICES.sentenceNotSpoken],
  [/^继续翻译失败：/, LIVE_NOTICES.resumeFailed],
  [/真实接口在替换握手阶段/, LIVE_NOTICES.correctionRefused],
] as const;
