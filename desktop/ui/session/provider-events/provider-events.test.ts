/*
 * Pins down how provider frames become normalized events, and what is built on those events and on
 * the session settings. Most tests are tables whose rows become separate tests, each with a fresh
 * parser, so no row depends on another. The tests of deltas and of the accumulator are the
 * exception: they feed one object several events, and their order matters. The rest covers the
 * session request, the confirmation of turn detection, and the error of a failed handshake.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { QWEN38_MODEL } from '../../../src/shared/providers/realtime-events.ts';
import { normalizeHandshakeFailure, ProviderHandshakeFailure } from './handshake-failure.ts';
import { errorEventFields } from './provider-error.ts';
import { createProviderEventParser } from './provider-event-parser.ts';
import type { NormalizedProviderEvent } from './provider-event.ts';
import { mergeOverlappingText } from './provider-text.ts';
import {
  buildQwenTranslationSessionUpdate,
  confirmedSilenceDurationMs,
  confirmsTurnDetection,
  knowsSpeakerDetection,
} from './session-update.ts';
import { TranscriptAccumulator } from './transcript-accumulator.ts';

/**
 * A row names only the fields it is about. Two differing spellings of a start time, or one that is
 * null, make an error of a Volcengine frame. Its " on\n" keeps a space at both ends, because the
 * piece is appended to others, whereas the finished Qwen text " a\n b" is trimmed to "a b".
 */
const frames: ['qwen' | 'volcengine', unknown, Partial<NormalizedProviderEvent>][] = [
  ['qwen', '{', { kind: 'error', rawType: 'invalid', errorMessage: '千问返回了无效 JSON' }],
  ['qwen', { type: 'transcription.failed' }, { kind: 'error', rawType: 'transcription.failed' }],
  [
    'qwen',
    { code: 'Quota', message: 'quota', request_id: 'r' },
    { rawType: 'legacy.error', providerErrorCategory: 'quota' },
  ],
  ['qwen', { code: 'InvalidParameter', message: 'voice', request_id: 'r' }, { refusesSettings: true }],
  [
    'qwen',
    { code: 'Workspace.AccessDenied', message: 'Workspace access denied.', request_id: 'r' },
    { rawType: 'legacy.error', accountRefusal: 'authentication' },
  ],
  [
    'qwen',
    { type: 'error', error: { message: 'Bad API key', param: 'sk-12345678' } },
    { providerErrorCategory: 'authentication', providerErrorParam: undefined },
  ],
  [
    'qwen',
    { type: 'conversation.item.created', previous_item_id: 's', item: { id: 't', type: 'message', role: 'user' } },
    { kind: 'ignored' },
  ],
  [
    'qwen',
    {
      type: 'conversation.item.created',
      previous_item_id: 't',
      item: { id: 's', type: 'message', role: 'assistant', content: [{ type: 'input_audio' }] },
    },
    { kind: 'ignored' },
  ],
  [
    'qwen',
    {
      type: 'error',
      error: { code: 'InvalidParameter', message: 'no semantic result after merged audio exceeded 60s' },
    },
    { kind: 'session_finished', heardNobody: true },
  ],
  [
    'qwen',
    { type: 'error', error: { code: 'DIRECT_PROVIDER_ERROR', type: 'no_semantic_result' } },
    { kind: 'session_finished', heardNobody: true },
  ],
  [
    'qwen',
    { code: 'InvalidParameter', message: 'no semantic result after merged audio exceeded 60s', request_id: 'r' },
    { kind: 'session_finished', heardNobody: true },
  ],
  [
    'qwen',
    { type: 'response.text.done', response_id: 'r', response: { output: [{ content: [{ text: ' a\n b' }] }] } },
    { providerUnitId: 'r', stableText: 'a b' },
  ],
  [
    'volcengine',
    { type: 'translation.done', start_time: 1200, startTime: 1300 },
    { errorMessage: '火山引擎返回了冲突或无效的时间边界' },
  ],
  ['volcengine', { type: 'translation.done', start_time: null }, { kind: 'error' }],
  ['volcengine', { type: 'translation.text', text: ' on\n' }, { provisionalText: ' on ', provisionalMode: 'append' }],
];
for (const [provider, frame, expected] of frames)
  test(`${provider} parses ${JSON.stringify(frame)}`, () => {
    const event = createProviderEventParser(provider).parse(frame);
    // Laying the expected fields over the event must change nothing, so fields that a row leaves
    // out are not checked. An expected undefined still counts: the event must have that key, with
    // no value in it.
    assert.deepEqual({ ...event, ...expected }, event);
  });

