// The texts and marks of the home screen.
import { languageName } from '../../../../src/shared/memory/history-languages.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import { playsNothing, playsVoice } from '../../../state/streamed-microphone.ts';
import { isOutputMissing, missesHeadphones, speakerWarning } from '../../snapshot/output.ts';
import { canSpeak, checkOf, type ShellPublicChat, type ShellSnapshot } from '../../snapshot/shell-snapshot.ts';
import type { MarkState } from '../../widgets/blocks.ts';

const TO_LIVE_SOFTWARE = '译音送到直播软件；你这边听不到译音，属正常';
/**
 * Said only for an output that is not virtual and where no headphones are missed.
 */
const ON_THIS_COMPUTER =
  '译音在这台电脑播放：直播软件采集汀帆的声音后，观众才听得到。用外放时麦克风可能收到喇叭的声音，影响识别，建议戴耳机';
const PAST_THE_HEADPHONES =
  '译音在这台电脑播放：直播软件采集汀帆的声音后，观众才听得到。译音现在不从你的耳机放出；戴耳机时，请在“译音输出”里选耳机';
const MUTE_AGAIN = '上一场没有译音。这一场请在直播软件里把麦克风静音，否则观众会同时听到你的原话。';
/**
 * The record has an entry for each of the three statuses, with 'attention' drawn as 'alert'.
 * 'neutral' means more than a colour: the readiness row asks for a word only while the microphone
 * has this mark.
 */
const MICROPHONE_MARKS = { ready: 'ready', attention: 'alert', pending: 'neutral' } as const;

/**
 * What one item of the readiness row shows: the mark, and the words that explain it.
 */
export interface Readiness {
  readonly state: MarkState;
  readonly detail: string;
}

export interface Silence {
  readonly text: string;
  /** What the viewers get once the button is pressed: subtitles, the voice, or a service that can speak. */
  readonly remedy: 'subtitles' | 'voice' | 'service';
}

const onOrOff = (on: boolean) => (on ? SHELL_TEXT.enabled : SHELL_TEXT.disabled);

/** An empty text means that its line is hidden. */
export function homeView(snapshot: ShellSnapshot, showsMoney: boolean) {
  const { output, outputMode, publicChat } = snapshot;
  const speaks = outputMode !== 'subtitles';
  // Matters only if the output is not virtual. With a virtual one the next line takes
  // TO_LIVE_SOFTWARE, whatever is known of the headphones.
  const onThisComputer = missesHeadphones(output) ? PAST_THE_HEADPHONES : ON_THIS_COMPUTER;
  const description = output.isVirtual ? TO_LIVE_SOFTWARE : onThisComputer;
  // A missing device has its own warning.
  const plays = playsVoice(snapshot) && !isOutputMissing(output.choices, output.id);
  return {
    speaks,
    silence: silence(snapshot),
    description: plays ? description : '',
    speakerWarning: speakerWarning(snapshot),
    microphoneWarning: playsVoice(snapshot) && snapshot.microphoneLeftOpen ? MUTE_AGAIN : '',
    microphone: microphoneReadiness(snapshot),
    routing: routingReadiness(snapshot),
    subtitles: subtitleReadiness(snapshot),
    billingNote: billingNote(snapshot, showsMoney),
    chatLink: chatLink(publicChat),
  };
}

