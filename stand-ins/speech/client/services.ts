// The four services in one table, for whatever goes through all of them: the demonstration, the tests, the benchmark.
import { mapVolcengineAstResponse } from '../../../desktop/src/providers/gateway/relays/volcengine-events.ts';
import { decodeResponse } from '../../../desktop/src/providers/volcengine/volcengine-ast-codec.ts';
import type { NormalizedProviderEvent } from '../../../desktop/ui/session/provider-events/provider-event.ts';
import { QwenRealtimeEventParser } from '../../../desktop/ui/session/provider-events/qwen-event-parser.ts';
import { VolcengineRealtimeEventParser } from '../../../desktop/ui/session/provider-events/volcengine-event-parser.ts';
import { startQwen } from '../qwen/qwen.ts';
import type { StandIn, StandInOptions } from '../server.ts';
import { startSeedTts } from '../volcengine/seed-tts.ts';
import { startVolcengineAst } from '../volcengine/volcengine-ast.ts';
import type { Dialogue } from './client.ts';
import * as dialogues from './dialogues.ts';

/**
 * Lets a caller start a service, build a dialogue that fits it and judge the length of its speech
 * without knowing which of the four it has.
 */
export interface SpeechService {
  readonly title: string;
  start(options: StandInOptions): Promise<StandIn<unknown>>;
  /**
   * As the input has to satisfy both types, one value can go to a translator, which needs speech,
   * or to a voice, which needs texts.
   */
  dialogue(input: dialogues.Speaking & dialogues.Reading): Dialogue;
  /** The sample rate of the speech that this dialogue gets. */
  readonly voiceRate: number;
  /** For one conversation: what the application makes of each frame. */
  createParser?(): (frame: Buffer) => NormalizedProviderEvent;
}

function createQwenParser() {
  // Stays in the returned function, so conversations share a parser only if they share that
  // function.
  const parser = new QwenRealtimeEventParser();
  return (frame: Buffer) => parser.parse(frame.toString());
}

/**
 * Takes two steps more than for Qwen, because the parser reads the events that the relay makes of
 * the provider's binary frames, not the frames themselves.
 */
function createAstParser() {
  const parser = new VolcengineRealtimeEventParser();
  return (frame: Buffer) => parser.parse(mapVolcengineAstResponse(decodeResponse(frame)));
}

/**
 * `satisfies` checks the entries but keeps their own types. So the compiler knows that the two
 * translators have `createParser`, that the two voices have none, and which keys exist.
 */
export const speechServices = {
  qwenTranslation: {
    title: 'Qwen translation',
    start: startQwen,
    dialogue: dialogues.qwenTranslationDialogue,
    voiceRate: 24000,
    createParser: createQwenParser,
  },
  qwenTts: { title: 'Qwen TTS', start: startQwen, dialogue: dialogues.qwenTtsDialogue, voiceRate: 24000 },
  volcengineAst: {
    title: 'Volcengine translation',
    start: startVolcengineAst,
    dialogue: dialogues.volcengineAstDialogue,
    voiceRate: 16000,
    createParser: createAstParser,
  },
  seedTts: { title: 'Seed TTS', start: startSeedTts, dialogue: dialogues.seedTtsDialogue, voiceRate: 24000 },
} satisfies Record<string, SpeechService>;

/**
 * A further entry in the table extends this union by itself.
 */
export type SpeechServiceId = keyof typeof speechServices;
