// `npm run stand-ins:talk`: holds a whole conversation with each stand-in, in real time, and prints it.
import { sleep } from '../../../desktop/src/shared/timers.ts';
import { mandarinSentences, mandarinSpeech } from '../../../tests/fixtures/speech/mandarin.ts';
import { saleScript } from '../script.ts';
import { converse, type Heard } from './client.ts';
import { CHUNK_MS } from './dialogues.ts';
import { speechServices } from './services.ts';

const speech = mandarinSpeech(mandarinSentences.slice(0, 2));
const texts = saleScript()
  .sentences.slice(0, 2)
  .map(({ translation }) => translation);
const seconds = (ms: number) => `${(ms / 1000).toFixed(2)} s`;

/** Prints a line an event; of the sound, only that it began and how much it was. */
function createPrinter(voiceRate: number) {
  let soundMs = 0;
  return ({ atMs, event, text = '', audio }: Heard) => {
    const print = (note: string) => console.log(`${seconds(atMs).padStart(9)}  ${event.padEnd(54)} ${note}`.trimEnd());
    if (audio) {
      if (soundMs === 0) print('(the sound begins)');
      soundMs += (audio.length / 2 / voiceRate) * 1000;
    } else if (/audio\.done|audioFinished|sentenceEnd/.test(event)) {
      print(`(${seconds(soundMs)} of sound)`);
      soundMs = 0;
    } else print(text);
  };
}

console.log('The stand-ins do not translate: they answer every utterance with the next sentence of their script.');
for (const { text, startMs, endMs } of speech.spans)
  console.log(`The client says ${text} from ${seconds(startMs)} to ${seconds(endMs)}.`);

for (const service of Object.values(speechServices)) {
  const server = await service.start({});
  console.log(`\n${service.title} at ${server.url}`);
  const dialogue = service.dialogue({ speech, texts, pace: () => sleep(CHUNK_MS) });
  const client = converse(server.url, dialogue, {
    ca: server.certificate.cert,
    onHeard: createPrinter(service.voiceRate),
  });
  const { code, failure } = await client.ended;
  console.log(`${''.padStart(9)}  closed with ${code} ${failure}`.trimEnd());
  if (code !== 1000) process.exitCode = 1;
  await server.close();
}
