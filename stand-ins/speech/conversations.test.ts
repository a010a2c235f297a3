import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { PROVIDER_HOSTS } from '../../desktop/src/shared/providers/provider-hosts.ts';
import { QWEN38_MODEL, speakingAs, type QwenUsage } from '../../desktop/src/shared/providers/realtime-events.ts';
import { asRecord } from '../../desktop/src/shared/values.ts';
import { talkInRoom } from '../../tests/audio/ear/rooms.ts';
import { mandarinSpeech } from '../../tests/fixtures/speech/mandarin.ts';
import { durationMs, pcmBytes } from '../wav.ts';
import { atRate } from './answering/sound.ts';
import { audioOf, type Heard } from './client/client.ts';
import { qwenTranslationDialogue, seedTtsDialogue, volcengineAstDialogue } from './client/dialogues.ts';
import { speechServices } from './client/services.ts';
import { startQwen } from './qwen/qwen.ts';
import { saleScript } from './script.ts';
import { eventsOf, heardAs, oneSentence, serve, textsOf } from './testing/calls.ts';
import { astEvents, astRequest } from './volcengine/ast-messages.ts';
import { jsonFrame, seedEvents, seedTypes } from './volcengine/seed-tts-frames.ts';
import { startSeedTts } from './volcengine/seed-tts.ts';
import { startVolcengineAst } from './volcengine/volcengine-ast.ts';

const { qwenTranslation, qwenTts, volcengineAst, seedTts } = speechServices;
const speech = mandarinSpeech();
const sentences = saleScript().sentences.slice(0, 3);
const sources = sentences.map(({ source }) => source);
const translations = sentences.map(({ translation }) => translation);
/**
 * The recordings follow one another without a gap, because the answers' audio is joined the same
 * way and compared byte for byte.
 */
const spokenAt = (rate: number) => Buffer.concat(sentences.map(({ sound }) => pcmBytes(atRate(sound, rate).samples)));
const transcription = 'conversation.item.input_audio_transcription';

/**
 * Allows 80 ms between a reported time and the recorded one. A missing time fails too:
 * `Number(undefined)` is NaN, which makes the maximum NaN, and `NaN <= 80` is false.
 */
function assertTimes(found: readonly unknown[], boundary: 'startMs' | 'endMs'): void {
  const errors = speech.spans.map((span, index) => Math.abs(Number(found[index]) - span[boundary]));
  assert.ok(Math.max(...errors) <= 80, `${boundary} is off by ${errors.join(', ')}`);
}

const OLD_HOST = PROVIDER_HOSTS.dashscopeMainland;
/**
 * After the host come: whether only text is wanted, the event family that carries the translation,
 * and the last word in the names of its partial events. Without speech, the translation moves from
 * `response.audio_transcript` to `response.text`. The last model calls its pieces `text` instead
 * of `delta`.
 */
