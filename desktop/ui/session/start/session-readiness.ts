// Writes on the workbench's microphone card whether the seller may speak now, or what is still being connected. The shell
// goes by the translation alone.
import type { ProviderLink } from '../connection/provider-link.ts';
import { speakerFeedbackHint } from '../devices/speaker-feedback-hint.ts';
import type { InputStopLifecycle } from '../input/input-stop-lifecycle.ts';
import type { SeparateVoice } from '../output/voices/separate-voice.ts';
import type { SessionContext } from '../session-context.ts';
import type { SessionEnding } from '../stop/session-ending.ts';

interface Neighbours {
  readonly ctx: SessionContext;
  readonly ending: SessionEnding;
  readonly input: InputStopLifecycle;
  readonly link: ProviderLink;
  readonly separateVoice: SeparateVoice;
}

/**
 * Keeps no state of its own. Each `render` works out the texts anew from the neighbours, so it may
 * be called at any time and as often as something changes.
 */
export class SessionReadiness {
  readonly #parts: Neighbours;

  constructor(parts: Neighbours) {
    this.#parts = parts;
  }

  render(): void {
    const { ctx, ending, input, link, separateVoice } = this.#parts;
    const { window } = ctx;
    // Once the session is ending, or while it is not live, nothing is written, so a late callback
    // cannot overwrite the texts of a stop.
    if (ending.begun || !window.facts().liveRunning) return;
    // What a session does not use counts as ready: one without translation does not wait for the
    // link, and one without the separate voice does not wait for that.
    const translationReady = !ctx.translates || link.usable;
    const voiceReady = !ctx.splitTtsEnabled || separateVoice.ready;
    if (input.isOpen && translationReady && voiceReady) {
      window.showMicrophoneStatus('可以开始讲话', this.#readyDetail());
      return window.setRuntimeState('running', ctx.translates ? '真实同传中' : '仅原声');
    }
    // The summary names the first thing that is missing, in the order microphone, translation,
    // voice. With an open microphone and both others missing, it tells of the translation service.
    const awaited = translationReady ? '译音尚未就绪，请稍候' : '正在连接翻译服务，请稍候';
    const summary = input.isOpen ? awaited : '正在连接麦克风';
    window.showMicrophoneStatus(summary, '等到显示“可以开始讲话”后再开始口播；准备耗时单独统计');
    window.setRuntimeState('running', translationReady ? '译音连接准备中' : '翻译连接准备中');
  }

  #readyDetail(): string {
    const { ctx, link } = this.#parts;
    if (!ctx.translates) return '本机收音已就绪';
    const { microphoneId, outputDeviceId, outputMode } = ctx.settings;
    const isQwen = ctx.provider === 'qwen';
    // Confirmed only if the link's value equals the requested one: 800 asked and 800 on the link
    // shows 800 ms, while any other value gives the unconfirmed text. Only Qwen sessions show
    // either.
    const silence =
      link.qwenSilenceDurationMs === ctx.requestedSilenceMs
        ? `停顿等待 ${link.qwenSilenceDurationMs} ms 已确认`
        : '停顿等待设置未确认，沿用服务端实际值';
    const microphoneLabel = ctx.window.selectedMicrophoneLabel();
    const outputLabel = ctx.window.selectedOutputLabel();
    // Conditions that do not hold leave `false` in the list, which the filter removes before
    // joining, so no empty separators appear.
    return [
      `本机收音与翻译${outputMode === 'voice' ? '、译音' : ''}已就绪`,
      isQwen && silence,
      speakerFeedbackHint({ microphoneId, microphoneLabel, outputDeviceId, outputLabel, outputMode }),
      isQwen && Object.keys(this.#parts.link.phrases).length === 0 && '添加商品名可提升准确度',
    ]
      .filter(Boolean)
      .join(' · ');
  }
}
