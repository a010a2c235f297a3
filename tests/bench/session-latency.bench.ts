// What we add from a provider's event to the subtitle drawn and to the first sound on the cable. Our way leads through
// the gateway, a session in a window, the bridge and the overlay; a bare page gets the same events from the same stand-in.
import { once } from 'node:events';
import { createServer, type AddressInfo } from 'node:net';
import { join } from 'node:path';
import { connect } from 'node:tls';
import { build } from '../../desktop/scripts/build.ts';
import { until } from '../../desktop/src/base/testing/until.ts';
import { createOverlayControl } from '../../desktop/src/host/windows/overlay-window.ts';
import type { QwenTranslationEvent } from '../../desktop/src/shared/providers/realtime-events.ts';
import { sleep } from '../../desktop/src/shared/timers.ts';
import { asRecord } from '../../desktop/src/shared/values.ts';
import { encodeBase64Pcm16 } from '../../desktop/ui/audio/testing/signals.ts';
import { providerVoicePolicy } from '../../desktop/ui/session/session-policy.ts';
import { planWith, QWEN } from '../../desktop/ui/session/testing/session-rig.ts';
import { encodeEvent, newId, QWEN_VOICE_RATE } from '../../stand-ins/speech/qwen/qwen-events.ts';
import type { Connection } from '../../stand-ins/speech/server.ts';
import { durationMs } from '../../stand-ins/wav.ts';
import type * as LatencyPage from '../audio/latency/latency-page.ts';
import { startStage } from '../audio/stage.ts';
import { startDesktop } from '../harness/desktop.ts';
import { DEVICE_LABELS } from '../harness/virtual-audio.ts';
import { OPEN_BRIDGE_SOURCE } from '../platform/stage.ts';
import { median, report } from './figures.ts';

declare const testPage: typeof LatencyPage;

const ROUNDS = 21;
const LIMIT_MS = 30;
const PLAYER_LEAD_MS = 1000 * providerVoicePolicy.startLeadSeconds;
const BEEP = encodeBase64Pcm16(Int16Array.from({ length: QWEN_VOICE_RATE / 10 }, (_, k) => 8000 * Math.sin(k / 4)));

/** A page can neither trust the stand-in's certificate nor send a key, so a plain pipe does both for it. */
async function startTunnel(port: number) {
  const server = createServer((page) => {
    const provider = connect({ host: '127.0.0.1', port }).setNoDelay();
    for (const socket of [page, provider]) socket.on('error', () => socket.destroy());
    page.setNoDelay().once('data', (upgrade) => {
      provider.write(upgrade.toString().replace('\r\n', '\r\nAuthorization: Bearer bare\r\n'));
      page.pipe(provider).pipe(page);
    });
  });
  await once(server.listen(0, '127.0.0.1').unref(), 'listening');
  return `ws://127.0.0.1:${(server.address() as AddressInfo).port}/api-ws/v1/realtime?model=livetranslate`;
}

/** Returns the moment at which the first of them was sent. */
function send(connection: Connection<unknown>, ...events: QwenTranslationEvent[]): number {
  const sentAtMs = performance.now();
  for (const event of events) connection.strike({ kind: 'frame', frame: encodeEvent(event) });
  return sentAtMs;
}