const qwenSessions = [
  [QWEN38_MODEL, undefined, false, 'response.audio_transcript', 'delta'],
  [QWEN38_MODEL, undefined, true, 'response.text', 'delta'],
  [QWEN38_MODEL, OLD_HOST, false, 'response.audio_transcript', 'delta'],
  ['qwen3.5-livetranslate-flash-realtime', undefined, false, 'response.audio_transcript', 'text'],
] as const;
for (const [model, host, textOnly, translation, partial] of qwenSessions)
  test(`${model} on ${host ?? 'a workspace host'} answers three utterances in ${translation} events`, async (t) => {
    const { server, call } = await serve(t, startQwen);
    const client = call(qwenTranslationDialogue({ speech, model, textOnly, voice: 'Ethan' }), { host });
    assert.equal((await client.ended).code, 1000);
    const fieldsOf = (event: string) => heardAs(client, event).map(({ fields }) => asRecord(fields));

    const session = asRecord(fieldsOf('session.updated')[0]?.session);
    // A session may report its settings at the top or under `audio.input` and `audio.output`.
    // Merging the three lets the same checks read both forms; a nested value wins over one at the
    // top.
    const { input, output } = asRecord(session.audio);
    const reported = { ...session, ...asRecord(input), ...asRecord(output) };
    // The dialogue is given Ethan in either case, yet a session without speech reports Tina.
    assert.equal(reported.voice, textOnly ? 'Tina' : 'Ethan');
    assert.deepEqual(reported.turn_detection, { type: 'server_vad', silence_duration_ms: 800 });
    assert.deepEqual(textsOf(client, `${transcription}.completed`), sources);
    assert.deepEqual(textsOf(client, `${translation}.done`), translations);
    // The pieces are increments: joined, they give each text exactly once. If each piece repeated
    // the text so far, the join would be longer than the sentences.
    assert.equal(textsOf(client, `${transcription}.${partial}`).join(''), sources.join(''));
    assert.equal(textsOf(client, `${translation}.${partial}`).join(''), translations.join(''));
    assertTimes(
      fieldsOf('input_audio_buffer.speech_started').map((event) => event.audio_start_ms),
      'startMs',
    );
    assertTimes(
      fieldsOf('input_audio_buffer.speech_stopped').map((event) => event.audio_end_ms),
      'endMs',
    );
    const heard = fieldsOf(`${transcription}.completed`).map(({ item_id }) => item_id);
    // Builds the expected chain, in which each item names the one before it. For utterances h0 and
    // h1 with answers a0 and a1 it is [null, h0], [h0, a0], [a0, h1], [h1, a1]. Index -1 finds no
    // answer before the first utterance, hence the default of null.
    const links = heard.flatMap((item_id, at) => {
      const [before = null, answer] = [at - 1, at].map((index) => fieldsOf(`${translation}.done`)[index]?.item_id);
      return [
        [before, item_id],
        [item_id, answer],
      ];
    });
    // The old host does not announce items at all, so its row expects an empty list.
    assert.deepEqual(
      fieldsOf('conversation.item.created').map((link) => [link.previous_item_id, asRecord(link.item).id]),
      host ? [] : links,
    );
    assert.ok(audioOf(client.heard).equals(textOnly ? Buffer.alloc(0) : spokenAt(24000)));
    const usages = fieldsOf('response.done').map(({ response }) => asRecord(response).usage as QwenUsage);
    const written = translations.map((text) => text.split(' ').length);
    assert.deepEqual(
      usages.map((usage) => usage.output_tokens_details.text_tokens),
      [written[0], written[0]! + written[1]!, written[0]! + written[1]! + written[2]!],
      'each usage holds those before it',
    );
    // `Boolean` accepts a count of zero as well as a missing one where no speech was wanted.
    assert.equal(Boolean(usages.at(-1)!.output_tokens_details.audio_tokens), !textOnly);
    assert.equal(eventsOf(client).at(-1), 'session.finished');
    assert.ok(server.connections[0]?.audio().equals(pcmBytes(speech.samples)));
  });

const begins = ['response.created', 'response.output_item.added'];
const ends = ['response.text.done', 'response.content_part.done', 'response.output_item.done'];
/**
 * On a workspace host, pieces of the transcription and the translation alternate while the speaker
 * still talks, and both texts are completed after `speech_stopped`. On the old host the
 * translation is complete before `speech_stopped`, and the transcription only begins after it.
 */
const orders = [
  [
    undefined,
    [
      'input_audio_buffer.speech_started',
      'conversation.item.created',
      ...begins,
      'conversation.item.created',
      'response.content_part.added',
      ...[`${transcription}.delta`, 'response.text.delta', `${transcription}.delta`, 'response.text.delta'],
      'input_audio_buffer.speech_stopped',
      `${transcription}.completed`,
      ...ends,
      'response.done',
    ],
  ],
  [
    OLD_HOST,
    [
      'input_audio_buffer.speech_started',
      ...begins,
      'response.content_part.added',
      ...['response.text.delta', 'response.text.delta'],
      ...ends,
      'input_audio_buffer.speech_stopped',
      ...[`${transcription}.delta`, `${transcription}.completed`],
      'response.done',
    ],
  ],
] as const;
for (const [host, order] of orders)
  test(`the events of one answer come in the order of ${host ?? 'a workspace host'}`, async (t) => {
    const { call } = await serve(t, startQwen);
    const client = call(qwenTranslationDialogue({ ...oneSentence, textOnly: true }), { host });
    await client.ended;
    // Leaves out the two events before the speech and the `session.finished` at the end, which do
    // not belong to the answer.
    assert.deepEqual(eventsOf(client).slice(2, -1), order);
  });

