// From the end of a spoken sentence to its subtitle drawn and its first sound played. The real application and a bare
// client listen to the same microphone at the same time, and talk to the same stand-in.
import assert from 'node:assert/strict';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { connect } from 'node:tls';
import { listenLocally } from '../../desktop/src/base/listen-locally.ts';
import { providerVoicePolicy } from '../../desktop/ui/session/session-policy.ts';
import { QWEN_VOICE_RATE } from '../../stand-ins/speech/qwen/qwen-events.ts';
import { saleScript } from '../../stand-ins/speech/script.ts';
import { durationMs, writeWav, type Sound } from '../../stand-ins/wav.ts';
import { mandarinSentences } from '../fixtures/speech/mandarin.ts';
import type { Recording } from '../harness/virtual-audio.ts';
import { percentile, report, reportLimited, reportLoad } from './figures.ts';
import { openBarePage } from './live/bare-browser.ts';
import type * as BarePage from './live/bare-page.ts';
import { prepareSale } from './live/measured-sale.ts';

declare const barePage: typeof BarePage;
declare const drawnAt: number[];

const ROUNDS = 40;
const SPEECH_MS = 500;
/** The odd part spreads the sentences' ends evenly over the upload's chunks of 100 ms, for both clients alike. */
const ROUND_MS = 1700 + (13 * 100) / ROUNDS;
const PLAYER_LEAD_MS = 1000 * providerVoicePolicy.startLeadSeconds;
const AUDIBLE = 300;
const LIMITS = [
  ['median', 0.5, 30],
  ['95th percentile', 0.95, 80],
] as const;

/** Its last word comes only when the sentence has ended, and its voice begins without a soft onset. */
const ANSWER = {
  source: '欢迎大家来到直播间。',
  translation: 'Welcome to the live stream, everyone.',
  sound: {
    sampleRate: QWEN_VOICE_RATE,
    samples: Int16Array.from({ length: 0.3 * QWEN_VOICE_RATE }, (_, index) => 8000 * Math.sin(index / 4)),
  },
};

/** The beginning of a recorded sentence, again and again, after one round of quiet. */
function speech(): Sound {
  const { sound, startMs } = mandarinSentences[0]!;
  const at = (ms: number) => Math.round((ms * sound.sampleRate) / 1000);
  const samples = new Int16Array(at((ROUNDS + 1.5) * ROUND_MS));
  const words = sound.samples.subarray(at(startMs), at(startMs + SPEECH_MS));
  for (let round = 1; round <= ROUNDS; round++) samples.set(words, at(round * ROUND_MS));
  return { ...sound, samples };
}

/** A page can neither trust the stand-in's certificate nor send a key, so a plain pipe does both for it. */
async function startTunnel(port: number, ca: string) {
  const server = createServer((page) => {
    const provider = connect({ host: '127.0.0.1', port, ca }).setNoDelay();
    for (const socket of [page, provider]) socket.on('error', () => socket.destroy());
    page.setNoDelay().once('data', (upgrade) => {
      provider.write(upgrade.toString().replace('\r\n', '\r\nAuthorization: Bearer bare\r\n'));
      page.pipe(provider).pipe(page);
    });
  });
  return `ws://127.0.0.1:${await listenLocally(server.unref())}/api-ws/v1/realtime?model=livetranslate`;
}

/** Runs in a page. Notes the frame in which the element first ends on that word, for each sentence. */
function noteDrawn(selector: string, lastWord: string): void {
  const element = document.querySelector(selector)!;
  const times: number[] = [];
  let whole = false;
  new MutationObserver(() => {
    const wasWhole = whole;
    whole = element.textContent.endsWith(lastWord);
    if (whole && !wasWhole) requestAnimationFrame(() => times.push(Date.now()));
  }).observe(element, { childList: true, characterData: true, subtree: true });
  Object.assign(window, { drawnAt: times });
}

/** When each sound of a recording began and ended, by the wall clock. */
async function soundsOf(recording: Recording) {
  const sound = await recording.stop();
  const sounds: { startAt: number; endAt: number }[] = [];
  for (const [index, sample] of sound.samples.entries()) {
    if (Math.abs(sample) <= AUDIBLE) continue;
    const at = recording.timeOf((index / sound.samples.length) * durationMs(sound));
    if (at - (sounds.at(-1)?.endAt ?? 0) > SPEECH_MS) sounds.push({ startAt: at, endAt: at });
    sounds.at(-1)!.endAt = at;
  }
  return sounds;
}

await using started = new AsyncDisposableStack();
const sale = await prepareSale(started, 'qwen', { script: { ...saleScript(), sentences: [ANSWER] } });
const { audio, desktop, standIns } = sale.seller;
await sale.goLive();
await sale.withoutPlaywright();
const bare = (await openBarePage(started, desktop)).page;
const tunnel = await startTunnel(standIns.qwen.port, standIns.certificate.cert);
await bare.evaluate((address) => barePage.translate(address), tunnel);
const overlay = await sale.connect('overlay');
const lastWord = ANSWER.translation.split(' ').at(-1)!;
await overlay.evaluate(noteDrawn, '#overlay-translation', lastWord);
await bare.evaluate(noteDrawn, 'body', lastWord);

const speechFile = join(desktop.folder, 'speech.wav');
writeWav(speechFile, speech());
const recordings = await Promise.all((['mouth', 'cable', 'speakers'] as const).map((sink) => audio.record(sink)));
const chat = setInterval(sale.comment, 1000);
await audio.speak(speechFile);
clearInterval(chat);
const [spoken, ...played] = await Promise.all(recordings.map(soundsOf));
const moments = {
  'the subtitle drawn': await Promise.all([overlay, bare].map((page) => page.evaluate(() => drawnAt))),
  'the first sound': played.map((sounds) => sounds.map(({ startAt }) => startAt)),
};

/** A sentence that went unanswered counts with the next one's answer, and so as a whole round too late. */
function delaysOf(what: string, times: readonly number[]): number[] {
  assert.ok(times.length >= 0.9 * ROUNDS, `${what}: only for ${times.length} sentences`);
  if (times.length !== ROUNDS) console.log(`  ${what}: ${times.length} times for ${ROUNDS} sentences`);
  return spoken!.map(({ endAt }) => (times.find((at) => at > endAt + SPEECH_MS) ?? Infinity) - endAt);
}

for (const [what, times] of Object.entries(moments)) {
  const [ours, theirs] = ['ours', 'the bare client'].map((whose, client) =>
    delaysOf(`${whose}, ${what}`, times[client]!),
  );
  const leadMs = what === 'the first sound' ? PLAYER_LEAD_MS : 0;
  for (const [name, share, limit] of LIMITS) {
    const [oursMs, bareMs] = [percentile(ours!, share), percentile(theirs!, share)];
    report(`end of a sentence to ${what}, ${name} of ${ROUNDS}`, oursMs, 'ms');
    report("  a bare client, which also waits for the provider's 800 ms of quiet", bareMs, 'ms');
    const beyond = leadMs ? `, beyond the player's lead of ${leadMs}` : '';
    reportLimited(`  what we add${beyond}`, oursMs - bareMs - leadMs, 'ms', limit);
  }
}
reportLoad();
