// What the message line says after a start: who translates, what the audience gets, and what is still unproven.
import type { Settings } from '../../../src/shared/host/settings.ts';
import { providerDisplayName } from '../../messages/provider-name.ts';
import type { LiveMemoryContext } from '../../state/records/live-record.ts';
import type { StartOutcome } from '../start/start-session.ts';

export interface StartedFacts {
  readonly settings: Settings;
  readonly outcome: StartOutcome;
  readonly memory: Pick<LiveMemoryContext, 'appliedCount' | 'productKnowledge'>;
  /** The maker pays for the platform session. */
  readonly free: boolean;
  /** The platform session's translation comes with speech. */
  readonly hostedAudio: boolean;
  readonly styleLabel: string | undefined;
}

function lead({ settings: { outputMode, apiSource, provider }, free }: StartedFacts): string {
  // Original output is tested first because the API source and provider then choose nothing: a
  // platform source with original output still reads as no vendor called.
  if (outputMode === 'original') return '本场不调用语音翻译厂商';
  if (apiSource === 'platform')
    return free ? '本场使用平台接口，公测期间免费使用' : '本场使用已确认报价的平台接口，按实际模型用量计费';
  return `本场由会员手动选择${providerDisplayName(provider)}兼容接口；发生故障只暂停并提示，不自动切换`;
}

function productPiece({ productKnowledge: product }: StartedFacts['memory']): string {
  // The piece is empty or starts with its own space, so the join in translatingBody needs no
  // separator.
  if (!product?.applied) return '';
  return ` 其中 ${product.termCount} 条来自本场已确认商品“${product.productName}”；商品代词不做强制映射，公屏回复仍须在发送前确认指代。`;
}

function translatingBody({ settings, memory, hostedAudio, styleLabel }: StartedFacts): string {
  // Off the platform, Qwen always counts as speaking with the model's own voice; on the platform
  // it does so only when the hosted session returns audio. With hostedAudio false the text names
  // the style label instead, or 自然型 when that label is undefined or empty.
  const modelVoice = settings.provider === 'qwen' && (settings.apiSource !== 'platform' || hostedAudio);
  return [
    `真实接口会话已建立，本场声音采用“${modelVoice ? '模型原生声音' : styleLabel || '自然型'}”。`,
    modelVoice ? '千问直接生成流式译音' : '实时翻译稳定句段直接发声',
    `，不进行第二次文字模型调用；已载入 ${memory.appliedCount} 条本场参考译法。`,
    productPiece(memory),
    settings.liveMixEnabled ? '原声和译音正在同一虚拟设备中混合输出；' : '当前只做本机译音播放；',
    '字幕窗口只接收本轮真实事件；仍须用 LIVE Studio/OBS 回录和 TikTok 观众端证据完成验收。',
  ].join('');
}

function body(facts: StartedFacts): string {
  // Recovery is looked at before the output mode, so this text takes the place of the voice, term
  // count and original-sound texts. The lead and the public chat tail still stand around it.
  if (facts.outcome === 'recovering')
    return '软件和收音保持运行，翻译接口正在限定次数内后台重连；当前异常片段不会缓存或补发，也不会跳到安全停止页面。';
  if (facts.settings.outputMode !== 'original') return translatingBody(facts);
  return facts.settings.liveMixEnabled
    ? '已进入仅原声状态：麦克风原声正送入所选虚拟音频设备；必须在 LIVE Studio/OBS 回录和观众端确认后，才能标记平台声音通过。'
    : '已进入仅原声安全状态：本机正在收音，但没有向直播设备输出；不能据此宣称 TikTok 观众端可听。';
}

function publicChatTail({ publicChat }: Settings): string {
  if (!publicChat.enabled) return '';
  const replies = publicChat.autoReplyEnabled
    ? '已确认商品属性和敏感问题保守口径会自动直发；只有第三方确认出现在公屏的消息才计为送达，公屏失败不影响同传或平台直播。'
    : '自动回复已关闭，本场只翻译公屏内容；公屏失败不影响同传或平台直播。';
  return ` 公屏是独立链路，另用 Qwen-MT 与 VodIvezi；正在连接真实直播弹幕。${replies}`;
}

export function startMessage(facts: StartedFacts): string {
  // The full stop is added here, so no text from lead may end with one. The tail is empty or
  // brings its own leading space.
  return `${lead(facts)}。${body(facts)}${publicChatTail(facts.settings)}`;
}