test('who speaks without a pause hears the translation meanwhile, in one answer', async (t) => {
  const { call } = await serve(t, startQwen);
  const fluent = talkInRoom(() => 0, { pauseMs: 100 });
  const client = call(qwenTranslationDialogue({ speech: fluent }));
  await client.ended;
  const isSpoken = ({ event }: Heard) => event === 'response.audio.delta';
  assert.ok(client.heard.findIndex(isSpoken) < eventsOf(client).indexOf('input_audio_buffer.speech_stopped'));
  // Two sentences of the script have gone into the one answer, joined by a space.
  assert.deepEqual(textsOf(client, 'response.audio_transcript.done'), [`${translations[0]} ${translations[1]}`]);
});

const translation = { language: 'en' };
const withVoice = { translation, ...speakingAs('Ethan') };
/**
 * A tone of about 255 Hz (16,000 samples a second, divided by 20π) that never pauses, so no
 * silence ends the utterance early. Its 61 seconds are one more than the limit named in the
 * expected reason.
 */
const noise = {
  sampleRate: 16000,
  samples: Int16Array.from({ length: 61 * 16000 }, (_, at) => 3000 * Math.sin(at / 10)),
};
/**
 * Each row sends its sessions in turn and then its sound. The first row needs two valid sessions,
 * so that only the repetition can be at fault; the others leave out or change one thing, or send
 * too much sound.
 */
const refusedSessions = [
  ['a second "session.update"', undefined, [withVoice, withVoice], oneSentence.speech, /only once/],
  ['no language', undefined, [speakingAs('Ethan')], oneSentence.speech, /translation\.language/],
  ['an unknown voice', undefined, [{ translation, ...speakingAs('Cherry') }], oneSentence.speech, /voice/],
  ['no voice on an old host', OLD_HOST, [{ translation, output_modalities: ['text'] }], oneSentence.speech, /voice/],
  ['a minute of noise', undefined, [withVoice], noise, /^no semantic result after merged audio exceeded 60s$/],
] as const;
for (const [what, host, sessions, sound, reason] of refusedSessions)
  test(`Qwen ends a session with ${what}`, async (t) => {
    const { call } = await serve(t, startQwen);
    const client = call(
      {
        ...qwenTranslationDialogue(oneSentence),
        // Replaces the dialogue's own talk and waits for no answer in between, because a refused
        // session may never confirm its update.
        async talk({ send }) {
          for (const session of sessions) send(JSON.stringify({ type: 'session.update', session }));
          const audio = pcmBytes(sound.samples).toString('base64');
          send(JSON.stringify({ type: 'input_audio_buffer.append', audio }));
        },
      },
      { host },
    );
    const { code, failure } = await client.ended;
    assert.equal(code, 1007);
    assert.match(failure, reason);
    // The client learns the reason twice, from an `error` event and from the closing of the
    // connection, and both must have the same words.
    assert.equal(client.heard.find(({ event }) => event === 'error')?.text, failure);
  });

test('a workspace host speaks as Tina where only the old place names a voice', async (t) => {
  const { call } = await serve(t, startQwen);
  // Here the voice stands directly in the session. The host passes over it without an error and
  // falls back to Tina, whereas the old host refuses a session in which it finds no voice.
  const session = { translation, voice: 'Ethan' };
  const client = call({
    ...qwenTranslationDialogue(oneSentence),
    async talk({ send, hear, close }) {
      send(JSON.stringify({ type: 'session.update', session }));
      // Closing before this event has come could lose the answer that the test is about.
      await hear('session.updated');
      close();
    },
  });
  await client.ended;
  const [updated] = heardAs(client, 'session.updated');
  assert.deepEqual(asRecord(asRecord(updated?.fields?.session).audio).output, { voice: 'Tina' });
});

