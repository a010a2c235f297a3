// One answer of Qwen's live translation, in the order in which either kind of its hosts sends the events.
import type { QwenUsage } from '../../../desktop/src/shared/providers/realtime-events.ts';
import { durationMs, type Sound } from '../../wav.ts';
import type { Say, Turn } from '../answering/interpreter.ts';
import { atRate, partOf } from '../answering/sound.ts';
import { speak } from '../answering/voice.ts';
import type { Call } from '../server.ts';
import { answerParts, newId, QWEN_VOICE_RATE, type QwenEvent } from './qwen-events.ts';

/** Between the source text of a unit and its translation. */
const TRANSLATION_MS = 10;
/** From the end of the utterance to its last text. */
const FINAL_MS = 200;

/**
 * One object serves all turns of a session. The turns share its running usage and `translationId`,
 * which each turn overwrites when its translation begins.
 */
export interface QwenSession {
  readonly conversationId: string;
  readonly modalities: readonly unknown[];
  readonly voice: unknown;
  /** The 3.8 model tells a growing text in increments; the older ones repeat it, with its newest piece as "stash". */
  readonly increments: boolean;
  /** It links no translation to its source, and sends the source text last. */
  readonly isOldHost: boolean;
  /**
   * Adds to the session's totals and returns them, so a turn must call it just once.
   */
  readonly countUsage: (heardMs: number, translation: string, spokenMs: number) => QwenUsage;
  /** Of the last translation that has begun. */
  translationId: string | null;
}

interface Unit {
  readonly source: string;
  readonly translation: string;
  readonly sound: Sound;
  readonly endsSentence: boolean;
}

/** The script in halves of its sentences. */
function* unitsOf({ nextSentence }: Pick<Call, 'nextSentence'>): Generator<Unit, never> {
  // Never returns, which is why a caller can take `next().value` without looking at `done`. A
  // sentence is fetched only when its first half is asked for.
  for (;;) {
    const { source, translation, ...sentence } = nextSentence();
    const sound = atRate(sentence.sound, QWEN_VOICE_RATE);
    const middle = source.length >> 1;
    // The last space at or before the middle, so that no word is cut. "We have three left" has 18
    // characters and spaces at 2, 7 and 13: the search from 9 finds 7. Without such a space the
    // first half is empty and the second has everything.
    const gap = Math.max(0, translation.lastIndexOf(' ', translation.length / 2));
    // The sound is cut at the same fraction as the text, here 7/18, which only roughly matches the
    // spoken words.
    const share = gap / translation.length;
    const [first, second] = [partOf(sound, 0, share), partOf(sound, share, 1)];
    yield {
      source: source.slice(0, middle),
      translation: translation.slice(0, gap),
      sound: first,
      endsSentence: false,
    };
    // This half keeps its leading space, so the two halves join into the exact sentence.
    yield { source: source.slice(middle), translation: translation.slice(gap), sound: second, endsSentence: true };
  }
}

/** Keeps the whole of a text that is sent piece by piece. */
function growingText(send: (next: string, before: string) => void) {
  let whole = '';
  return {
    whole: () => whole,
    add(next: string): void {
      // `whole` must still be the text before this piece, because the older events send both. An
      // empty piece sends nothing.
      if (next) send(next, whole);
      whole += next;
    },
  };
}

