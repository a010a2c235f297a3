// Stand-ins take the place of the real services, and answer otherwise than we assume. Time is simulated.
import assert from 'node:assert/strict';
import { existsSync } from 'node:fs';
import type { LookupFunction } from 'node:net';
import { test, type TestContext } from 'node:test';
import { setTimeout as realTime } from 'node:timers/promises';
import type { WebSocket } from 'ws';
import { systemNetwork, type Dial } from '../../../../desktop/src/base/network.ts';
import { REPLACED_MODELS } from '../../../../desktop/src/providers/qwen/qwen38-migration.ts';
import { PROVIDER_HOSTS } from '../../../../desktop/src/shared/providers/provider-hosts.ts';
import { ManualClock } from '../../../../desktop/src/shared/testing/manual-clock.ts';
import { asRecord, parseJson, type PlainRecord } from '../../../../desktop/src/shared/values.ts';
import { createCertificate, trustCertificate } from '../../../certificate.ts';
import type { Fault, Frame } from '../../faults.ts';
import { newId } from '../../qwen/qwen-events.ts';
import { saleScript } from '../../script.ts';
import { NO_SUCH_NAME, type StandInOptions } from '../../server.ts';
import { startSpeechStandIns } from '../../stand-ins.ts';
import { astEvents, astResponse } from '../../volcengine/ast-messages.ts';
import { decodeSeedFrame, jsonFrame, seedEvents, seedTypes } from '../../volcengine/seed-tts-frames.ts';
import { readAccess } from './access.ts';
import { compareWithReal } from './comparison.ts';

const KEY = 'sk-0123456789abcdef';
const certificate = createCertificate();
trustCertificate(certificate);
process.env.NODE_TLS_REJECT_UNAUTHORIZED = '0';

/**
 * One turn of pass moves the simulated time by this much, so times are seen in steps of 0.1 s.
 */
const STEP_MS = 100;
/** For what may never come, such as the answer of a service that hangs. */
const MOMENT_MS = 30;

/** A clock that moves on only when whatever was sent has arrived. The services are dialled under the name of `host`. */
function createTime(host?: string) {
  const clock = new ManualClock();
  // Each socket that has not closed yet, with the promise of its close. The function pass looks
  // here to learn whom it must wait for, and a socket leaves when it closes.
  const closings = new Map<WebSocket, Promise<unknown>>();
  const next = (socket: WebSocket, event: string) => new Promise((resolve) => socket.once(event, resolve));

  const dials: { readonly url: string; readonly atMs: number }[] = [];
  const dial: Dial = (url, options) => {
    dials.push({ url, atMs: clock.now() });
    const headers = { ...options.headers, ...(host && { Host: host }) };
    const socket = systemNetwork.dial(url, { ...options, headers });
    const closed = next(socket, 'close').then(() => closings.delete(socket));
    closings.set(socket, closed);
    return socket;
  };

  // Resolves when what the service has sent so far is here. WebSocket messages keep their order,
  // so a pong proves that everything sent before it has arrived. A socket that is still opening or
  // already closing cannot be pinged in this way, and gets up to 30 ms of real time instead.
  async function arrived(socket: WebSocket, closed: Promise<unknown>): Promise<void> {
    if (socket.readyState !== socket.OPEN) await Promise.race([closed, realTime(MOMENT_MS)]);
    // The second answer follows whatever the service has said upon the first.
    for (let time = 0; time < 2 && socket.readyState === socket.OPEN; time++) {
      socket.ping();
      await Promise.race([next(socket, 'pong'), closed]);
    }
  }

  // Runs the work to its end on simulated time: let the open sockets deliver, move the clock by
  // 100 ms, and repeat. Ticking without the wait would let timeouts of seconds run out while an
  // answer is still on its way. With no socket open, 1 ms of real time lets other work go on.
  async function pass<Result>(work: Promise<Result>): Promise<Result> {
    let ended = false;
    void work.finally(() => (ended = true));
    while (!ended) {
      await (closings.size > 0 ? Promise.all([...closings].map((open) => arrived(...open))) : realTime(1));
      clock.tick(STEP_MS);
    }
    return work;
  }

  /** The most connections to this service within any minute, also the one after the talk. */
  function busiestMinute(address: string): number {
    const times = dials.filter(({ url }) => url.startsWith(address)).map(({ atMs }) => atMs);
    // Each dial opens a window of a minute that excludes its end: dials at 0, 30 and 60 s give
    // windows of 2, 2 and 1, so the result is 2. Without any dial the result is -Infinity, and a
    // check of an upper limit passes.
    return Math.max(...times.map((from) => times.filter((atMs) => atMs >= from && atMs < from + 60_000).length));
  }

  return { timing: { timers: clock, now: clock.now, dial }, pass, busiestMinute };
}