const [desktop] = await Promise.all([startDesktop(), build()]);
try {
  await using stage = await startStage();
  const audio = await desktop.startAudio();
  const script = join(import.meta.dirname, '../audio/latency/latency-page.ts');
  const { page, platform } = await desktop.openTestPage({ script, bridge: OPEN_BRIDGE_SOURCE });
  const plan = planWith(QWEN);

  let drawnAtMs = 0;
  const noteDrawn = () => void (drawnAtMs ||= performance.now());
  let overlayLoaded = false;
  const overlay = createOverlayControl({
    platform,
    displayForMainWindow: platform.displays.primary,
    getSettings: () => plan.settings,
    onClosed() {},
    liveSessionId: () => plan.memorySessionId,
    isStopping: () => false,
    isQuitting: () => false,
    onPageGone() {},
    onRendered: noteDrawn,
    log() {},
    flushMetrics() {},
  });
  const { messaging } = platform;
  messaging.handle('updateOverlay', (from, request) => overlay.updateOverlay(request, from));
  messaging.handle('confirmOverlayRendered', (from, request) =>
    overlay.confirmOverlayRendered(asRecord(request).requestId, from),
  );
  messaging.handle('setOverlayInteractiveBounds', () => ({ accepted: (overlayLoaded = true) }));
  messaging.handle('recordEvent', () => ({ accepted: true }));
  messaging.handle('bareSubtitleDrawn', noteDrawn);
  overlay.setOverlayVisible(true);
  await until(() => overlayLoaded);

  const recorder = await audio.recordCable();
  const order = { plan, gateway: stage.gateway, outputLabel: DEVICE_LABELS.cable };
  const bareUrl = await startTunnel(stage.standIns.qwen.port);
  await page.evaluate((given) => testPage.start(given.order, given.bareUrl), { order, bareUrl });

  // The recorder delivers its samples in blocks. Its freshest delivery tells when the recording began.
  let recordingBeganAtMs = Infinity;
  function recordedMs(): number {
    const lengthMs = durationMs(recorder.sound());
    recordingBeganAtMs = Math.min(recordingBeganAtMs, performance.now() - lengthMs);
    return lengthMs;
  }

  async function measure(connection: Connection<unknown>) {
    const unit = { item_id: newId('item'), response_id: newId('resp') };
    // An uneven pause, so that the events fall anywhere in a frame of the screen and a block of the sound device.
    await sleep(100 + 20 * Math.random());
    drawnAtMs = 0;
    const textAtMs = send(connection, { type: 'response.audio_transcript.delta', ...unit, delta: 'On sale.' });
    const subtitleMs = (await until(() => drawnAtMs)) - textAtMs;
    send(connection, { type: 'response.audio_transcript.done', ...unit, transcript: 'On sale.' });
    await sleep(100);
    const quietSamples = recorder.sound().samples.length;
    const voiceAtMs = send(
      connection,
      { type: 'response.audio.delta', ...unit, delta: BEEP },
      { type: 'response.audio.done', ...unit },
    );
    const onset = () =>
      recorder
        .sound()
        .samples.subarray(quietSamples)
        .findIndex((sample) => Math.abs(sample) > 300) + 1;
    const onsetMs = (1000 * (quietSamples + (await until(onset)))) / recorder.sound().sampleRate;
    await until(() => recordedMs() > onsetMs + 300);
    return { subtitleMs, onsetMs, voiceAtMs };
  }

  const clients = stage.standIns.qwen.connections.map((connection) => ({
    connection,
    rounds: [] as Awaited<ReturnType<typeof measure>>[],
  }));
  for (let round = 0; round < ROUNDS; round++)
    for (const { connection, rounds } of clients) rounds.push(await measure(connection));
  const [ours, bare] = clients.map(({ rounds }) => ({
    subtitleMs: median(rounds.map(({ subtitleMs }) => subtitleMs)),
    soundMs: median(rounds.map(({ onsetMs, voiceAtMs }) => recordingBeganAtMs + onsetMs - voiceAtMs)),
  }));

  for (const [what, figure, waitMs] of [
    ['the subtitle drawn', 'subtitleMs', 0],
    ['the first sound on the cable', 'soundMs', PLAYER_LEAD_MS],
  ] as const) {
    const addedMs = ours![figure] - bare![figure] - waitMs;
    report(`from a provider's event to ${what}`, ours![figure], 'ms');
    report('  a bare client', bare![figure], 'ms');
    report(
      `  what we add${waitMs ? `, beyond the player's lead of ${waitMs}` : ''} (limit ${LIMIT_MS})`,
      addedMs,
      'ms',
    );
    if (addedMs > LIMIT_MS) process.exitCode = 1;
  }
} finally {
  await desktop.close();
}
