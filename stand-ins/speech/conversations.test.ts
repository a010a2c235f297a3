import assert from 'node:assert/strict';
import { test } from 'node:test';
import { until } from '../../desktop/src/base/testing/until.ts';
import { QWEN38_MODEL, type QwenUsage } from '../../desktop/src/shared/providers/realtime-events.ts';
import { asRecord } from '../../desktop/src/shared/values.ts';
import { mandarinSpeech } from '../../tests/fixtures/speech/mandarin.ts';
import { durationMs, pcmBytes } from '../wav.ts';
import { atRate } from './answering/sound.ts';
import { audioOf } from './client/client.ts';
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
const spokenAt = (rate: number) => Buffer.concat(sentences.map(({ sound }) => pcmBytes(atRate(sound, rate).samples)));
const transcription = 'conversation.item.input_audio_transcription';

function assertTimes(found: readonly unknown[], boundary: 'startMs' | 'endMs'): void {
  const errors = speech.spans.map((span, index) => Math.abs(Number(found[index]) - span[boundary]));
  assert.ok(Math.max(...errors) <= 80, `${boundary} is off by ${errors.join(', ')}`);
}

const qwenSessions = [
  [QWEN38_MODEL, false, 'response.audio_transcript', 'delta'],
  [QWEN38_MODEL, true, 'response.text', 'delta'],
  ['qwen3.5-livetranslate-flash-realtime', false, 'response.audio_transcript', 'text'],
] as const;
for (const [model, textOnly, translation, partial] of qwenSessions)
  test(`${model} answers three utterances in ${translation} events`, async (t) => {
    const { server, call } = await serve(t, startQwen);
    const client = call(qwenTranslationDialogue({ speech, model, textOnly }));
    assert.equal((await client.ended).code, 1000);
    const fieldsOf = (event: string) => heardAs(client, event).map(({ fields }) => asRecord(fields));

    const session = asRecord(fieldsOf('session.updated')[0]?.session);
    const { turn_detection } = model === QWEN38_MODEL ? asRecord(asRecord(session.audio).input) : session;
    assert.deepEqual(turn_detection, { type: 'server_vad', silence_duration_ms: 800 });
    assert.deepEqual(textsOf(client, `${transcription}.completed`), sources);
    assert.deepEqual(textsOf(client, `${translation}.done`), translations);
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
    assert.deepEqual(
      fieldsOf('conversation.item.created').map((link) => [link.previous_item_id, asRecord(link.item).id]),
      fieldsOf(`${transcription}.completed`).map(({ item_id }, at) => [
        item_id,
        fieldsOf(`${translation}.done`)[at]?.item_id,
      ]),
    );
    assert.ok(audioOf(client.heard).equals(textOnly ? Buffer.alloc(0) : spokenAt(24000)));
    const usages = fieldsOf('response.done').map(({ response }) => asRecord(response).usage as QwenUsage);
    const written = translations.map((text) => text.split(' ').length);
    assert.deepEqual(
      usages.map((usage) => usage.output_tokens_details.text_tokens),
      [written[0], written[0]! + written[1]!, written[0]! + written[1]! + written[2]!],
      'each usage holds those before it',
    );
    assert.equal(Boolean(usages.at(-1)!.output_tokens_details.audio_tokens), !textOnly);
    assert.equal(eventsOf(client).at(-1), 'session.finished');
    assert.ok(server.connections[0]?.audio().equals(pcmBytes(speech.samples)));
  });

test('the events of one Qwen answer come in the documented order, and all name it', async (t) => {
  const { call } = await serve(t, startQwen);
  const client = call(qwenTranslationDialogue(oneSentence));
  await client.ended;
  const answer = client.heard.filter(({ event }) => /^response\.|item\.created/.test(event));
  assert.deepEqual(
    answer.map(({ event }) => event).filter((event, at, all) => event !== all[at - 1]),
    [
      'response.created',
      'response.output_item.added',
      'conversation.item.created',
      'response.content_part.added',
      'response.audio_transcript.delta',
      'response.audio.delta',
      'response.audio_transcript.done',
      'response.audio.done',
      'response.content_part.done',
      'response.output_item.done',
      'response.done',
    ],
  );
  const ids = answer.map(({ fields = {} }) => fields.response_id ?? asRecord(fields.response).id);
  assert.equal(new Set(ids.filter(Boolean)).size, 1);
  assert.equal(ids.filter((id) => !id).length, 1, 'only the item names no answer');
});