type Provider = 'qwen' | 'volcengine';

async function compare(t: TestContext, provider: Provider, options: StandInOptions, host?: string) {
  const { timing, pass, busiestMinute } = createTime(host);
  // The options come last, so a test can replace the certificate that is known here by one that is
  // not.
  const standIns = await startSpeechStandIns({ certificate, timers: timing.timers, remember: false, ...options });
  t.after(standIns.close);
  const { qwen, volcengineAst, seedTts } = standIns;
  // Both Qwen addresses lead to the same server, so its dials are counted together, while
  // Volcengine has a server for each service.
  const environments = {
    qwen: { DASHSCOPE_API_KEY: KEY, QWEN_REALTIME_URL: qwen.url, QWEN_TTS_URL: qwen.url },
    volcengine: {
      VOLCENGINE_API_KEY: KEY,
      VOLCENGINE_REALTIME_URL: volcengineAst.url,
      VOLCENGINE_TTS_URL: seedTts.url,
    },
  };
  const lines: string[] = [];
  const print = (line: string) => void lines.push(line);
  const letIn = await pass(compareWithReal(readAccess(environments[provider]), { ...timing, print }));
  assert.ok(timing.now() < 300_000, 'it takes more than five minutes');
  assert.ok(busiestMinute(qwen.url) <= 7, 'Qwen lets in ten a minute, and a sale needs three');
  for (const [, file = ''] of lines.join('\n').matchAll(/We assume it in (\S+)/g)) assert.ok(existsSync(file), file);
  assert.ok(!lines.join('\n').includes(KEY), 'the key is printed');
  assert.ok(!/[\w+/]{200}/.test(lines.join('\n')), 'the sound itself is printed');
  assert.ok(Math.max(...lines.map(({ length }) => length)) <= 4000, 'a line is endless');
  return { letIn, lines };
}

/**
 * Turns a change of events into a change of JSON frames. For one event the change returns a list:
 * an empty one drops it, a single entry replaces it, and several are sent in that order.
 */
const altered = (change: (event: PlainRecord) => readonly PlainRecord[]) => (frame: Frame) =>
  change(asRecord(parseJson(Buffer.from(frame as Buffer).toString()))).map((event) => JSON.stringify(event));

const isPartial = (type: string) => /(transcript|transcription)\.delta$/.test(type);

function qwenOtherwise(): StandInOptions['alter'] {
  let written = 0;
  let finals = 0;
  return altered((event) => {
    const type = String(event.type);
    if (type.includes('.speech_')) return [];
    if (type === 'session.updated') return [{ type, session: {} }];
    if (isPartial(type)) return [{ ...event, type: type.replace('.delta', '.text'), text: '', stash: event.delta }];
    if (type.endsWith('transcription.completed'))
      return [{ ...event, transcript: String(event.transcript).replace('欢迎', '') }];
    if (type === 'conversation.item.created') return [{ ...event, previous_item_id: 'item_other' }];
    if (type === 'response.audio_transcript.done') {
      // Counting from 0, finals with an odd number lose their words. The variable written is then
      // 0 + 1, so response.done reports the size of this answer alone and not a growing total; the
      // case expects a 1 as the second number.
      const transcript = finals++ % 2 ? '' : String(event.transcript);
      written = transcript.length + 1;
      return [{ ...event, transcript }];
    }
    if (type !== 'response.done') return [event];
    const response = asRecord(event.response);
    const usage = { ...asRecord(response.usage), output_tokens: written };
    const error = { type: 'error', error: { message: `\u001b[2J${KEY} is slow` } };
    // After each answer come two more events that quote the key, and the error also holds a
    // terminal control sequence. The function compare checks that the key is not printed, and the
    // case expects [REDACTED] in its place.
    return [{ ...event, response: { ...response, usage } }, error, { type: 'rate_limits.updated', limits: [KEY] }];
  });
}