for (const textOnly of [false, true])
  test(`Volcengine answers three utterances ${textOnly ? 'without' : 'with'} speech`, async (t) => {
    const { server, call } = await serve(t, startVolcengineAst);
    const client = call(volcengineAstDialogue({ speech, textOnly }));
    assert.equal((await client.ended).code, 1000);
    assert.deepEqual(textsOf(client, 'sourceFinal'), sources);
    assert.deepEqual(textsOf(client, 'translationFinal'), translations);
    assert.equal(textsOf(client, 'translationPartial').join(''), translations.join(''));
    // The start of an utterance is read from its translation and the end from its source text, so
    // each of the two events has one of its times checked.
    assertTimes(
      heardAs(client, 'translationFinal').map(({ fields }) => fields?.startTime),
      'startMs',
    );
    assertTimes(
      heardAs(client, 'sourceFinal').map(({ fields }) => fields?.endTime),
      'endMs',
    );
    assert.ok(audioOf(client.heard).equals(textOnly ? Buffer.alloc(0) : spokenAt(16000)));
    // Pieces and audio are left out, as their number depends on the sentence. `sessionF` lets
    // `sessionFinished` through but not `sessionStarted`.
    const order = eventsOf(client).filter((event) => /Final|usage|sessionF/.test(event));
    const sentence = ['sourceFinal', 'translationFinal', 'usage'];
    // Each sentence has a usage of its own, and one more comes before the session finishes.
    assert.deepEqual(order, [...sentence, ...sentence, ...sentence, 'usage', 'sessionFinished']);
    assert.ok(server.connections[0]?.audio().equals(pcmBytes(speech.samples)));
  });

test('Volcengine reports two seconds of silence, then each further one', async (t) => {
  const { call } = await serve(t, startVolcengineAst);
  const quiet = { sampleRate: 16000, samples: new Int16Array(5 * 16000) };
  const client = call(volcengineAstDialogue({ speech: quiet }));
  await client.ended;
  // Nothing is reported after the first second. Five seconds of zeros therefore give four reports,
  // each with the whole duration so far and not the time since the last one.
  assert.deepEqual(
    heardAs(client, 'audioMuted').map(({ fields }) => fields?.mutedDurationMs),
    [2000, 3000, 4000, 5000],
  );
});

const qwenVoiceEvents = [
  'response.created',
  'response.output_item.added',
  'response.content_part.added',
  'response.audio.delta',
  'response.audio.done',
  'response.content_part.done',
  'response.output_item.done',
  'response.done',
] as const;
const voices = [
  [qwenTts, qwenVoiceEvents],
  [seedTts, ['sessionStarted', 'sentenceStart', 'audio', 'sentenceEnd', 'ttsEnded', 'sessionFinished']],
] as const;
for (const [service, order] of voices) {
  test(`${service.title} speaks three sentences on one connection`, async (t) => {
    const { call } = await serve<unknown>(t, service.start);
    const client = call(service.dialogue({ texts: translations }));
    assert.equal((await client.ended).code, 1000);
    // Folds a run of equal events into one, as a sentence may come in any number of audio frames:
    // start, audio, audio, end becomes start, audio, end.
    const events = eventsOf(client).filter((event, index, all) => event !== all[index - 1]);
    // Begins at the first event of the first sentence, which skips the opening, and drops the last
    // event, which ends the connection. What remains must be the same sequence three times, with
    // nothing between the sentences.
    assert.deepEqual(events.slice(events.indexOf(order[0]), -1), [...order, ...order, ...order]);
    assert.ok(audioOf(client.heard).equals(spokenAt(24000)));
  });

  test(`${service.title} speaks at the rate asked for`, async (t) => {
    const { call } = await serve<unknown>(t, service.start);
    const client = call(service.dialogue({ ...oneSentence, tempo: 1.3 }));
    await client.ended;
    // At 24,000 samples a second with two bytes each, 48 bytes last one millisecond. A sentence of
    // 2600 ms at tempo 1.3 should take 2000 ms, or 96,000 bytes; less than 1 ms of difference is
    // allowed.
    assert.ok(Math.abs(audioOf(client.heard).length / 48 - durationMs(sentences[0]!.sound) / 1.3) < 1);
  });
}