for (const textOnly of [false, true])
  test(`Volcengine answers three utterances ${textOnly ? 'without' : 'with'} speech`, async (t) => {
    const { server, call } = await serve(t, startVolcengineAst);
    const client = call(volcengineAstDialogue({ speech, textOnly }));
    assert.equal((await client.ended).code, 1000);
    assert.deepEqual(textsOf(client, 'sourceFinal'), sources);
    assert.deepEqual(textsOf(client, 'translationFinal'), translations);
    assert.equal(textsOf(client, 'translationPartial').join(''), translations.join(''));
    assertTimes(
      heardAs(client, 'translationFinal').map(({ fields }) => fields?.startTime),
      'startMs',
    );
    assertTimes(
      heardAs(client, 'sourceFinal').map(({ fields }) => fields?.endTime),
      'endMs',
    );
    assert.ok(audioOf(client.heard).equals(textOnly ? Buffer.alloc(0) : spokenAt(16000)));
    assert.equal(eventsOf(client).at(-1), 'sessionFinished');
    assert.ok(server.connections[0]?.audio().equals(pcmBytes(speech.samples)));
  });

test('Volcengine reports two seconds of silence, then each further one, and what it charges each second', async (t) => {
  const { call } = await serve(t, startVolcengineAst);
  const quiet = { sampleRate: 16000, samples: new Int16Array(5 * 16000) };
  const client = call(volcengineAstDialogue({ speech: quiet }));
  await client.ended;
  assert.deepEqual(
    heardAs(client, 'audioMuted').map(({ fields }) => fields?.mutedDurationMs),
    [2000, 3000, 4000, 5000],
  );
  assert.equal(heardAs(client, 'usage').length, 5);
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
    const events = eventsOf(client).filter((event, index, all) => event !== all[index - 1]);
    assert.deepEqual(events.slice(events.indexOf(order[0]), -1), [...order, ...order, ...order]);
    assert.ok(audioOf(client.heard).equals(spokenAt(24000)));
  });

  test(`${service.title} speaks at the rate asked for`, async (t) => {
    const { call } = await serve<unknown>(t, service.start);
    const client = call(service.dialogue({ ...oneSentence, tempo: 1.3 }));
    await client.ended;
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
      talk: async ({ send }) => send('{"type":"session.finish"}'),
    });
    await until(() => eventsOf(client).includes('session.finished'));
    // Only a socket that is still open can be closed with this code.
    server.connections[0]!.strike({ kind: 'close', code: 4321 });
    assert.equal((await client.ended).code, code);
  });

test('a finish in mid-sentence is answered, and the next connection goes on with the script', async (t) => {
  const { call } = await serve(t, startVolcengineAst);
  const cutOff = { ...speech, samples: speech.samples.subarray(0, 16000) };
  for (const source of sources.slice(0, 2)) {
    const client = call(volcengineAstDialogue({ speech: cutOff }));
    await client.ended;
    assert.deepEqual(textsOf(client, 'sourceFinal'), [source]);
  }
});

test('the frames of both Volcengine services are the documented bytes', () => {
  const finish = astRequest.encode({ requestMeta: { sessionId: 'abc' }, event: astEvents.finishSession });
  assert.equal(Buffer.from(finish).toString('hex'), '0a0532036162631066');
  const request = (event: number, id: string) => jsonFrame(seedTypes.request, event, id).toString('hex');
  assert.equal(request(seedEvents.startConnection, ''), '1114100000000001000000027b7d');
  assert.equal(request(seedEvents.finishSession, 'abc'), '111410000000006600000003616263000000027b7d');
});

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
    const error = await until(() => client.heard.find(({ event }) => /error|Failed/.test(event)));
    assert.match(error.text ?? '', message);
  });

test('only a known key is let in, and a fault waits for a dial that is', async (t) => {
  const { server, call } = await serve(t, startSeedTts, { keys: ['good'], faults: [{ kind: 'refuse', status: 429 }] });
  const failures = [];
  for (const key of ['wrong', '', 'good', 'good'])
    failures.push((await call(seedTtsDialogue(oneSentence), { key }).ended).failure.slice(-3));
  assert.deepEqual(failures, ['401', '401', '429', '']);
  assert.equal(server.connections[0]?.headers['x-api-key'], 'wrong');
});