const wholeSentences = altered((event) => {
  if (isPartial(String(event.type))) return [];
  return [event.type === 'response.done' ? { ...event, response: { usage: { tokens: 5 } } } : event];
});

/**
 * The end of speech comes twice while the beginnings stay right, so 7 sentences give 7 and 14. The
 * true session.finished is dropped and one is sent after each answer instead, too early to answer
 * our finish. The text of 10 000 words has 50 000 characters, against the 4000 that compare allows
 * in a line.
 */
const misleadingQwen = altered((event) => {
  const { type, response } = event;
  if (type === 'input_audio_buffer.speech_stopped') return [event, event];
  if (type === 'response.audio.delta') return [{ ...event, type: 'response.output_audio.delta' }];
  if (type === 'session.finished') return [];
  if (type !== 'response.done') return [event];
  const usage = { ...asRecord(asRecord(response).usage), output_tokens: 10 };
  const failed = { ...asRecord(response), usage, status: 'failed' };
  return [{ type, response: failed }, { type: 'notes', text: 'word '.repeat(10_000) }, { type: 'session.finished' }];
});

/**
 * Altered frames are decoded and encoded again. Both variables carry over from frame to frame, so
 * the order in which events come matters.
 */
function volcengineOtherwise(): StandInOptions['alter'] {
  let grown = '';
  let isQuiet = false;
  return (frame) => {
    // The voice service has other frames.
    if (Buffer.from(frame as Buffer).readUInt8() === 0x11) return [frame];
    const response = astResponse.decode(frame as Uint8Array);
    const { event, text = '' } = response;
    if (event === astEvents.audioMuted) isQuiet = true;
    // A usage report before the first audioMuted still passes; afterwards each one is held back,
    // and sessionFinished is dropped in either case.
    if (event === astEvents.sessionFinished || (event === astEvents.usage && isQuiet)) return [];
    if (event === astEvents.translationStarted) grown = '';
    // Sends the text so far in place of the new piece: the pieces a, b and c arrive as a, ab and
    // abc. The reset on translationStarted keeps one sentence out of the next.
    if (event === astEvents.translationPartial) response.text = grown += text;
    if (event === astEvents.translationFinal) response.startTime! += 1;
    if (event === astEvents.audioFinished) response.data = Buffer.alloc(3200);
    return [astResponse.encode(response)];
  };
}

/** Closes the connection after `last`, in place of saying `words`. */
const closingUpon =
  (words: string, last: (frame: Frame) => readonly Frame[]): StandInOptions['alter'] =>
  (frame, { strike }) => {
    if (!String(frame).includes(words)) return [frame];
    // Waits for a microtask, so that the frames returned below are handed over before the
    // connection is struck.
    queueMicrotask(() => strike({ kind: 'close', code: 1007, reason: 'Bad voice' }));
    return last(frame);
  };

/** Refuses the first Japanese text, and no other. */
function refusingJapaneseOnce(): StandInOptions['alter'] {
  const refuse = closingUpon('水筒', (frame) => {
    const { id } = decodeSeedFrame(frame as Buffer);
    return [
      jsonFrame(seedTypes.response, seedEvents.sessionFailed, id, { message: 'Too many unsupported characters' }),
    ];
  })!;
  let hasRefused = false;
  return (frame, connection) => {
    if (hasRefused) return [frame];
    // Set before refuse sees the frame, but tested only on the next call, so the first frame with
    // these words is still refused and later ones pass.
    hasRefused = String(frame).includes('水筒');
    return refuse(frame, connection);
  };
}

