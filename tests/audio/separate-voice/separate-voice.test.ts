/*
 * Checks that the separate voice speaks each sentence once, in order and with the right subtitle,
 * and that a provider error ends in a closed socket. The sentence tests record through a shared
 * studio and compare the recording and the session's subtitles with the script. One test checks
 * the gap measure itself, and the last runs the bare player against a small server of its own.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { after, test } from 'node:test';
import { WebSocketServer } from 'ws';
import { until } from '../../../desktop/src/base/testing/until.ts';
import { handshake, serviceError } from '../../../desktop/ui/audio/testing/tts-frames.ts';
import { soundOfText } from '../../../stand-ins/speech/answering/voice.ts';
import { saleScript } from '../../../stand-ins/speech/script.ts';
import { durationMs } from '../../../stand-ins/wav.ts';
import { startDesktop } from '../../harness/desktop.ts';
import { heardSentences } from '../voices/pilot-tones.ts';
import { markedSentences } from '../voices/sentences.ts';
import { openStudio } from '../voices/studio.ts';
import type * as PlayerPage from './player-page.ts';
import { recordSeparateVoice } from './separate-take.ts';

declare const testPage: typeof PlayerPage;

const studio = await openStudio(await startDesktop({ after }));

const takes = [
  ['qwen', 5],
  ['volcengine', 2],
] as const;
for (const [provider, count] of takes) {
  test(`${provider}: ${count} sentences reach the cable once and in order, each under its own subtitle`, async () => {
    const sentences = markedSentences(count, 1 / 3);
    const { recording, subtitles, errors } = await recordSeparateVoice(studio, { provider, sentences });
    assert.deepEqual(errors, []);
    const heard = heardSentences(recording, count);
    assert.deepEqual(
      heard.map(({ sentence }) => sentence),
      [...sentences.keys()],
    );
    for (const { sentence, soundingMs } of heard) {
      // A share of 1 means that the sentence sounded as long as its source: for 2000 ms, the time
      // heard must lie between 1600 and 2400 ms.
      const share = soundingMs / durationMs(sentences[sentence]!.sound);
      assert.ok(share > 0.8 && share < 1.2, `${share} of sentence ${sentence} was heard`);
    }
    // A sentence that is too long for the overlay is spoken and shown in several cues.
    assert.equal(
      subtitles.map(({ text }) => text).join(' '),
      sentences.map(({ translation }) => translation).join(' '),
    );
    for (const { text, samples, unendedChunks } of subtitles) {
      assert.equal(samples, soundOfText({ ...saleScript(), sentences }, text).samples.length, text);
      assert.equal(unendedChunks, 0, text);
    }
  });
}

test('the measure of gaps finds a hole that is cut into a sentence', () => {
  const { sound } = markedSentences(1)[0]!;
  assert.equal(heardSentences(sound, 1)[0]!.largestGapMs, 0);
  // 70 * 24 samples are 70 ms at 24,000 Hz, cut one second into the sound. The samples are changed
  // in place, so the check for no gap has to come first.
  sound.samples.fill(0, 24_000, 24_000 + 70 * 24);
  assert.equal(heardSentences(sound, 1)[0]!.largestGapMs, 70);
});

test('after a provider error the page closes the socket, although it may not use the code 1011', async (t) => {
  // Unlike the gateway, this server leaves the closing to the page.
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  t.after(() => server.close());
  const closeCodes: number[] = [];
  server.on('connection', (socket) => {
    for (const frame of handshake) socket.send(JSON.stringify(frame));
    socket.on(
      'message',
      (frame: Buffer) => frame.includes('buffer.commit') && socket.send(JSON.stringify(serviceError)),
    );
    socket.on('close', (code) => closeCodes.push(code));
  });
  await once(server, 'listening');
  // Port 0 lets the system choose, so the address is known only once the server listens.
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const desktop = await startDesktop(t);
  const { page } = await desktop.openTestPage({ script: join(import.meta.dirname, 'player-page.ts') });
  const { errors, handedBack } = await page.evaluate((address) => testPage.speak(address, ['One.', 'Two.']), url);
  assert.deepEqual([errors, handedBack.map(({ text }) => text)], [['TTS service returned an error'], ['One.', 'Two.']]);
  // A close frame without a status is reported as 1005. A browser's close accepts only 1000 and
  // 3000 to 4999, so 1011 would throw there.
  const NO_CODE = 1005;
  assert.equal(await until(() => closeCodes[0]), NO_CODE);
});