/** Null while the viewers will hear the translation. */
function silence(snapshot: ShellSnapshot): Silence | null {
  const { outputMode, voiceMuted, language, service, subtitle } = snapshot;
  // For sales with a translated voice the seller has muted his own, and the viewers would now hear nothing at all.
  const ownVoice = playsNothing(snapshot) ? `${SHELL_TEXT.routeOwnVoice}。` : '';
  // Has to come before the check for 'voice': in that mode a muted voice is silent as well, and
  // the early return would hide it. It also wins over a closed subtitle window.
  if (voiceMuted) return { text: `译音比例为 0，观众听不到译音。${ownVoice}`, remedy: 'voice' };
  if (outputMode === 'voice') return null;
  // If the service can speak the language, turning the voice on is enough. If not, the button
  // leads to the settings, where another service can be chosen.
  const remedy = canSpeak(snapshot) ? 'voice' : 'service';
  const mute = `${service.label}不能说${languageName(language)}`;
  if (outputMode === 'original')
    return { text: ownVoice ? `现在没有翻译，也不播放原声。${ownVoice}` : '现在只播放原声，观众听不到译音。', remedy };
  // Subtitles are now the only way to the viewers. With the window closed, opening it is the
  // remedy even if the service cannot speak: the text then names both causes, but the button says
  // 'subtitles', not 'service'.
  if (!subtitle.visible) {
    const cause = remedy === 'voice' ? '现在只用字幕' : `${mute}，只能用字幕`;
    return { text: `${cause}，而字幕窗已关闭，观众看不到也听不到翻译。${ownVoice}`, remedy: 'subtitles' };
  }
  const cause = remedy === 'voice' ? '现在只显示字幕，观众听不到译音。' : `${mute}，观众只看得到字幕，听不到译音。`;
  return { text: cause + ownVoice, remedy };
}

/** A problem is told also to a seller who has no key for the relay. */
function chatLink({ available, enabled, problem }: ShellPublicChat): string {
  if (problem) return `${SHELL_TEXT.publicChat} · 需要处理：${problem}`;
  // Without a problem and without an available chat the text is empty, and the home screen hides
  // the link.
  return available ? `${SHELL_TEXT.publicChat} · ${onOrOff(enabled)}` : '';
}

function microphoneReadiness(snapshot: ShellSnapshot): Readiness {
  const check = checkOf(snapshot, 'microphone');
  // A check that is not there counts as pending and gives the neutral mark. `||` rather than `??`
  // lets an empty detail fall back to the unknown text too.
  return { state: MICROPHONE_MARKS[check?.status ?? 'pending'], detail: check?.detail || SHELL_TEXT.unknown };
}

function routingReadiness(snapshot: ShellSnapshot): Readiness {
  // Asked first, because the state of the audio check says nothing when there is no sound to
  // collect. The item is then neutral, not an alert.
  if (playsNothing(snapshot))
    return { state: 'neutral', detail: snapshot.outputMode === 'subtitles' ? '只采集字幕窗' : '不用采集声音' };
  const check = checkOf(snapshot, 'audio');
  if (check?.status === 'ready') return { state: 'ready', detail: SHELL_TEXT.routeReady };
  // Whatever is not ready is an alert here, also a pending or absent check. A virtual output shows
  // the detail of the check, or the manual hint if that is empty. Any other output shows that the
  // sound plays on this computer, even if the check has a detail.
  return { state: 'alert', detail: snapshot.output.isVirtual ? check?.detail || SHELL_TEXT.routeManual : '本机播放' };
}

function subtitleReadiness(snapshot: ShellSnapshot): Readiness {
  const check = checkOf(snapshot, 'overlay');
  const { visible } = snapshot.subtitle;
  // The check decides if there is one, even against the visibility of the window. A closed window
  // gives at most a neutral mark, as a start opens it by itself.
  const ready = check ? check.status === 'ready' : visible;
  return { state: ready ? 'ready' : 'neutral', detail: check?.detail || onOrOff(visible) };
}

function billingNote({ service, publicBetaEnabled, balance }: ShellSnapshot, showsMoney: boolean): string {
  // The order of these lines is the rule. An own key wins over the public beta, and the beta note
  // is free of prices, so it is shown even where money is not.
  if (service.source === 'byok') return SHELL_TEXT.byokBilling;
  if (publicBetaEnabled) return '公测期间免费使用';
  if (!showsMoney) return '';
  const rates = balance.perMinuteBeans;
  // With a typical rate of 3 and a continuous one of 5 the note reads "参考：常见直播约 3 豆/分钟，连续说话约 5
  // 豆/分钟". Without rates it says that the price is pending.
  return rates
    ? `参考：常见直播约 ${rates.typical} 豆/分钟，连续说话约 ${rates.continuous} 豆/分钟`
    : SHELL_TEXT.pricePending;
}
