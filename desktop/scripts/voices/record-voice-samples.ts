// `npm run record-voices [-- --folder FOLDER] [VOICE ...]`: records the real samples of the native voices (default: all)
// with the owner's own Qwen key. Qwen speaks them only as a translation, so each voice translates one recorded sentence.
import { join } from 'node:path';
import { parseArgs } from 'node:util';
import { audioOf, converse } from '../../../stand-ins/speech/client/client.ts';
import { CHUNK_MS, qwenTranslationDialogue } from '../../../stand-ins/speech/client/dialogues.ts';
import { readQwenAccess, type Access, type ProviderAccess } from '../../../stand-ins/speech/client/real/access.ts';
import { QWEN_VOICE_RATE } from '../../../stand-ins/speech/qwen/qwen-events.ts';
import { pcmSamples, writeWav, type Sound } from '../../../stand-ins/wav.ts';
import { mandarinSentences } from '../../../tests/fixtures/speech/mandarin.ts';
import { QWEN38_VOICES } from '../../src/providers/catalog/qwen38-voices.ts';
import { errorMessage } from '../../src/shared/errors.ts';
import { sleep } from '../../src/shared/timers.ts';
import { inRepository } from '../repository.ts';

/**
 * Bounds each voice's conversation, so that a session which sends neither an error nor
 * session.finished is still hung up.
 */
const LIMIT_MS = 30_000;

function fail(sentence: string): never {
  console.error(sentence);
  process.exit(1);
}

async function record({ url, headers }: Access, voice: string): Promise<Sound> {
  const dialogue = qwenTranslationDialogue({ speech: mandarinSentences[0]!.sound, voice, pace: () => sleep(CHUNK_MS) });
  const client = converse(url, dialogue, {
    headers: headers(),
    // "error" may stand anywhere in the event's name, but session.finished must be the whole name.
    // Either of them ends the conversation.
    onHeard: ({ event }) => /error|^session\.finished$/.test(event) && client.hangUp(),
  });
  const limit = setTimeout(client.hangUp, LIMIT_MS);
  const { failure } = await client.ended;
  clearTimeout(limit);
  const error = client.heard.find(({ event }) => event.includes('error'));
  // This comes before the sound is looked at, so whatever was spoken ahead of an error is never
  // returned as a sample.
  if (failure || error) throw new Error(failure || error?.text);
  const samples = pcmSamples(audioOf(client.heard));
  const finished = client.heard.some(({ event }) => event === 'session.finished');
  // Sound alone proves nothing: a hang-up at the time limit can leave half a sentence. Both the
  // finishing event and at least one sample are required.
  if (!finished || samples.length === 0) throw new Error('Qwen did not speak a whole sentence.');
  return { sampleRate: QWEN_VOICE_RATE, samples };
}

function readAccess(): ProviderAccess {
  try {
    // `fail` exits the process inside the `try`, so the `catch` below sees only what
    // `readQwenAccess` throws.
    return readQwenAccess(process.env) ?? fail('Set DASHSCOPE_API_KEY to your key, and QWEN_WORKSPACE_ID.');
  } catch (error) {
    return fail(errorMessage(error));
  }
}

const { services, conceal } = readAccess();

const { values, positionals: chosen } = parseArgs({
  options: { folder: { type: 'string', default: inRepository('desktop/src/assets/voices') } },
  allowPositionals: true,
});
const voices = QWEN38_VOICES.filter(({ id }) => chosen.length === 0 || chosen.includes(id));
// A name given twice counts once: two known names with one repeated give 2 voices against a set of
// 2 and pass, while one known and one unknown give 1 against 2 and stop here, before anything is
// recorded.
if (voices.length < new Set(chosen).size) fail('One of the named voices does not exist: see qwen38-voices.ts.');

for (const { id, file } of voices) {
  try {
    // The recording is awaited before `writeWav` is called, so a voice that fails keeps the file
    // it had.
    writeWav(join(values.folder, file), await record(services.qwenTranslation!, id));
    console.log(`${id}: recorded`);
  } catch (error) {
    console.error(`${id}: not recorded. ${conceal(errorMessage(error))}`);
    // Sets the code without exiting, so the remaining voices still get their turn.
    process.exitCode = 1;
  }
}
// A run for named voices may leave other placeholders, so only a full run without a failure says
// this.
if (!process.exitCode && chosen.length === 0)
  console.log('No placeholder is left: name the owner of the new voices in CREDITS.txt beside them.');
