// Runs in the main page before its own script, and gives it a clock and an audio graph that a long run can hurry.
// The sockets, the bridge, the overlay and the document stay real.
import { ManualClock } from '../../../desktop/src/shared/testing/manual-clock.ts';
import type { Timer } from '../../../desktop/src/shared/timers.ts';
import { MICROPHONE_SAMPLE_RATE } from '../../../desktop/ui/audio/pcm16.ts';
import { FakeLiveGraph } from '../../../desktop/ui/session/testing/fake-media.ts';
import { ROOM, speechOf } from '../../../desktop/ui/session/testing/numbered-sentences.ts';
import { POLL_INTERVAL_MS } from '../../../desktop/ui/shell/mount-shell-control.ts';

const CHUNK_MS = 100;
/** The provider ends a sentence after this much quiet. */
const ENDING_CHUNKS = 9;
const WAIT_LIMIT_MS = 20_000;

const RealGraph = AudioContext;
const repeatInRealTime = setInterval.bind(window);
const clock = new ManualClock(performance.now());
let graph: FakeLiveGraph | undefined;
let microphone: ReadableStreamDefaultController | undefined;
let roomChunks = 0;
const counts = { connections: 0, ready: 0, answers: 0 };

/** Only a session asks for a latency. The check of the microphone before the start keeps its real graph. */
function HurriedGraph(options?: AudioContextOptions) {
  if (!options?.latencyHint) return new RealGraph();
  graph = new FakeLiveGraph(clock);
  return graph;
}

/** Gives the session the blocks of this page in place of the microphone's. */
class HurriedProcessor {
  readonly readable = new ReadableStream({
    start: (controller) => void (microphone = controller),
    cancel: () => void (microphone = undefined),
  });
}

/** As the browser's blocks are. */
const blockOf = (samples: Float32Array) => ({
  sampleRate: MICROPHONE_SAMPLE_RATE,
  numberOfChannels: 1,
  numberOfFrames: samples.length,
  timestamp: 1000 * clock.now(),
  copyTo: (target: Float32Array) => target.set(samples),
  close() {},
});

class CountedSocket extends WebSocket {
  constructor(address: string) {
    super(address);
    counts.connections++;
    this.addEventListener('message', ({ data }: MessageEvent<string>) => {
      if (data.includes('"session.updated"')) counts.ready++;
      if (data.includes('"response.done"')) counts.answers++;
    });
  }
}

const clear = (timer?: Timer) => clock.clearTimer(timer);
Object.assign(performance, { now: clock.now });
Object.assign(window, {
  AudioContext: HurriedGraph,
  MediaStreamTrackProcessor: HurriedProcessor,
  WebSocket: CountedSocket,
  setTimeout: (run: () => void, delayMs = 0) => clock.setTimer(run, delayMs),
  // The shell's poll keeps its real pace. It is made for the eye, and its drawing would take most of the run's time.
  setInterval: (run: () => void, ms: number) =>
    ms === POLL_INTERVAL_MS ? repeatInRealTime(run, ms) : clock.setRepeatingTimer(run, ms),
  clearTimeout: clear,
  clearInterval: clear,
});

function hear(chunk = ROOM[roomChunks++ % ROOM.length]!): void {
  microphone?.enqueue(blockOf(chunk));
  clock.tick(CHUNK_MS);
}

repeatInRealTime(hear, CHUNK_MS);

/** Time passes at its ordinary pace while the page waits for the host or the stand-in, which are not hurried. */
async function waitUntil(holds: () => boolean): Promise<void> {
  const deadline = clock.now() + WAIT_LIMIT_MS;
  while (!holds()) {
    if (clock.now() > deadline) throw new Error(`Never came true: ${holds.toString()} ${JSON.stringify(counts)}`);
    await scheduler.postTask(() => {}, { delay: 1 });
  }
}

async function hurry(chunks: number, sound?: Float32Array): Promise<void> {
  for (let chunk = 0; chunk < chunks; chunk++) {
    await scheduler.postTask(() => hear(sound));
    await waitUntil(() => counts.ready === counts.connections);
  }
}

export const speak = (speechMs: number) => hurry(speechMs / CHUNK_MS, speechOf(0));

/** Ends the sentence, waits for its answer, and stays quiet for the rest of the time. Returns whether a voice played. */
export async function pause(pauseMs: number): Promise<boolean> {
  const { answers } = counts;
  await hurry(ENDING_CHUNKS);
  await waitUntil(() => counts.answers > answers);
  await hurry(pauseMs / CHUNK_MS - ENDING_CHUNKS);
  // The fake's own records are not the page's memory.
  graph!.gains.length = 0;
  return graph!.sources.splice(0).length > 0;
}