for (const [service, code] of [
  [qwenTranslation, 4321],
  [qwenTts, 1000],
] as const)
  test(`${service.title} ${code === 1000 ? 'closes when it has finished' : 'leaves the closing to the client'}`, async (t) => {
    const { server, call } = await serve(t, service.start);
    const client = call({
      ...service.dialogue(oneSentence),
      // Asks for the end at once and does not close, so whatever closes the connection comes from
      // the server's side.
      talk: async ({ send }) => send('{"type":"session.finish"}'),
    });
    await until(() => eventsOf(client).includes('session.finished'));
    // Only a socket that is still open can be closed with this code.
    server.connections[0]!.strike({ kind: 'close', code: 4321 });
    assert.equal((await client.ended).code, code);
  });

test('a finish in mid-sentence is answered, and the next connection goes on with the script', async (t) => {
  const { call } = await serve(t, startVolcengineAst);
  // One second of sound at 16 kHz, which breaks off within the first sentence.
  const cutOff = { ...speech, samples: speech.samples.subarray(0, 16000) };
  for (const source of sources.slice(0, 2)) {
    const client = call(volcengineAstDialogue({ speech: cutOff }));
    await client.ended;
    assert.deepEqual(textsOf(client, 'sourceFinal'), [source]);
  }
});

test('the frames of both Volcengine services are the documented bytes', () => {
  const finish = astRequest.encode({ requestMeta: { sessionId: 'abc' }, event: astEvents.finishSession });
  // Fixed bytes show a mistake that an encoder and a decoder have in common, which encoding and
  // decoding again would hide.
  assert.equal(Buffer.from(finish).toString('hex'), '0a0532036162631066');
  const request = (event: number, id: string) => jsonFrame(seedTypes.request, event, id).toString('hex');
  assert.equal(request(seedEvents.startConnection, ''), '1114100000000001000000027b7d');
  assert.equal(request(seedEvents.finishSession, 'abc'), '111410000000006600000003616263000000027b7d');
});

/**
 * Each frame is the first and only one on its connection. That alone makes some of them wrong,
 * such as a `startSession` with no `startConnection` before it. The last is the `startConnection`
 * frame from the test above with one byte too many.
 */
const mistakes = [
  [qwenTranslation, '{"type":"input_audio_buffer.append","audio":""}', /before session\.update/],
  [qwenTranslation, 'no JSON', /not a JSON object/],
  [qwenTts, '{"type":"input_text_buffer.commit"}', /empty/],
  [qwenTts, '{"type":"session.update","session":{"speech_rate":2.5}}', /speech_rate/],
  [volcengineAst, astRequest.encode({ event: astEvents.taskRequest }), /no such session/],
  [seedTts, jsonFrame(seedTypes.request, seedEvents.startSession, 'abc'), /out of turn/],
  [seedTts, Buffer.from('1114100000000001000000027b7d00', 'hex'), /bytes follow/],
] as const;
for (const [service, frame, message] of mistakes)
  test(`${service.title} tells a client its mistake: ${message.source}`, async (t) => {
    const { call } = await serve<unknown>(t, service.start);
    const client = call({ ...service.dialogue(oneSentence), talk: async ({ send }) => send(frame) });
    // The services name their error events differently, hence the pattern. The test waits for the
    // event and not for the end, so it does not depend on whether the connection closes
    // afterwards.
    const error = await until(() => client.heard.find(({ event }) => /error|Failed/.test(event)));
    assert.match(error.text ?? '', message);
  });

test('only a known key is let in, and a fault waits for a dial that is', async (t) => {
  const { server, call } = await serve(t, startSeedTts, { keys: ['good'], faults: [{ kind: 'refuse', status: 429 }] });
  const failures = [];
  // The calls run one after another, which fixes who meets the fault. Both dials without a known
  // key get 401 and leave it in place, the first good one uses it up and gets 429, and the second
  // ends with no failure. The last three characters of a refusal's message are its status.
  for (const key of ['wrong', '', 'good', 'good'])
    failures.push((await call(seedTtsDialogue(oneSentence), { key }).ended).failure.slice(-3));
  assert.deepEqual(failures, ['401', '401', '429', '']);
  // A refused dial is recorded too, with the headers it came with.
  assert.equal(server.connections[0]?.headers['x-api-key'], 'wrong');
});
