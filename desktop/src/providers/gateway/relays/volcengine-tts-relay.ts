// Lets a page drive Seed TTS with the events of Qwen's TTS: one clause at a time, and no text is dropped without an
// error.
import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import type { Log } from '../../../base/log.ts';
import { bytesToBase64 } from '../../../shared/base64.ts';
import { errorCode } from '../../../shared/errors.ts';
import {
  TTS_SAMPLE_RATE,
  VOICE_AWAY_CODE,
  type VolcengineTtsEvent,
} from '../../../shared/providers/realtime-events.ts';
import { wholeSamples } from '../../../shared/providers/whole-samples.ts';
import { collapseWhitespace } from '../../../shared/text.ts';
import { asRecord, parseJson } from '../../../shared/values.ts';
import { SeedTtsRefusal } from '../../volcengine/volcengine-tts-connection.ts';
import { isSpeedRatio, MAX_CLAUSE_LENGTH } from '../../volcengine/volcengine-tts-options.ts';
import { safeError } from '../safe-error.ts';
import { seedTtsFor, type SeedTtsOptions, type TtsClient } from '../seed-tts.ts';
import { CLOSE, closeSocket, guarded, sendJson } from '../sockets.ts';

export type VolcengineTtsRelayOptions = SeedTtsOptions & { readonly logger: Log };

/**
 * Serves both as the only format that `speedRatioOf` accepts and as the format reported back in
 * `session.updated`.
 */
const FORMAT = { response_format: 'pcm', sample_rate: TTS_SAMPLE_RATE } as const;

function speedRatioOf(session: unknown): number {
  const { response_format, sample_rate, speech_rate } = asRecord(session);
  if (sample_rate !== FORMAT.sample_rate || response_format !== FORMAT.response_format)
    throw new Error('Seed TTS 桌面链路只接受 24000 Hz PCM');
  // A missing or null rate means normal speed. Any other value has to pass the check, so a wrong
  // type is refused and not replaced.
  const speedRatio = speech_rate ?? 1;
  if (!isSpeedRatio(speedRatio)) throw new Error('Seed TTS 语速必须在 0.5 至 2.0 之间');
  return speedRatio;
}

