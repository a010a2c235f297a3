import assert from 'node:assert/strict';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { after, test } from 'node:test';
import { WebSocketServer } from 'ws';
import { until } from '../../../desktop/src/base/testing/until.ts';
import { handshake, serviceError } from '../../../desktop/ui/audio/testing/tts-frames.ts';
import { durationMs } from '../../../stand-ins/wav.ts';
import { startDesktop } from '../../harness/desktop.ts';
import { heardSentences } from '../voices/pilot-tones.ts';
import { markedSentences } from '../voices/sentences.ts';
import { openVoiceRecorder } from './studio.ts';

const studio = await openVoiceRecorder(await startDesktop({ after }));

const takes = [
  ['qwen', 5],
  ['volcengine', 2],
] as const;
for (const [provider, count] of takes) {
  test(`${provider}: ${count} sentences reach the cable once and in order, each under its own subtitle`, async () => {
    const sentences = markedSentences(count, 1 / 3);
    const { recording, subtitles, errors } = await studio.record({ provider, sentences });
    assert.deepEqual(errors, []);
    const heard = heardSentences(recording, count);
    assert.deepEqual(
      heard.map(({ sentence }) => sentence),
      [...sentences.keys()],
    );
    for (const { sentence, soundingMs } of heard) {
      const share = soundingMs / durationMs(sentences[sentence]!.sound);
      assert.ok(share > 0.8 && share < 1.2, `${share} of sentence ${sentence} was heard`);
    }
    assert.partialDeepStrictEqual(
      subtitles,
      sentences.map(({ translation, sound }) => ({
        text: translation,
        samples: sound.samples.length,
        unendedChunks: 0,
      })),
    );
  });
}

test('the measure of gaps finds a hole that is cut into a sentence', () => {
  const { sound } = markedSentences(1)[0]!;
  assert.equal(heardSentences(sound, 1)[0]!.largestGapMs, 0);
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
  const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { errors, handedBack } = await studio.speak({ url, sentences: ['One.', 'Two.'] });
  assert.deepEqual([errors, handedBack.map(({ text }) => text)], [['TTS service returned an error'], ['One.', 'Two.']]);
  const NO_CODE = 1005;
  assert.equal(await until(() => closeCodes[0]), NO_CODE);
});