test('support reads of an unpaid account, not of a wrong key', () => {
  // Goes the whole way from the raw frame to the logged fields, since the category may still be
  // replaced in the last step.
  const reported = (error: object) =>
    errorEventFields(createProviderEventParser('qwen').parse({ type: 'error', error })).providerErrorCategory;
  const refusal = 'Unexpected server response:';
  // The status 403 alone reads as a wrong key. With "(quota)" behind it, the same status has to be
  // reported as quota.
  assert.equal(reported({ message: `${refusal} 403 (quota)` }), 'quota');
  assert.equal(reported({ code: 'Arrearage', message: 'Access denied: not in good standing' }), 'quota');
  assert.equal(reported({ message: `${refusal} 403` }), 'authentication');
  assert.equal(reported({ message: `${refusal} 429` }), 'rate-limit');
});

test('Qwen deltas add up; a repeated one and one that is too long leave the unit as it was', () => {
  const parser = createProviderEventParser('qwen');
  // The event id tells a repeat from a new piece with the same text, so each call sets it
  // explicitly.
  const add = (event_id: string, delta: string) =>
    parser.parse({ type: 'response.text.delta', item_id: 't', event_id, delta });
  add('1', 'On ');
  assert.equal(add('1', 'On ').kind, 'ignored');
  assert.equal(add('2', 'x'.repeat(65_536)).errorMessage, '千问增量文本超过安全上限');
  // This shows what the two calls before it left behind: the unit still holds just "On ", and
  // "sale" completes it. Had the repeat or any part of the long piece been stored, the text would
  // not be "On sale".
  assert.equal(add('3', 'sale').stableText, 'On sale');
});

// An overlap is written once: "我们" ends the first text and begins the second. A single shared
// Latin letter is no overlap, so "ab" and "bc" stay two words with a space between them, while
// Chinese texts are joined without one.
for (const [before, after, merged] of [
  ['今天我们', '我们上新', '今天我们上新'],
  ['你好', '世界', '你好世界'],
  ['ab', 'bc', 'ab bc'],
  ['On', 'On sale', 'On sale'],
])
  test(`"${before}" and "${after}" merge to "${merged}"`, () =>
    assert.equal(mergeOverlappingText(before, after), merged));

test('the accumulator revises an old unit in its place, and a repeat changes nothing', () => {
  const accumulator = new TranscriptAccumulator();
  const base = { provider: 'qwen', rawType: '' } as const;
  // Only whether the event changed anything is returned; the texts themselves are checked through
  // the snapshot.
  const final = (providerUnitId: string, stableText: string) =>
    accumulator.apply({ ...base, kind: 'translation_final', providerUnitId, stableText }).changed;
  // The third call repeats "b" word for word and reports no change. The fourth gives "a" a new
  // text, which must stay in front of "b" although it came later.
  assert.deepEqual(
    [final('a', '你好'), final('b', 'Buy it.'), final('b', 'Buy it.'), final('a', 'Hello.')],
    [true, true, false, true],
  );
  // The partial names no unit and overlaps the end of "Buy it.", so only "Now" is new. It shows in
  // the safe text but not in the stable one, and "please" in the live text alone. The revision is
  // 4: three finals that changed something, and this partial.
  accumulator.apply({ ...base, kind: 'translation_partial', stableText: 'it. Now', provisionalText: 'please' });
  assert.partialDeepStrictEqual(accumulator.snapshot(), {
    translationStable: 'Hello. Buy it.',
    translationSafe: 'Hello. Buy it. Now',
    translationLive: 'Hello. Buy it. Now please',
    revision: 4,
  });
});

// The chosen voice counts only in a session that speaks, and is trimmed first. In a session of
// text only, "Ethan" gives way to "Tina", just as a missing choice does.
for (const [outputAudio, chosen, named] of [
  [true, ' Ethan ', 'Ethan'],
  [true, undefined, 'Tina'],
  [false, 'Ethan', 'Tina'],
] as const)
  test(`a session ${outputAudio ? 'that speaks' : 'of text only'} with the voice ${chosen} names ${named}`, () => {
    const options = { sourceLanguage: 'zh', targetLanguage: 'en', outputAudio, phrases: {}, voice: chosen };
    const { session } = buildQwenTranslationSessionUpdate(options, 'event_1');
    // The request names the voice in two places, which have to agree.
    assert.deepEqual([session.voice, session.audio.output.voice], [named, named]);
  });