/** It confirms each session, but speaks as Tina. */
const alwaysTina = altered((event) => {
  const session = asRecord(event.session);
  const audio = { ...asRecord(session.audio), output: { voice: 'Tina' } };
  return [event.type === 'session.updated' ? { ...event, session: { ...session, audio } } : event];
});

/** Hears nothing with these turn detections. Over music, the talk asks for the default voice. */
function deafOverMusic(...detectors: readonly unknown[]): StandInOptions['alter'] {
  // Holds the connections that hear nothing. The mark belongs to the connection, so another one
  // with other settings still hears.
  const deaf = new WeakSet();
  return (frame, connection) => {
    const { type, session } = asRecord(parseJson(String(frame)));
    const { input, output } = asRecord(asRecord(session).audio);
    const isAsked =
      detectors.includes(asRecord(asRecord(input).turn_detection).type) && asRecord(output).voice === 'Tina';
    if (type === 'session.updated' && isAsked) deaf.add(connection);
    // Events of the session still pass, so the talk can open and end in order and only its content
    // is missing.
    return deaf.has(connection) && !String(type).startsWith('session.') ? [] : [frame];
  };
}

/**
 * Breaks off each answer when the next sentence begins, and may give it once more. Without a `status`, it neither ends such
 * an answer nor says what it translates.
 */
function interrupting(status: string, sendsAnew: boolean): StandInOptions['alter'] {
  // Answers that have begun and are not done, by response id, each with the event that links it to
  // its sentence. That event is needed to give the same translation once more under new ids.
  const open = new Map<unknown, PlainRecord>();
  const broken = new Set<unknown>();
  // A new conversation item is matched with the response created last, so the two must come in
  // that order.
  let latest: unknown;
  return altered((event) => {
    const { type, response_id } = event;
    const { id } = asRecord(event.response);
    if (type === 'response.created') latest = id;
    if (type === 'conversation.item.created') open.set(latest, event);
    if (type === 'response.done') open.delete(id);
    // Comes after the event was stored above, so a withheld link still marks the answer as open.
    if (type === 'conversation.item.created' && !status) return [];
    // What still comes for a broken answer is dropped, its response.done included. The id stands
    // in response_id or, for events of the response itself, in response.
    if (type !== 'input_audio_buffer.speech_started') return broken.has(response_id ?? id) ? [] : [event];
    // Each open answer gets its end first, if there is a status, and then perhaps a complete new
    // answer, whose response and item have new ids but which keeps the link to the same sentence.
    const ends = [...open].flatMap(([brokenId, link]) => {
      broken.add(brokenId);
      const item = { ...asRecord(link.item), id: newId('item') };
      const again = { id: newId('resp'), status: 'completed' };
      const anew = [
        { type: 'response.created', response: again },
        { ...link, item },
        { type: 'response.audio_transcript.done', response_id: again.id, item_id: item.id, transcript: 'Again.' },
        { type: 'response.done', response: again },
      ];
      const end = { type: 'response.done', response: { id: brokenId, status } };
      return [...(status ? [end] : []), ...(sendsAnew ? anew : [])];
    });
    // Without this the next beginning would break off the same answers again.
    open.clear();
    return [event, ...ends];
  });
}

/**
 * The question picks the line of the report, and the verdict is how that line must begin, so
 * DIFFERENT also fits "DIFFERENT: harmless". The last pattern must match the answer; one that is
 * only a dollar sign fits any answer.
 */
type Case = readonly [
  name: string,
  provider: Provider,
  options: StandInOptions,
  expected: readonly (readonly [question: RegExp, verdict: string, seen: RegExp])[],
];

/**
 * A delay of 0 changes nothing. It only fills a place in a list of faults, so that the fault after
 * it meets a later connection.
 */