export function qwenTurn(call: Call, send: (event: QwenEvent) => void, session: QwenSession, say: Say): Turn {
  const { line } = call;
  const { conversationId, modalities, voice, increments, isOldHost } = session;
  const speaks = modalities.includes('audio');
  const transcription = 'conversation.item.input_audio_transcription';
  const answer = speaks ? 'response.audio_transcript' : 'response.text';
  const heard = { item_id: newId('item') };
  const spokenText = { language: 'zh', emotion: 'neutral' };
  const { ids, piece, begun, wholeWith } = answerParts();
  const response = { id: ids.response_id, conversation_id: conversationId, modalities, voice };
  // Each turn has its own generator and so starts with the first half of a fresh sentence.
  const units = unitsOf(call);
  // Whether the text told so far stops at the end of a sentence.
  let isWhole = false;
  let startMs = 0;
  let spokenMs = 0;
  // Source text that an old host holds back until the turn ends.
  let untoldSource = '';

  // After "ab", the piece "cd" goes out as the delta "cd", or on the older models as the text "ab"
  // with the stash "cd".
  const source = growingText((next, before) => {
    if (increments) send({ type: `${transcription}.delta`, ...heard, content_index: 0, delta: next });
    else send({ type: `${transcription}.text`, ...heard, ...spokenText, text: before, stash: next });
  });
  const translation = growingText((next, before) => {
    if (increments) send({ type: `${answer}.delta`, ...piece, delta: next });
    else send({ type: `${answer}.text`, ...piece, text: before, stash: next });
  });

  // Runs once the first unit is there, not when speech starts. Setting `translationId` marks this
  // translation as begun, and gives the next turn the item to link to.
  function begin(): void {
    session.translationId = ids.item_id;
    send({ type: 'response.created', response: { ...response, status: 'in_progress', output: [] } });
    send({ type: 'response.output_item.added', ...ids, output_index: 0, item: begun });
    if (!isOldHost) send({ type: 'conversation.item.created', previous_item_id: heard.item_id, item: begun });
    send({ type: 'response.content_part.added', ...piece, part: { type: speaks ? 'audio' : 'text' } });
  }

  function tellSource(): void {
    source.add(untoldSource);
    untoldSource = '';
  }

  async function tellUnit(): Promise<void> {
    const unit = units.next().value;
    // Until this turn begins its translation, the session still holds the id of an earlier one, or
    // null.
    if (session.translationId !== ids.item_id) begin();
    untoldSource += unit.source;
    if (!isOldHost) tellSource();
    await line.wait(TRANSLATION_MS);
    // `isWhole` still describes the previous unit here: a space is needed between two sentences,
    // but not between halves. It must be read before the next line changes it.
    translation.add(isWhole ? ` ${unit.translation}` : unit.translation);
    isWhole = unit.endsSentence;
    if (!speaks) return;
    // Counted when the sound is handed over, not when it has been spoken.
    spokenMs += durationMs(unit.sound);
    // Not awaited, so the text can run ahead of the voice.
    say(() =>
      speak(line, unit.sound, (pcm) => send({ type: 'response.audio.delta', ...piece, delta: pcm.toString('base64') })),
    );
  }

  // Returns the finished item, which `response.done` repeats as its output.
  function endTranslation() {
    const text = translation.whole();
    const content = speaks ? { type: 'audio', transcript: text } : { type: 'text', text };
    const whole = wholeWith(content);
    if (speaks) {
      send({ type: 'response.audio_transcript.done', ...piece, transcript: text });
      send({ type: 'response.audio.done', ...piece });
    } else send({ type: 'response.text.done', ...piece, text });
    send({ type: 'response.content_part.done', ...piece, part: content });
    send({ type: 'response.output_item.done', ...ids, output_index: 0, item: whole });
    return whole;
  }

  function endSource(): void {
    // On an old host this releases all the source at once. Elsewhere it was told unit by unit,
    // nothing is left, and no event results.
    tellSource();
    send({ type: `${transcription}.completed`, ...heard, ...spokenText, transcript: source.whole() });
  }

  return {
    began(audio_start_ms) {
      startMs = audio_start_ms;
      send({ type: 'input_audio_buffer.speech_started', ...heard, audio_start_ms });
      if (isOldHost) return;
      const item = { id: heard.item_id, role: 'assistant', content: [{ type: 'input_audio' }] };
      // Links the speech to the last translation begun, or to null in the first turn. `begin` has
      // not yet replaced that id.
      send({ type: 'conversation.item.created', previous_item_id: session.translationId, item });
    },
    grew: tellUnit,
    async ended(audio_end_ms) {
      // Finishes the sentence: speech that ended before any unit still gets both halves, one that
      // ended after three units gets a fourth.
      while (!isWhole) await tellUnit();
      const reportEnd = () => send({ type: 'input_audio_buffer.speech_stopped', ...heard, audio_end_ms });
      // Seen only of answers without a voice: an old host ends the translation first.
      const endsTranslationFirst = isOldHost && !speaks;
      if (!endsTranslationFirst) reportEnd();
      await line.wait(FINAL_MS);
      // Asked after the wait, so a fault that strikes during it still counts.
      const isSourceLast = isOldHost || line.suffers('out-of-order');
      if (!isSourceLast) endSource();
      // Handed over after all of the turn's sound, so that the closing events take their place
      // behind it.
      say(() => {
        const output = [endTranslation()];
        if (endsTranslationFirst) reportEnd();
        if (isSourceLast) endSource();
        // Speech from 1000 to 3500 ms counts as 2500 ms, which at 7 tokens a second adds 18,
        // rounded up.
        const usage = session.countUsage(audio_end_ms - startMs, translation.whole(), spokenMs);
        send({ type: 'response.done', response: { ...response, status: 'completed', output, usage } });
      });
    },
  };
}