test('only "server_vad" is asked for a length of its pauses', () => {
  const options = {
    sourceLanguage: 'zh',
    targetLanguage: 'en',
    outputAudio: true,
    silenceDurationMs: 600,
    phrases: {},
  };
  // The length of 600 is passed in both cases, so its absence from the second result shows that it
  // was left out on purpose. Without a choice, "server_vad" is asked for.
  const asked = (turnDetection?: 'speaker_detection') =>
    buildQwenTranslationSessionUpdate({ ...options, turnDetection }, 'event_1').session.turn_detection;
  assert.deepEqual(asked(), { type: 'server_vad', silence_duration_ms: 600 });
  assert.deepEqual(asked('speaker_detection'), { type: 'speaker_detection' });
});

/**
 * The lengths differ, 600 and 1000, so that a result tells which of the two objects was read.
 */
const vad = { type: 'server_vad', silence_duration_ms: 600 };
const speaker = { type: 'speaker_detection', silence_duration_ms: 1000 };
// The setting may stand at the top of the session or under audio.input. Where both are present,
// the one under audio.input wins: the fourth row confirms 1000 for the speaker and nothing for
// "server_vad".
for (const [session, server, bySpeaker] of [
  [{ model: QWEN38_MODEL, audio: { input: { turn_detection: vad } } }, 600, null],
  [{ model: `${QWEN38_MODEL}-2026-12-01`, audio: { input: { turn_detection: vad } } }, 600, null],
  [{ model: QWEN38_MODEL, turn_detection: vad, audio: { output: { voice: 'Tina' } } }, 600, null],
  [{ model: QWEN38_MODEL, turn_detection: vad, audio: { input: { turn_detection: speaker } } }, null, 1000],
  [{ model: QWEN38_MODEL, turn_detection: speaker }, null, 1000],
  [{ model: QWEN38_MODEL, turn_detection: null }, null, null],
] as const)
  test(`${JSON.stringify(session)} confirms a turn detection only to those who asked for it`, () => {
    const frame = { type: 'session.updated', session };
    // Without a second argument the question is about "server_vad". A length for one kind must
    // never confirm the other, so a caller who asked for the wrong one gets null and false.
    assert.deepEqual([confirmedSilenceDurationMs(frame), confirmsTurnDetection(frame)], [server, server !== null]);
    assert.deepEqual(
      [confirmedSilenceDurationMs(frame, 'speaker_detection'), confirmsTurnDetection(frame, 'speaker_detection')],
      [bySpeaker, bySpeaker !== null],
    );
  });

// A session that names no model is treated as one that may be asked; just the two named
// "livetranslate" models are turned down.
for (const [model, knows] of [
  [QWEN38_MODEL, true],
  [undefined, true],
  ['qwen3.5-livetranslate-flash-realtime-2026-05-19', false],
  ['qwen3-livetranslate-flash-realtime', false],
] as const)
  test(`${model ?? 'an unnamed model'} ${knows ? 'may' : 'must not'} be asked for the other turn detection`, () =>
    assert.equal(knowsSpeakerDetection({ type: 'session.updated', session: { model } }), knows));

test('a failed first handshake names its reason and a safe code, unless the session is stopping', () => {
  const error = new Error('closed');
  const end = {
    phase: 'initial-handshake',
    providerLabel: '千问',
    stopping: false,
    closeReason: 'handshake_timeout',
  } as const;
  // The close reason "handshake_timeout" supplies the last words of the message, and nothing of
  // "closed" is left in it.
  assert.equal(normalizeHandshakeFailure(error, end).normalizedFailure.message, '千问真实接口在启动握手阶段等待超时');
  // While stopping, the result must be the same object, not merely an equal one.
  assert.equal(normalizeHandshakeFailure(error, { ...end, stopping: true }).normalizedFailure, error);
  assert.equal(new ProviderHandshakeFailure('initial-handshake', '千问', 'no code').providerErrorCode, null);
});
