// What a preflight tells the seller: of the membership, of the service, and of a check that has passed.
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { MembershipSnapshot } from '../../../src/shared/membership/membership-types.ts';
import { membershipStatusLabel } from '../../account/membership/membership-rules.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';
import type { MessageTone } from '../../state/message-line.ts';
import type { ChatVerdict } from './chat-preflight.ts';

/** One cell of the status strip. */
export type StatusTexts = readonly [summary: string, detail: string];

/**
 * Built once every check has passed; the functions below turn it into the texts of a start without
 * reading other state.
 */
export interface PassedPreflight {
  /** The effective ones. */
  readonly settings: Settings;
  readonly outputLabel: string;
  /**
   * Comes without its closing mark, because outcomeTexts adds one. When present it shows up in the
   * message alone, not in the boundary or the detail.
   */
  readonly mixWarning: string | undefined;
  readonly chat: ChatVerdict;
}

/**
 * Chat does not hold up a translation, so a chat that is off or unchecked still reads as ready.
 * Only a failed one gives an error.
 */
const READINESS_BY_CHAT = {
  off: 'ready',
  unchecked: 'ready',
  ready: 'ready',
  unproven: 'configured',
  failed: 'error',
} as const;

/**
 * Returns a refusal for whatever it is given, an active membership included, so ask for it only
 * after the membership has been turned down. A null snapshot reads the same as an unconfigured
 * service.
 */
export function membershipRefusal(snapshot: MembershipSnapshot | null): string {
  if (!snapshot?.configured) return '会员服务不可用，请在会员页查看状态或联系服务人员。';
  if (!snapshot.authenticated) return '尚未登录，请点击“登录会员”后再开始翻译。';
  return `${membershipStatusLabel(snapshot.membership?.status)}，请在会员页续费或联系服务人员恢复。`;
}

/**
 * The order decides: original sound needs no service at all, and a platform session is not judged
 * by a probe, so the probe's age matters only for the seller's own connection.
 */
export function serviceStatus({ apiSource, outputMode, provider }: Settings, probeAgeMs: number | null): StatusTexts {
  if (outputMode === 'original') return ['仅原声无需接口', '本场不会调用翻译服务'];
  if (apiSource === 'platform') return ['平台报价可用', '开始前确认本场单价与最多扣费金额；确认后才连接翻译服务。'];
  const providerName = providerDisplayName(provider);
  if (probeAgeMs === null) return ['未测试（可直接开始）', `${providerName}由会员手动选择；开始后才建立真实接口会话`];
  // Never shows zero seconds: an age of 300 ms rounds to 0 and is raised to 1, while 59,600 ms
  // reads as 60.
  const seconds = Math.max(1, Math.round(probeAgeMs / 1000));
  return ['当前接口已测试', `${providerName}在 ${seconds} 秒前测试通过；开始不会重复运行测试`];
}

function audioBinding({ settings, outputLabel }: PassedPreflight): StatusTexts {
  const speaks = settings.outputMode === 'voice';
  const percent = (volume: number) => `${Math.round(volume * 100)}%`;
  // Comes before the test for speech, because a live mix also carries the original sound when no
  // translated voice is produced. A volume of 0.35 reads as 35%.
  if (settings.liveMixEnabled) {
    const mix = `原声 ${percent(settings.sourceVolume)} · 译音 ${speaks ? percent(settings.translatedVolume) : '关闭'}`;
    return ['直播混音路由已就绪', `${outputLabel} · ${mix}；仍需在 LIVE Studio/OBS 选择对应录音端并回录确认`];
  }
  if (speaks) return ['本机译音已就绪', `${outputLabel}；当前仅本机播放，不代表 TikTok/OBS 已收到声音`];
  return ['本场不输出译音', 'TikTok/OBS 观众端仍需现场确认'];
}

function chatSentenceOf({ outcome, problem }: ChatVerdict): string {
  if (outcome === 'unchecked') return '公屏另行检查和连接，不影响开始翻译。';
  if (outcome === 'ready') return '公屏文字翻译与服务授权预检通过；直播间收取与送达尚未验证。';
  // Reached by an unproven or failed chat. One closing 。 is cut from the problem so that the
  // sentence does not end in two; a missing or empty problem gets the general text.
  return `公屏未就绪：${problem?.replace(/。$/, '') || '公屏检查尚未完成'}。`;
}

function outcomeTexts({ settings, mixWarning, chat }: PassedPreflight) {
  const provider = settings.outputMode === 'original' ? '无（仅原声）' : providerDisplayName(settings.provider);
  const voice = `语音服务当前手动选择${provider}；接口测试可跳过，故障时不会自动切换；`;
  const warning = mixWarning ? ` 注意：${mixWarning}。` : '';
  // Leaves early, so chatSentenceOf, which has no wording for a chat that is off, is not asked
  // about one.
  if (chat.outcome === 'off')
    return {
      boundary: `${voice}本场未启用公屏。 会员、本机设备与接口配置已通过；真实接口连接和 TikTok/OBS 观众端仍需开始后验收。`,
      detail: '会员、本机设备与接口配置已通过；接口测试不是开始前置条件，真实接口连接和 TikTok 观众端待开始后确认。',
      message: `${voice}本场未启用公屏。 开播前必要检查已通过。麦克风与配置可用；真实接口和直播平台声音仍需开始后确认。${warning}`,
    };
  const chatSentence = chatSentenceOf(chat);
  const detail = `会员、本机设备与语音配置已检查；${chatSentence}`;
  return { boundary: `${voice}公屏另用 Qwen-MT 与 VodIvezi。 ${detail}`, detail, message: chatSentence + warning };
}

function messageTone({ chat, mixWarning }: PassedPreflight): MessageTone {
  // Failure outranks the rest. Success needs both a chat that is off and no mix warning; a ready
  // chat still gives the normal tone, as its delivery is unproven.
  if (chat.outcome === 'failed') return 'error';
  return chat.outcome !== 'off' || mixWarning ? 'normal' : 'success';
}

export function passedPreflightTexts(passed: PassedPreflight) {
  return {
    ...outcomeTexts(passed),
    binding: audioBinding(passed),
    readiness: READINESS_BY_CHAT[passed.chat.outcome],
    tone: messageTone(passed),
  };
}
