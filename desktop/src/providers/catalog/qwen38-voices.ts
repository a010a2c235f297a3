// The voices in which the Qwen 3.8 translation model speaks by itself.
import { join } from 'node:path';
import type { NativeVoice } from '../../shared/providers/provider-types.ts';
import { QWEN_DEFAULT_VOICE } from '../../shared/providers/realtime-events.ts';
import { deepFreeze } from '../../shared/values.ts';

/**
 * Pairs of voice id and label, in the order in which they are listed to callers. The id also
 * determines the name of the sample file, so renaming a voice means renaming its file. The label
 * marks Tina as the default, but the default itself is QWEN_DEFAULT_VOICE; a change has to touch
 * both.
 */
const HINTS = [
  ['Tina', '温暖甜美（默认）'],
  ['Cindy', '女声 · 甜美'],
  ['Liora Mira', '温柔'],
  ['Sunnybobi', '爽朗'],
  ['Raymond', '清亮'],
  ['Ethan', '男声 · 阳光'],
  ['Theo Calm', '沉静'],
  ['Serena', '女声 · 温柔'],
  ['Harvey', '低沉温和'],
  ['Maia', '女声 · 知性'],
  ['Evan', '青春'],
  ['Qiao', '甜而有个性'],
  ['Momo', '女声 · 活泼'],
  ['Wil', '男声 · 年轻'],
  ['Angel', '甜软'],
  ['Li Cassian', '从容'],
  ['Mia', '舒缓'],
  ['Joyner', '幽默'],
  ['Gold', '节奏感强'],
  ['Katerina', '女声 · 成熟'],
  ['Ryan', '男声 · 富有张力'],
  ['Jennifer', '女声 · 有质感'],
  ['Aiden', '男声 · 随和'],
  ['Mione', '知性'],
  ['Sohee', '女声 · 开朗'],
  ['Lenn', '男声 · 理性'],
  ['Ono Anna', '女声 · 俏皮'],
  ['Sonrisa', '女声 · 热情'],
  ['Bodega', '男声 · 热情'],
  ['Emilien', '男声 · 浪漫'],
  ['Andre', '男声 · 沉稳'],
  ['Radio Gol', '激昂解说'],
  ['Alek', '男声 · 冷峻'],
  ['Rizky', '有个性'],
  ['Roya', '有活力'],
  ['Arda', '清爽温润'],
  ['Hana', '成熟'],
  ['Dolce', '男声 · 慵懒'],
  ['Jakub', '文艺'],
  ['Griet', '成熟文艺'],
  ['Eliška', '温暖'],
  ['Marina', '明快'],
  ['Siiri', '内敛舒缓'],
  ['Ingrid', '质朴'],
  ['Sigga', '知性'],
  ['Bea', '甜美'],
  ['Chloe', '干练'],
] as const;

/**
 * Turns 'Liora Mira' into 'liora-mira.wav' and 'Eliška' into 'eliska.wav'. Lower-casing comes
 * first, so one replacement covers both cases of the letter. Any other accented letter would stay
 * in the file name.
 */
const sampleName = (id: string) => `${id.toLowerCase().replaceAll(' ', '-').replaceAll('š', 's')}.wav`;

export const QWEN38_VOICES: readonly NativeVoice[] = deepFreeze(
  HINTS.map(([id, label]) => ({ id, label, file: sampleName(id) })),
);
export const QWEN38_VOICE_IDS: readonly string[] = Object.freeze(QWEN38_VOICES.map(({ id }) => id));
export const QWEN38_DEFAULT_VOICE = QWEN_DEFAULT_VOICE;

/** The path of the sample of the voice with exactly this id, below the application's folder. */
export function qwen38VoiceSampleFile(id: unknown, appPath: string): string | undefined {
  // The id is only compared, and the path is built from the file name in the table. An id such as
  // '../Tina' therefore matches nothing and gives undefined.
  const voice = QWEN38_VOICES.find((candidate) => candidate.id === id);
  return voice && join(appPath, 'desktop/src/assets/voices', voice.file);
}