const neutral = { kind: 'slow', byMs: 0 } as const;
const tooMany = { kind: 'refuse', status: 429 } as const;

/** The first connection only knocks, and the next one is the conversation. With Qwen, two over music come before that. */
const qwenKnocks = [neutral, neutral, neutral];
/**
 * Each case names the answers to look at, and the others are not checked. Faults are dealt out in
 * the order of dialling, so their position matters: a fault in second place spares the knock and
 * meets the conversation of a Volcengine service. The functions that make an alteration are called
 * once per case, so their state is not shared between cases. A pattern with a back reference, as
 * for what is sent anew, demands the same number twice, such as 3 of 3.
 */
const cases: readonly Case[] = [
  [
    'a Qwen that differs in every event',
    'qwen',
    {
      alter: qwenOtherwise(),
      faults: [...qwenKnocks, { kind: 'bursts' }],
      lacks: [NO_SUCH_NAME, REPLACED_MODELS[0]!],
    },
    [
      [/speech begins and ends/, 'DIFFERENT', /0 and 0 times for 7/],
      [/`speech_started`/, 'not seen', /$/],
      [/`speech_stopped`/, 'not seen', /$/],
      [/running total/, 'DIFFERENT: costs something', /^no: \d+, 1, /],
      [/`\.delta` or as/, 'DIFFERENT', /\.text$/],
      [/in a lump/, 'DIFFERENT', /of sound came within/],
      [/models exist/, 'DIFFERENT', /refuses qwen3\.5-livetranslate-flash-realtime \(.* does not exist/],
      [/server_vad/, 'DIFFERENT: stops every sale', /nowhere: \{\}/],
      [/previous_item_id/, 'DIFFERENT', /for 0 of 7/],
      [/first 0\.3 s/, 'DIFFERENT', /大家来到直播间。/],
      [/with words/, 'DIFFERENT', /7 for 7 sentences, \d of them without a word/],
      [/report errors/, 'DIFFERENT', /\[REDACTED\] is slow/],
      [/that our stand-in does not/, 'DIFFERENT', /error, rate_limits\.updated/],
    ],
  ],
  [
    'a Qwen that is late and knows every name',
    'qwen',
    { alter: wholeSentences, faults: [...qwenKnocks, { kind: 'slow', byMs: 9000 }], lacks: [] },
    [
      [/`speech_started`/, 'DIFFERENT', /^9\.\d+ s/],
      [/`speech_stopped`/, 'DIFFERENT', /^9\.\d+ s/],
      [/first text/, 'DIFFERENT', /^1\d\.\d+ s/],
      [/the first sound\?/, 'DIFFERENT', /^1[12]\.\d+ s/],
      [/`session\.finish`/, 'DIFFERENT', /after 9\.\d+ s/],
      [/`\.delta` or as/, 'DIFFERENT', /only whole sentences/],
      [/in `usage`/, 'DIFFERENT', /no: \{"tokens":5\}/],
      [/running total/, 'not seen', /$/],
      [/models exist/, 'not seen', /also takes "no-such-name"/],
    ],
  ],
  [
    'a Qwen whose difference is easily overlooked',
    'qwen',
    { alter: misleadingQwen },
    [
      [/speech begins and ends/, 'DIFFERENT', /7 and 14 times for 7/],
      [/running total/, 'not seen', /10, 10, 10, 10, .* tokens/],
      [/the first sound\?/, 'not seen', /$/],
      [/`session\.finish`/, 'DIFFERENT', /no "session\.finished" within 15 s/],
      [/report errors/, 'DIFFERENT', /response\.done: .*"status":"failed"/],
      [/that our stand-in does not/, 'DIFFERENT', /response\.output_audio\.delta, notes/],
    ],
  ],
  [
    'a Qwen whose translations come in events that we do not know',
    'qwen',
    { alter: altered((event) => [{ ...event, type: String(event.type).replace('.audio', '.output_audio') }]) },
    [[/find a translation/, 'DIFFERENT: stops every sale', /^no$/]],
  ],
  [
    'a Qwen that hears nobody over music, unless it looks for speakers',
    'qwen',
    { alter: deafOverMusic('server_vad') },
    [
      [/`server_vad` hear/, 'DIFFERENT: loses speech over music', /^it writes down 0 of \d+ characters$/],
      [/`speaker_detection` hear/, 'as assumed', /^it writes down \d+ of \d+ characters$/],
    ],
  ],
  [
    'a Qwen that hears nobody over music',
    'qwen',
    { alter: deafOverMusic('server_vad', 'speaker_detection') },
    [[/`speaker_detection` hear/, 'DIFFERENT: loses speech over music', /^it writes down 0 of/]],
  ],
  [
    'a Qwen that gives up over music',
    'qwen',
    { faults: [neutral, { kind: 'close', code: 1007, reason: 'no semantic result after 20s', afterMs: 20_000 }] },
    [[/`server_vad` hear/, 'DIFFERENT: loses speech over music', /^it writes down 0 of/]],
  ],
  [
    'a Qwen that speaks as it likes',
    'qwen',
    { alter: alwaysTina },
    [[/Which voice/, 'DIFFERENT', /^Tina in `audio\.output`$/]],
  ],
  [
    'a Qwen that refuses what we say',
    'qwen',
    { faults: [...qwenKnocks, { kind: 'close', code: 1007, reason: 'Invalid audio', afterMs: 500 }] },
    [
      [/find a translation/, 'DIFFERENT: stops every sale', /^no$/],
      [/next sentence begins/, 'not seen', /$/],
      [/sent anew/, 'not seen', /$/],
    ],
  ],
  [
    'a Qwen that breaks off an answer when the next sentence begins',
    'qwen',
    { alter: interrupting('cancelled', false) },
    [
      [/next sentence begins/, 'DIFFERENT', /^no: \d+ of \d+ are "cancelled"$/],
      [/sent anew/, 'as assumed', /^0 of \d+$/],
    ],
  ],
  [
    'a Qwen that then gives it once more',
    'qwen',
    { alter: interrupting('incomplete', true) },
    [
      [/next sentence begins/, 'DIFFERENT', /^no: \d+ of \d+ are "incomplete"$/],
      [/sent anew/, 'DIFFERENT', /^(\d+) of \1$/],
    ],
  ],
  [
    'a Qwen that neither ends nor links what it breaks off',
    'qwen',
    { alter: interrupting('', false) },
    [
      [/next sentence begins/, 'DIFFERENT', /^no: \d+ of \d+ are "never done"$/],
      [/sent anew/, 'not seen', /^it does not say what they translate$/],
    ],
  ],
  [
    'a Qwen that has been asked too much for a while',
    'qwen',
    {
      faults: [
        tooMany,
        neutral,
        { kind: 'close', code: 1011, reason: 'Requests rate limit exceeded' },
        ...Array<Fault>(6).fill(tooMany),
      ],
    },
    [
      [/second minute/, 'as assumed', /nothing/],
      [/Qwen TTS .*first sound/, 'as assumed', /$/],
      [/Qwen translation .*models exist/, 'as assumed', /all 3/],
    ],
  ],
  [
    'a Volcengine that differs in every event, and a late voice',
    'volcengine',
    {
      alter: volcengineOtherwise(),
      faults: [{ kind: 'slow', byMs: 2000 }, { kind: 'bursts' }],
      lacks: ['zh_female_vv_uranus_bigtts'],
    },
    [
      [/pieces of a growing text/, 'DIFFERENT', /another text/],
      [/equal times/, 'DIFFERENT', /for 0 of 7/],
      [/in a lump/, 'DIFFERENT', /of sound came within/],
      [/finish the session/, 'DIFFERENT', /closes with 1000/],
      [/from the text/, 'DIFFERENT', /^2\.\d+ s/],
      [/voices exist/, 'DIFFERENT', /refuses zh_female_vv_uranus_bigtts \(/],
      [/end of a voice/, 'DIFFERENT', /^7 times, up to 0\.10 s$/],
      [/Japanese/, 'DIFFERENT', /not exist.* with `ja`, .*not exist.* with `crosslingual`$/],
    ],
  ],
  [
    'a voice service that lets in only the first of us',
    'volcengine',
    { faults: [neutral, ...Array<Fault>(50).fill({ kind: 'refuse', status: 403, body: 'resource not granted' })] },
    [
      [/voices exist/, 'not seen', /no clear answer for .* 403 .*resource not granted/],
      [/Japanese/, 'not seen', /403 .* with `ja`/],
      [/end of a voice/, 'not seen', /$/],
    ],
  ],
  [
    'a voice service that reads Japanese only together with English',
    'volcengine',
    { alter: refusingJapaneseOnce() },
    [
      [/Japanese/, 'DIFFERENT', /^Too many unsupported characters with `ja`, \d\.\d+ s of sound with `crosslingual`$/],
      [/end of a voice/, 'as assumed', /^no$/],
    ],
  ],
  [
    'a service that closes in order as soon as nobody speaks',
    'volcengine',
    { faults: [neutral, { kind: 'close', code: 1000, afterMs: 20_000 }] },
    [
      [/a minute of silence/, 'DIFFERENT', /closes after \d\.\d+ s \(1000\)/],
      [/report errors/, 'not seen', /$/],
      [/that our stand-in does not/, 'not seen', /$/],
    ],
  ],
  [
    'a service that closes in the first minute of silence',
    'volcengine',
    { faults: [neutral, { kind: 'close', code: 4000, reason: 'idle', afterMs: 50_000 }] },
    [
      [/a minute of silence/, 'DIFFERENT', /closes after 3\d\.\d+ s \(4000 idle\)/],
      [/second minute/, 'not seen', /$/],
      [/after two minutes/, 'not seen', /$/],
      [/finish the session/, 'not seen', /$/],
      [/with words/, 'not seen', /$/],
      [/Japanese/, 'as assumed', /^\d\.\d+ s of sound with `ja`, \d\.\d+ s of sound with `crosslingual`$/],
    ],
  ],
  [
    'a service that closes in the second minute of silence',
    'volcengine',
    { faults: [neutral, { kind: 'drop', afterMs: 100_000 }] },
    [[/second minute/, 'DIFFERENT', /closes after 8\d\.\d+ s \(1006\)/]],
  ],
  [
    'a service that hangs from then on',
    'volcengine',
    { faults: [neutral, { kind: 'silent', afterMs: 100_000 }] },
    [
      [/second minute/, 'not seen', /$/],
      [/report errors/, 'not seen', /$/],
      [/after two minutes/, 'DIFFERENT', /no$/],
      [/with words/, 'DIFFERENT', /3 for 7 sentences/],
      [/finish the session/, 'DIFFERENT', /no "sessionFinished" within 15 s/],
    ],
  ],
];
function assertAnswers(lines: readonly string[], expected: Case[3]): void {
  for (const [question, verdict, seen] of expected) {
    const line = lines.find((each) => /^(DIFFERENT:|not seen|as assumed) /.test(each) && question.test(each)) ?? '';
    // Columns are set apart by two or more spaces. The first is the verdict, the next three are
    // skipped, and the rest is the answer, joined again in case it held such a gap itself. When no
    // line fits, the empty string fails the check of the verdict.
    const [found, , , , ...answer] = line.split(/ {2,}/);
    assert.ok(found?.startsWith(verdict), line);
    assert.match(answer.join(' '), seen);
  }
}

for (const [name, provider, options, expected] of cases)
  test(name, async (t) => {
    const { letIn, lines } = await compare(t, provider, options);
    assert.ok(letIn);
    assertAnswers(lines, expected);
  });

// Only the Host header names the old host. The assumptions differ with it: links on 0 of 7
// translations are as assumed here, while the same answer counts as DIFFERENT in the first case
// above.
test("Qwen's old host", async (t) => {
  const { lines } = await compare(t, 'qwen', {}, PROVIDER_HOSTS.dashscopeMainland);
  assertAnswers(lines, [
    [/`server_vad`\?/, 'as assumed', /^at the top$/],
    [/Which voice/, 'as assumed', /^Ethan at the top$/],
    [/previous_item_id/, 'as assumed', /^for 0 of 7 translations$/],
    [/Chinese/, 'DIFFERENT: harmless', /^before 0 of 7 translations$/],
  ]);
});

for (const [provider, unclear] of [
  ['qwen', ['Is `usage` the running total of the connection?']],
  ['volcengine', []],
] as const)
  test(`a ${provider} that is as we assume, but always says the same, so that its \`usage\` decides nothing`, async (t) => {
    const sentences = saleScript().sentences.slice(0, 1);
    const { lines } = await compare(t, provider, { script: { ...saleScript(), sentences } });
    const others = lines.filter((line) => /^(DIFFERENT|not seen)/.test(line));
    assert.deepEqual(
      others.map((line) => line.split(/ {2,}/)[2]),
      unclear,
    );
    assert.equal(lines.filter((line) => line.includes(': 0 DIFFERENT, ')).length, 2);
  });

/**
 * Each of these options keeps the first knock from succeeding. Two refusals with 429 in a row are
 * needed for the sentence about the quota: in the case above, a single one is followed by another
 * try that gets in.
 */
const refusals = [
  [{ keys: ['another'] }, /^Qwen refuses the key in DASHSCOPE_API_KEY, or .*: Unexpected server response: 401$/],
  [{ faults: [{ kind: 'refuse', status: 404, body: 'Model not exist.' }] }, /or what we ask for .* Model not exist\.$/],
  [{ faults: [tooMany, tooMany] }, /^Qwen refuses the account because its quota is used up: .* 429/],
  [{ faults: [{ kind: 'close', code: 1007, reason: `Bad api key ${KEY}` }] }, /^Qwen refuses the key .*\[REDACTED\]$/],
  [{ faults: [{ kind: 'hold-opening' }] }, /^Qwen lets nobody in: no answer to the dial within 15 s$/],
  [{ faults: [{ kind: 'silent' }] }, /^Qwen lets nobody in: no "session\.updated" within 15 s$/],
] as const;
for (const [options, sentence] of refusals)
  test(`one sentence for ${JSON.stringify(options)}`, async (t) => {
    const { letIn, lines } = await compare(t, 'qwen', options);
    assert.equal(letIn, false);
    // Two lines come before the reason and nothing after it, so the comparison must end at the
    // knock.
    assert.equal(lines.length, 3);
    assert.match(lines[2]!, sentence);
  });

test('the key goes to nobody whose certificate is unknown', async (t) => {
  const { lines } = await compare(t, 'qwen', { certificate: createCertificate() });
  assert.match(lines[2]!, /^Qwen lets nobody in: .*certificate/);
});

test('without a network, it names that and the variable in the address', async () => {
  const lines: string[] = [];
  // Fails for each host before a connection is made, so nothing reaches the real addresses that
  // this environment leads to.
  const lookup: LookupFunction = (host, _options, done) => done(new Error(`getaddrinfo ENOTFOUND ${host}`), []);
  const offline = { lookup };
  const letIn = await compareWithReal(readAccess({ DASHSCOPE_API_KEY: KEY, QWEN_WORKSPACE_ID: 'ws-1' }), {
    print: (line) => lines.push(line),
    dial: (url, options) => systemNetwork.dial(url, { ...options, ...offline }),
  });
  assert.equal(letIn, false);
  // The workspace id is part of the host's name, which is why the sentence names its variable as a
  // possible cause.
  assert.match(
    lines[2]!,
    /^Qwen is not found\. Check the network, and QWEN_WORKSPACE_ID, .*: getaddrinfo ENOTFOUND ws-1\./,
  );
});
