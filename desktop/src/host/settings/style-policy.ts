// The presenter styles: how the separate Qwen voice delivers a translation. A style never changes the words.
import type { PresenterStyle, Settings, StyleCatalog } from '../../shared/host/settings.ts';
import { plainLine } from '../../shared/text.ts';
import { asRecord, deepFreeze } from '../../shared/values.ts';

export const NATURAL_TTS_MODEL = 'qwen3-tts-flash-realtime';
export const INSTRUCT_TTS_MODEL = 'qwen3-tts-instruct-flash-realtime';

/**
 * Stored settings refer to a style by its `id`, so a renamed one would turn existing records into
 * 'natural'. `instructTts` decides the model, and an `instruction` is sent in English whatever the
 * label's language.
 */
const PRESENTER_STYLES = deepFreeze([
  {
    id: 'natural',
    label: '自然型',
    description: '自然清楚，不额外指定情绪。',
    instructTts: false,
    instruction: 'Speak naturally and clearly, without exaggerated emotion.',
  },
  {
    id: 'gentle',
    label: '温柔型',
    description: '声音柔和、温暖，适合生活分享和耐心讲解。',
    instructTts: true,
    instruction: 'Speak in a gentle, warm, soft, and reassuring tone while staying clear and natural.',
  },
  {
    id: 'friendly',
    label: '亲切型',
    description: '像和观众聊天，轻松亲近但不过度热情。',
    instructTts: true,
    instruction: 'Speak warmly and naturally, with friendly conversational energy.',
  },
  {
    id: 'energetic',
    label: '活力型',
    description: '声音积极、有活力，适合热场，但不会改变翻译文字。',
    instructTts: true,
    instruction: 'Speak with lively, positive energy suitable for a livestream host, without shouting.',
  },
  {
    id: 'professional',
    label: '专业型',
    description: '声音清楚、沉稳可信，适合参数和产品讲解。',
    instructTts: true,
    instruction: 'Speak in a calm, steady, professional tone with clear articulation.',
  },
  {
    id: 'brisk',
    label: '利落型',
    description: '声音节奏轻快利落，但不删减或改写翻译文字。',
    instructTts: true,
    instruction: 'Speak briskly and clearly with a light, confident rhythm.',
  },
  {
    id: 'custom',
    label: '自定义',
    description: '主播填写声音表达要求；只控制怎么念，不改变译文。',
    instructTts: true,
    instruction: 'Speak naturally and clearly while following the supplied delivery qualities only.',
  },
]) satisfies readonly PresenterStyle[];

/**
 * Taken by position, so 'natural' must stay the first entry. It is the fallback for unknown ids.
 */
const [NATURAL] = PRESENTER_STYLES;

const styleOf = (id: unknown): PresenterStyle => PRESENTER_STYLES.find((style) => style.id === id) ?? NATURAL;

/**
 * Normalizes before cutting, so the maximum counts the converted characters: full-width 'ｖｅｒｙ'
 * becomes 'very'. Anything but a string gives an empty text.
 */
const plain = (text: unknown, maximum: number) =>
  typeof text === 'string' ? plainLine(text.normalize('NFKC'), maximum) : '';

/**
 * Resolves the style, the seller's own instructions, and the TTS model that the style needs. Never fails: what an incomplete
 * record lacks besides these stays missing.
 */
export function applyPresenterStyleSettings(settings: Settings): Settings {
  const given = asRecord(settings);
  const configs = asRecord(given.providerConfigs);
  // Volcengine is the one provider that forces the natural style. A record without a provider
  // keeps the style it names.
  const style = given.provider === 'volcengine' ? NATURAL : styleOf(given.presenterStyle);
  const ttsModel = style.instructTts ? INSTRUCT_TTS_MODEL : NATURAL_TTS_MODEL;
  // The spreads come first so that the settled values win, including over a `ttsModel` that the
  // record brought along. Choosing any style but 'custom' empties the custom text, so it is not
  // there to return to after a save.
  return {
    ...given,
    presenterStyle: style.id,
    customStyle: style.id === 'custom' ? plain(given.customStyle, 300) : '',
    providerConfigs: { ...configs, qwen: { ...asRecord(configs.qwen), ttsModel } },
  } as Settings;
}

export function publicStyleCatalog(): StyleCatalog {
  return { presenterStyles: PRESENTER_STYLES };
}

export function voiceInstruction(styleId: string, customWishes = ''): string {
  const { id, instruction } = styleOf(styleId);
  // A tighter limit than the 300 characters that are stored, so the end of a long text is kept in
  // the settings but not spoken to the model. With no wishes left, the instruction goes out alone,
  // without the introducing phrase.
  const wishes = id === 'custom' ? plain(customWishes, 160) : '';
  return wishes ? `${instruction} Requested delivery qualities: ${wishes}` : instruction;
}
