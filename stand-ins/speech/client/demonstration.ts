// Holds a whole conversation with each stand-in, in real time, and prints it.
import { sleep } from '../../../desktop/src/shared/timers.ts';
import { mandarinSentences, mandarinSpeech } from '../../../tests/fixtures/speech/mandarin.ts';
import { saleScript } from '../script.ts';
import { converse, type Heard } from './client.ts';
import { CHUNK_MS } from './dialogues.ts';
import { createNotes, seconds } from './notes.ts';
import { speechServices } from './services.ts';

/**
 * Makes a new printer for one conversation, because createNotes adds up the sound of a
 * conversation in its closure. A message whose note is null prints no line at all; an empty note
 * still prints the time and the event.
 */
function createPrinter(voiceRate: number) {
  const noteOf = createNotes(voiceRate, ({ text = '' }) => text);
  return (heard: Heard) => {
    const note = noteOf(heard);
    if (note !== null) console.log(`${seconds(heard.atMs).padStart(9)}  ${heard.event.padEnd(54)} ${note}`.trimEnd());
  };
}

/** Returns whether every conversation ended in order. */
export async function talkWithStandIns(): Promise<boolean> {
  const speech = mandarinSpeech(mandarinSentences.slice(0, 2));
  const sentences = saleScript().sentences.slice(0, 2);
  const texts = sentences.map(({ translation }) => translation);
  let inOrder = true;

  console.log('The stand-ins do not translate: they answer every utterance with the next sentence of their script.');
  for (const { text, startMs, endMs } of speech.spans)
    console.log(`The client says ${text} from ${seconds(startMs)} to ${seconds(endMs)}.`);

  for (const service of Object.values(speechServices)) {
    const server = await service.start({});
    console.log(`\n${service.title} at ${server.url}`);
    // Sleeping CHUNK_MS after each chunk of 100 ms sends the speech about as fast as it would be
    // spoken.
    const dialogue = service.dialogue({ speech, texts, pace: () => sleep(CHUNK_MS) });
    const client = converse(server.url, dialogue, {
      ca: server.certificate.cert,
      onHeard: createPrinter(service.voiceRate),
    });
    const { code, failure } = await client.ended;
    console.log(`${''.padStart(9)}  closed with ${code} ${failure}`.trimEnd());
    // Once false, it stays false, but the loop still goes on to the other services. 1000 is the
    // WebSocket code for a normal closure.
    inOrder &&= code === 1000;
    await server.close();
  }
  return inOrder;
}
