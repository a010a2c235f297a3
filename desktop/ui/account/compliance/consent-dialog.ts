// The question for one separate consent. Its wording follows the privacy policy, and needs the operator's approval.
import type { ConsentState, ConsentType } from '../../../src/shared/membership/membership-types.ts';
import { shellButton } from '../../dom/controls.ts';
import { whenEnded } from '../../dom/lifetime.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { runPanelAction } from '../panel-action.ts';
import { openNoticeDialog } from './notice-dialog.ts';

/**
 * `explicit_label_off` runs the other way round from its neighbours: granting it turns something
 * off, so its button agrees to a closing.
 */
const CONSENT_TEXTS: Readonly<Record<ConsentType, { title: string; points: readonly string[]; agree: string }>> = {
  voice_clone: {
    title: '声音复刻单独同意',
    points: [
      '开启后，阿里云百炼会根据你的语音提取声音特征，使译音接近你的音色。',
      '声音特征属于敏感个人信息，一旦泄露可能被用于冒充你。',
      '只能复刻你本人的声音，或已取得明确授权的声音。',
    ],
    agree: '同意并开启',
  },
  vodivezi_channel: {
    title: '直播公屏单独同意',
    points: [
      '你的 TikTok 账号名和会话 Cookie 会按功能需要发送给第三方中转服务 VodIvezi，用于接收评论和发送回复。Cookie 可以代表你的账号进行操作。',
      'VodIvezi 不是 TikTok 的官方接口，可能随时不可用，也可能使你的直播账号受到平台限制。',
      'VodIvezi 和 TikTok 可能位于中国境外。需要翻译的评论和回复会发送给阿里云。',
    ],
    agree: '同意并开启',
  },
  explicit_label_off: {
    title: '关闭开场语音提示',
    points: [
      '关闭后，开场时不再向观众播放人工智能语音提示。',
      '你需要自行依法向观众说明译音由人工智能生成。',
      '字幕上的“AI生成”标识不受影响。',
    ],
    agree: '同意并关闭',
  },
};

/**
 * Both conditions must hold on the same row: a row that is still listed but no longer active
 * doesn't count, and an empty list means no consent.
 */
export function hasConsent({ consents }: ConsentState, type: ConsentType): boolean {
  return consents.some((row) => row.consent_type === type && row.active);
}

/** Resolves with true once `grant` has succeeded. After a failure the dialog stays open for another try. */
export function askConsent(type: ConsentType, grant: () => Promise<unknown>, signal: AbortSignal): Promise<boolean> {
  const { title, points, agree } = CONSENT_TEXTS[type];
  const { promise: granted, resolve } = Promise.withResolvers<boolean>();
  // The button has to exist before the dialog that carries it, and `accept` needs that dialog. The
  // arrow function puts off the lookup of `accept` until the click, when both are there.
  const action = shellButton(agree, () => void accept(), 'primary');
  const dialog = openNoticeDialog(title, { signal, dismiss: '暂不同意', action });
  const accept = () =>
    runPanelAction({ mark: dialog.mark, line: dialog.line, controls: action, failureText: '' }, async () => {
      // If this rejects, neither line below runs, so the promise stays pending until another try
      // succeeds or the dialog ends.
      await grant();
      // Must come before `close`: closing ends the dialog's signal, whose handler resolves with
      // false, and a promise keeps its first result.
      resolve(true);
      dialog.close();
    });
  dialog.content.append(
    shellElement('ul', 'tf-dialog-points', ...points.map((point) => shellTextElement('li', point))),
    shellTextElement('small', '不同意不影响基本的同传功能；同意后也可以随时在隐私设置中撤回。', 'tf-muted'),
  );
  // Covers each way in which the dialog ends without consent, including the end of the caller's
  // `signal`, so the caller isn't left waiting. After an agreement this second resolve has no
  // effect.
  whenEnded(dialog.signal, () => resolve(false));
  return granted;
}