/** Returns the Seed TTS client. */
export function createVolcengineTtsRelay(client: WebSocket, options: VolcengineTtsRelayOptions): TtsClient {
  const { logger } = options;
  const { speaker, ttsClient: upstream } = seedTtsFor(options);
  const send = (ttsEvent: VolcengineTtsEvent) => sendJson(client, ttsEvent);
  // Moves from connecting to ready in `announce`, to configured in `configure`, and then back and
  // forth between configured and synthesizing with each clause. Text is taken only while
  // configured, which keeps clauses from overlapping.
  let stage: 'connecting' | 'ready' | 'configured' | 'synthesizing' = 'connecting';
  let finishing = false;
  let closed = false;
  let textBuffer = '';
  let speedRatio = 1;
  const acceptsText = () => stage === 'configured' && !finishing;

  // The first failure wins: `abort` sets `closed`, so later errors from the same breakdown return
  // at once. The page hears the error before its socket is closed.
  function fail(error: unknown, codeForPage?: string): void {
    if (closed) return;
    const message = safeError(error, '火山引擎 Seed TTS 2.0 发声失败');
    send({ type: 'error', error: { message, code: codeForPage } });
    abort('seed_tts_relay_failed');
    closeSocket(client, ...CLOSE.seedTtsFailed);
    const code = errorCode(error);
    logger('direct.volcengine_tts.failed', { message, code, automaticReplay: false, textIncluded: false });
  }

  // Does nothing once the relay is closed, so the page's close event after a finish or a failure
  // does not abort the provider a second time.
  function abort(reason: string): void {
    if (closed) return;
    closed = true;
    upstream.abort(reason);
  }

  function announce({ warmupMs }: { readonly warmupMs: number }): void {
    // The page may have left while the connection was opening, and then nobody is there to use it.
    if (closed) return upstream.abort('local_seed_tts_client_closed_before_ready');
    stage = 'ready';
    send({ type: 'session.created' });
    logger('direct.volcengine_tts.connected', { outcome: 'passed', warmupMs, persistentConnection: true });
  }

  function fromPage(data: Buffer, isBinary: boolean): void {
    if (closed) return;
    if (isBinary) throw new Error('本机界面向 Seed TTS 发送了不支持的二进制控制消息');
    const message = parseJson(data.toString());
    if (message === undefined) throw new Error('本机界面向 Seed TTS 发送了无效 JSON');
    const { type, session, text } = asRecord(message);
    if (type === 'session.update') configure(session);
    else if (type === 'input_text_buffer.append') append(typeof text === 'string' ? text : '');
    else if (type === 'input_text_buffer.commit') commit();
    else if (type === 'session.finish') requestFinish();
    else throw new Error('Seed TTS 不支持该本机控制事件');
  }

  function configure(session: unknown): void {
    // Passes only once, since the stage leaves 'ready' below and does not return to it. A second
    // update therefore throws.
    if (stage !== 'ready') throw new Error('Seed TTS 会话配置顺序不正确');
    speedRatio = speedRatioOf(session);
    stage = 'configured';
    send({ type: 'session.updated', session: { voice: speaker, ...FORMAT, speech_rate: speedRatio } });
  }

  function append(part: string): void {
    if (!acceptsText()) throw new Error('Seed TTS 当前不能接收新文本');
    // The length is counted before whitespace is collapsed, so spaces use up the limit too. A part
    // of nothing but whitespace is refused even in the middle of a clause.
    if (!part.trim() || textBuffer.length + part.length > MAX_CLAUSE_LENGTH)
      throw new Error('Seed TTS 文本为空或超过单句上限');
    textBuffer += part;
  }

  function commit(): void {
    if (!acceptsText()) throw new Error('Seed TTS 当前不能提交文本');
    const clause = collapseWhitespace(textBuffer);
    if (!clause) throw new Error('Seed TTS 不能提交空文本');
    // Emptied before speaking, so that a finish during the clause does not take its text for
    // uncommitted text.
    textBuffer = '';
    // `speak` sets the stage before its first `await`, so a second commit right behind this one is
    // already refused. A refusal by the provider gets no code; other errors get the one that marks
    // the voice as away.
    speak(clause).catch((error: unknown) => fail(error, error instanceof SeedTtsRefusal ? undefined : VOICE_AWAY_CODE));
  }

  async function speak(text: string): Promise<void> {
    const id = randomUUID();
    stage = 'synthesizing';
    send({ type: 'response.created', response: { id } });
    // Dials only if the connection was lost since the last clause. Nothing of this one has been heard yet.
    await upstream.connect();
    // Made anew for each clause, so nothing held back from one clause's packets can run into the
    // next. A packet may yield nothing to send yet, and then no delta goes out.
    const wholeOf = wholeSamples();
    const { audioBytes, audioChunkCount, firstAudioMs } = await upstream.synthesize({
      text,
      speedRatio,
      requestId: randomUUID(),
      onAudio(packet) {
        const delta = bytesToBase64(wholeOf(packet));
        if (delta) send({ type: 'response.audio.delta', response_id: id, delta });
      },
    });
    // Set before `response.done` goes out, so a page that answers it with new text finds the relay
    // ready.
    stage = 'configured';
    const response = { id, audio_bytes: audioBytes, audio_chunks: audioChunkCount, first_audio_ms: firstAudioMs };
    send({ type: 'response.done', response });
    // Carries out a finish that came during the clause, unless the page has left since.
    if (finishing && !closed) await finish();
  }

  /** A clause that is running is spoken to its end first. */
  function requestFinish(): void {
    if (textBuffer) throw new Error('Seed TTS 仍有未提交文本，拒绝静默丢失');
    if (finishing) return;
    finishing = true;
    // During a clause the finish is left to `speak`. While still connecting, closing the provider
    // can make the opening fail, and the `finishing` flag keeps that from being reported.
    if (stage !== 'synthesizing') finish().catch(fail);
  }

  async function finish(): Promise<void> {
    // The page can leave or a failure can occur during this wait, so `closed` is tested again
    // afterwards. It is then set before the page's socket closes, which turns that close event
    // into a no-op.
    await upstream.close();
    if (closed) return;
    closed = true;
    send({ type: 'session.finished' });
    logger('direct.volcengine_tts.finished', { outcome: 'passed' });
    closeSocket(client, ...CLOSE.finished);
  }

  client
    .on('message', guarded(fromPage, fail))
    .on('error', () => abort('local_seed_tts_client_failed'))
    .on('close', () => abort('local_seed_tts_client_closed'));
  upstream.connect().then(announce, (error: unknown) => {
    // Finishing aborts an opening in progress. The page asked for that, so it is not an error.
    if (!finishing) fail(error);
  });
  return upstream;
}
