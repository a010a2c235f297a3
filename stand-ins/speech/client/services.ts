// The four services in one table, for whatever goes through all of them: the demonstration, the tests, the benchmark.
import { startQwen } from '../qwen/qwen.ts';
import type { StandIn, StandInOptions } from '../server.ts';
import { startSeedTts } from '../volcengine/seed-tts.ts';
import { startVolcengineAst } from '../volcengine/volcengine-ast.ts';
import type { Dialogue } from './client.ts';
import * as dialogues from './dialogues.ts';

export interface SpeechService {
  readonly title: string;
  start(options: StandInOptions): Promise<StandIn<unknown>>;
  dialogue(input: dialogues.Speaking & dialogues.Reading): Dialogue;
  /** The sample rate of the speech that this dialogue gets. */
  readonly voiceRate: number;
}

export const speechServices = {
  qwenTranslation: {
    title: 'Qwen translation',
    start: startQwen,
    dialogue: dialogues.qwenTranslationDialogue,
    voiceRate: 24000,
  },
  qwenTts: { title: 'Qwen TTS', start: startQwen, dialogue: dialogues.qwenTtsDialogue, voiceRate: 24000 },
  volcengineAst: {
    title: 'Volcengine translation',
    start: startVolcengineAst,
    dialogue: dialogues.volcengineAstDialogue,
    voiceRate: 16000,
  },
  seedTts: { title: 'Seed TTS', start: startSeedTts, dialogue: dialogues.seedTtsDialogue, voiceRate: 24000 },
} satisfies Record<string, SpeechService>;
