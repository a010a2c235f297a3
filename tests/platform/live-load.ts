// All that a live session asks of the platform at once: microphone, socket, playback, bridge calls and subtitles.
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { WebSocketServer } from 'ws';
import { until } from '../../desktop/src/base/testing/until.ts';
import { sleep } from '../../desktop/src/shared/timers.ts';
import { tone } from '../../desktop/ui/audio/testing/signals.ts';
import { writeWav, type Sound } from '../../stand-ins/wav.ts';
import type { TestDesktop } from '../harness/desktop.ts';
import { buildBridge, type TestPage } from '../harness/test-page.ts';
import { DEVICE_LABELS } from '../harness/virtual-audio.ts';
import type * as LiveLoadPage from './live-load-page.ts';
import { OPEN_BRIDGE_SOURCE } from './stage.ts';

/**
 * A tone goes round a loop here: it is spoken into the microphone, the page sends it to a local
 * WebSocket server, the server returns each message, and the page plays the echoes into the cable,
 * where they are recorded. Subtitles travel beside it from the page through the host to an
 * overlay, which answers each one. `testPage` exists only inside the page, so only callbacks given
 * to `page.evaluate` may use it.
 */
declare const testPage: typeof LiveLoadPage;

const AUDIBLE = 1000;
/** Longer than the way from the microphone to the cable. */
const TAIL_MS = 700;

const OVERLAY_PAGE = `<body style="font-size: 34px"><script>
  host.listen('subtitle', (text) => { document.body.textContent = text; host.request('drawn'); })</script>`;

function steadyTone(seconds: number, sampleRate = 48_000): Sound {
  // Two seconds at 48,000 Hz make 96,000 samples; the factor 0x7fff stretches the signal to 16
  // bits, and storing it drops the fraction.
  const signal = tone(440, -12, sampleRate);
  return {
    sampleRate,
    samples: Int16Array.from({ length: seconds * sampleRate }, (_, index) => 0x7fff * signal(index)),
  };
}

/** From the first audible sample to the last, and the longest quiet stretch between them. */
function continuityOf({ samples, sampleRate }: Sound) {
  const audibleAt = [...samples.keys()].filter((index) => Math.abs(samples[index]!) > AUDIBLE);
  // The first audible sample is compared with itself, so silence before the tone is no gap.
  // Audible samples at 100, 101 and 581 give a longest gap of 480, which is 10 ms at 48 kHz.
  const longestGap = audibleAt.reduce((longest, at, index) => Math.max(longest, at - (audibleAt[index - 1] ?? at)), 0);
  // A recording without audible samples gives 0 instead of failing, so it can be polled before the
  // sound arrives.
  const heard = (audibleAt.at(-1) ?? 0) - (audibleAt[0] ?? 0);
  return { heardMs: (1000 * heard) / sampleRate, largestGapMs: (1000 * longestGap) / sampleRate };
}

async function showSubtitles({ platform }: TestPage, folder: string) {
  const subtitles = { drawn: 0 };
  const bounds = { x: 440, y: 760, width: 1040, height: 270 };
  const bridge = await buildBridge(OPEN_BRIDGE_SOURCE, folder);
  const overlay = platform.windows.create({
    role: 'overlay',
    profile: '',
    title: '',
    bounds,
    bridge,
    transparent: true,
  });
  await overlay.loadMarkup(OVERLAY_PAGE);
  overlay.show({ focus: false });
  platform.messaging.handle('subtitle', (_from, text) => overlay.send('subtitle', text));
  platform.messaging.handle('drawn', () => subtitles.drawn++);
  // The object itself is returned, because `drawn` goes on counting after this function has ended.
  return subtitles;
}

/** Fails unless the audio starts by itself and most of the tone comes out of the cable. */
export async function runLiveLoad(desktop: TestDesktop, seconds: number) {
  const audio = await desktop.startAudio();
  // Port 0 lets the system pick a free port, so the address can be read only after `listening`.
  const echo = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  echo.on('connection', (socket) => socket.on('message', (data) => socket.send(data)));
  await once(echo, 'listening');
  using _closing = { [Symbol.dispose]: () => echo.close() };

  const script = join(import.meta.dirname, 'live-load-page.ts');
  const main = await desktop.openTestPage({ script, bridge: OPEN_BRIDGE_SOURCE });
  const { page, platform } = main;
  await until(() => page.evaluate(() => testPage.graphState() === 'running'));
  // This handler and those of the subtitles must be there before `begin` starts the page's timers.
  platform.messaging.handle('echo', (_from, value) => value);
  const subtitles = await showSubtitles(main, desktop.folder);
  const route = [`ws://127.0.0.1:${(echo.address() as AddressInfo).port}`, DEVICE_LABELS.cable] as const;
  await page.evaluate((values) => testPage.begin(...values), route);
  // The first microphone callback has no predecessor, so a gap means that two have run.
  await until(() => page.evaluate(() => testPage.measured.callbackGapsMs.length > 0));

  const toneFile = join(desktop.folder, 'tone.wav');
  writeWav(toneFile, steadyTone(seconds));
  const recording = await audio.recordCable();
  await audio.speak(toneFile);
  await sleep(TAIL_MS);
  // On a busy machine the sound takes longer to come round.
  await until(() => continuityOf(recording.sound()).heardMs > (1000 * seconds) / 2);
  const sound = await recording.stop();
  // The figures live in the page and must be fetched before it closes.
  const measured = await page.evaluate(() => testPage.measured);
  await main.close();
  return { ...continuityOf(sound), ...measured, subtitlesDrawn: subtitles.drawn };
}
