// The privacy settings: the voice clone, the public chat and the AI label, each with its separate consent.
import type { HostBridge } from '../../../src/shared/bridge/bridge-sides.ts';
import type { ConsentState, ConsentType } from '../../../src/shared/membership/membership-types.ts';
import { setDisabled, type Control } from '../../dom/busy.ts';
import { shellButton, shellToggle, statusLine } from '../../dom/controls.ts';
import { askConfirmation } from '../../dom/questions.ts';
import { shellElement, shellTextElement, type Child } from '../../dom/shell-element.ts';
import { setHidden, setText } from '../../dom/update.ts';
import { markLifetime, runPanelAction } from '../panel-action.ts';
import { askConsent, hasConsent } from './consent-dialog.ts';

export interface VoiceCloneModel {
  readonly id: string;
  readonly label: string;
}

export interface PrivacyPorts {
  readonly host: Pick<HostBridge, 'setSeparateConsent'>;
  /**
   * Null when the present choice of service has no voice to clone. Asked again at each draw.
   */
  voiceCloneModel(): VoiceCloneModel | null;
  voiceCloneRequested(): boolean;
  selectVoiceClone(selected: boolean): void;
  /** The host has removed the chat's credentials along with the consent. */
  chatWithdrawn(): void;
}

const CHAT_QUESTION = '停用直播公屏后，本机保存的公屏凭据会被删除，再次使用需要重新同意并填写。\n确定停用吗？';
// Only a separate voice can be given a text to speak, and only one road has it.
const AI_NOTICE =
  '译文和译音由人工智能生成，可能有误。字幕带有“AI生成”标识。开场语音提示只在使用自备的豆包接口时播放；使用其他服务时，请你自行告知观众。';

/** `signal` ends when the view is disposed or its account has gone. */
export function buildPrivacyView(ports: PrivacyPorts, initial: ConsentState, signal: AbortSignal): HTMLElement {
  // The view's one copy of the consents. `change` replaces it whole with the host's reply, and
  // `draw`, `ask` and the switches read it from here.
  let consents = initial;
  const line = statusLine();
  const cloneNote = note();
  const clone = toggle('下一场使用我的声音', switchVoiceClone);
  const revokeClone = button('撤回声音复刻同意', withdrawVoiceClone);
  const chatNote = note();
  const revokeChat = button('停用并删除本机凭据', withdrawChat);
  // The switch shows the opposite of the stored consent: on means that `explicit_label_off` is not
  // granted. Turning it on therefore withdraws that consent without a question, and turning it off
  // has to ask for it.
  const opening = toggle('开场语音提示', (on) =>
    on ? change('explicit_label_off', false) : ask('explicit_label_off'),
  );

  function button(label: string, work: () => Promise<unknown>): HTMLButtonElement {
    const element = shellButton(label, () => void act(element, work), 'danger');
    return element;
  }

  function toggle(label: string, work: (on: boolean) => Promise<unknown>) {
    // The callback names `box` before its declaration. That works because it runs only when the
    // switch is used, after both constants are set. The initial false is replaced by the first
    // `draw`.
    const element = shellToggle(label, false, (on) => void act(box, () => work(on)));
    const box = element.querySelector('input')!;
    return { element, box };
  }

  /** The draw puts a switch back when its change was declined or failed. */
  async function act(controls: Control, work: () => Promise<unknown>): Promise<void> {
    await runPanelAction({ mark: markLifetime(signal), line, controls, failureText: '' }, work);
    draw();
  }

  async function change(type: ConsentType, granted: boolean): Promise<void> {
    // Sends back the text version that came with the present consents. If the call rejects,
    // `consents` keeps its old value and the error goes on to the caller.
    consents = await ports.host.setSeparateConsent({
      consent_type: type,
      granted,
      text_version: consents.text_version,
    });
    // Needed besides the draw in `act`: when the consent dialog calls this, the view is up to date
    // before that dialog closes.
    draw();
  }

  function ask(type: ConsentType): Promise<boolean> {
    // With `change` as the grant, a true answer means that the host has accepted the consent and
    // `consents` already contains it.
    return askConsent(type, () => change(type, true), signal);
  }

  async function switchVoiceClone(on: boolean): Promise<void> {
    // Off selects false without a question. On with a consent selects true at once. On without one
    // waits for the dialog and selects its answer. Switching off leaves the consent itself in
    // place; only the button below withdraws it.
    ports.selectVoiceClone(on && (hasConsent(consents, 'voice_clone') || (await ask('voice_clone'))));
  }

  function withdrawVoiceClone(): Promise<void> {
    // At once: the next session must not clone the voice even if the service cannot be reached.
    ports.selectVoiceClone(false);
    // If this fails, the voice stays deselected but the consent still counts as given, so the
    // button remains visible for another try.
    return change('voice_clone', false);
  }

  async function withdrawChat(): Promise<void> {
    if (!(await askConfirmation(CHAT_QUESTION, signal))) return;
    // `chatWithdrawn` must wait for this: a rejection skips it, and the credentials aren't
    // reported as gone while the consent still stands.
    await change('vodivezi_channel', false);
    ports.chatWithdrawn();
  }

  // Takes everything from the ports and `consents`, and nothing from the controls themselves, so
  // it can run at any time and as often as needed.
  function draw(): void {
    const model = ports.voiceCloneModel();
    // Gives three cases. Without a model the switch is hidden. With a model but without the
    // feature it is visible and disabled. With both it can be used. `voiceCloneNote` explains the
    // same three cases in words.
    const offered = model !== null && consents.features.voice_clone;
    setText(cloneNote, voiceCloneNote(model, offered));
    setHidden(clone.element, model === null);
    setDisabled(clone.box, !offered);
    clone.box.checked = ports.voiceCloneRequested();
    // Depends on the consent alone, not on `offered`: a consent can be withdrawn even while the
    // chosen service has no voice clone.
    setHidden(revokeClone, !hasConsent(consents, 'voice_clone'));
    const chatAllowed = hasConsent(consents, 'vodivezi_channel');
    setText(chatNote, chatAllowed ? '你已同意通过第三方服务 VodIvezi 接收评论和发送回复。' : '公屏翻译未开启。');
    setHidden(revokeChat, !chatAllowed);
    opening.box.checked = !hasConsent(consents, 'explicit_label_off');
  }

  draw();
  return shellElement(
    'div',
    'privacy-view',
    section('声音复刻', cloneNote, clone.element, revokeClone),
    section('直播公屏', chatNote, revokeChat),
    section('AI标识', note(AI_NOTICE), opening.element),
    line,
  );
}

function voiceCloneNote(model: VoiceCloneModel | null, offered: boolean): string {
  if (!model) return '当前翻译服务不提供声音复刻。';
  return offered ? `由${model.label}让译音接近你的音色，只对下一场平台同传生效。` : '声音复刻需要有效会员资格。';
}

function note(text = ''): HTMLElement {
  return shellTextElement('small', text, 'tf-muted');
}

function section(title: string, ...children: readonly Child[]): HTMLElement {
  return shellElement('section', '', shellTextElement('h3', title), ...children);
}
