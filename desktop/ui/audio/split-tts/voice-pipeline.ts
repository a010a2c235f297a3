// Connects the stages that a cue passes: admission, ledger, synthesis over the voice socket, playback, output.
import { TTS_SAMPLE_RATE } from '../../../src/shared/providers/realtime-events.ts';
import { systemTimers } from '../../../src/shared/timers.ts';
import { isOneOf } from '../../../src/shared/values.ts';
import { guardCallbacks, type Notify } from '../playback/guarded-callbacks.ts';
import { RealtimeTtsSession } from '../realtime-tts/realtime-tts.ts';
import type { RealtimeTtsCallbacks } from '../realtime-tts/session-options.ts';
import { openWebSocket } from '../text-socket.ts';
import { Admission } from './admission.ts';
import { batchesOf, CueLedger, type Cue } from './cue-ledger.ts';
import type { SplitTtsCallbacks, SplitTtsPlayerConfig } from './player-options.ts';
import { ServerOpening } from './server-opening.ts';
import { PlaybackLine } from './split-playback.ts';
import { SynthesisPump } from './synthesis-pump.ts';
import { VoiceOutput } from './voice-output.ts';

/** Besides the waiting sentences the queue holds the one being synthesized and the one being heard. */
const ACTIVE_BATCHES = 2;

/**
 * A sentence goes from admission into the ledger, from there through the pump to the client, and
 * its audio comes back through the pump to the line and the output. Client events and playback
 * progress end in advance(), which moves everything on as far as it will go and then calls
 * onChange once.
 */
export class VoicePipeline {
  readonly notify: Notify<SplitTtsCallbacks>;
  readonly ledger: CueLedger;
  readonly admission: Admission;
  readonly line: PlaybackLine;
  readonly pump: SynthesisPump;
  readonly opening: ServerOpening | undefined;
  readonly now: () => number;
  readonly #config: SplitTtsPlayerConfig;
  readonly #sampleRate: number;
  readonly #onChange: () => void;
  /**
   * Null before connect has chosen the device, and again after an abort or a failed connect.
   * Meanwhile advance() still admits sentences but requests no synthesis.
   */
  #client: RealtimeTtsSession | null = null;
  #output: VoiceOutput | null = null;

  /** `onChange` is called when an event or an operation has had all its effects. */
  constructor(callbacks: SplitTtsCallbacks, config: SplitTtsPlayerConfig, onChange: () => void) {
    const { sampleRate = TTS_SAMPLE_RATE, maxPendingItems = 4, maxCuesPerBatch = 6, serverOpeningText } = config;
    const { now = () => performance.now(), localTimeStretch: timeStretch = {} } = config;
    const notify = guardCallbacks(callbacks, (name) => callbacks.onError?.(`独立发声回调 ${name} 异常，播放继续`));
    // With the defaults there is room for (4 + 2) * 6 = 36 cues.
    const ledger = new CueLedger({
      capacity: (maxPendingItems + ACTIVE_BATCHES) * maxCuesPerBatch,
      now,
      onSubtitleChange: (item) => notify('onSubtitle', item?.translatedText ?? '', item),
    });
    // Must stay a function: the getter reads this.ledger and this.pump, which are assigned further
    // down, so it works only once the constructor has got past them.
    const pendingBatches = () => this.pendingBatches;
    const admission = new Admission({ ledger, maxPendingItems, maxCuesPerBatch, pendingBatches, notify });
    const line = new PlaybackLine({
      sampleRate,
      now,
      notify,
      // Looked up on each call, because connect creates the output later and closeOutput takes it
      // away.
      output: () => this.#output,
      onCueStart: (itemId) => ledger.startPlayback(itemId),
      onCueEnd: (metric) => {
        // The opening is told while its cue is still in the ledger, because
        // waitForServerOpeningPlayed gives up on an opening that is not completed and has left the
        // ledger.
        this.opening?.cueEnded(metric);
        ledger.finish(metric.itemId);
      },
      onCueUnplayable: (itemId) => this.#fallBackToSubtitle(itemId, 'audio_output_unavailable'),
      onProgress: () => this.advance(),
    });
    this.pump = new SynthesisPump({
      ledger,
      admission,
      line,
      sampleRate,
      timeStretch,
      now,
      notify,
      request: (cue) => this.#request(cue),
      fallBackToSubtitle: (id, reason) => this.#fallBackToSubtitle(id, reason),
    });
    this.notify = notify;
    this.ledger = ledger;
    this.admission = admission;
    this.line = line;
    this.now = now;
    this.#config = config;
    this.#sampleRate = sampleRate;
    this.#onChange = onChange;
    // Offers without calling advance(): that would reach onChange, and SplitTtsPlayer's handler
    // needs its #drains, which exists only after this constructor has returned.
    const enqueue = (text: string) => admission.offer({ cues: [{ text }] })?.[0] ?? null;
    this.opening = serverOpeningText && new ServerOpening(serverOpeningText, enqueue);
  }

  get client(): RealtimeTtsSession | null {
    return this.#client;
  }

  get isOutputRunning(): boolean {
    return this.#output?.graph.state === 'running';
  }

  /** The sentences of the cue being synthesized and of the cue being heard. */
  get activeBatches() {
    return batchesOf([this.pump.currentCue, this.ledger.playing]);
  }

  get pendingBatches(): number {
    // With cues of sentences A, B and C in the ledger, A being heard and B being synthesized, the
    // result is 1.
    return batchesOf(this.ledger.cues).difference(this.activeBatches).size;
  }

  async connect(url: string): Promise<void> {
    // Stored before the first wait, so that a stop during the device selection finds the output
    // and closes it.
    const output = (this.#output = new VoiceOutput(this.#config));
    try {
      await output.selectDevice();
      // The player may have been stopped during the wait. That stop found no client to abort, so
      // one created now would outlive it.
      if (!this.admission.accepting) throw new Error('TTS connection aborted: player_stopped');
      // Set before connecting, because advance(), called by onReady, reads this field, and
      // abortClient must be able to end an attempt that is still running.
      this.#client = this.#createClient();
      await this.#client.connect(url);
    } catch (error) {
      this.#client = null;
      this.closeOutput();
      throw error;
    }
  }

  /** Repeats until nothing changes: a new synthesis frees a place in the queue, and an admission feeds the pump. */
  advance(): void {
    for (;;) {
      const pumped = this.#client?.getStatus() === 'ready' && this.pump.step();
      // The pump goes first until it has nothing to do. It can take two steps for one cue: one
      // reports a severe backlog, the next hands the cue off.
      if (pumped) continue;
      const admitted = this.admission.admitNext();
      if (!admitted) break;
    }
    this.#onChange();
  }

  /** Removes a cue, whichever stage it has reached. */
  dropCue(id: string, reason: string): void {
    // If the cue is being synthesized, leaving the ledger also makes the pump ignore the rest of
    // its audio.
    this.ledger.drop(id, reason);
    this.line.cancel(id);
  }

  abortClient(reason: string): void {
    const client = this.#client;
    // Cleared before the abort, so a callback that runs during it finds no client and cannot start
    // another request.
    this.#client = null;
    client?.abort(reason);
  }

  closeOutput(): void {
    this.#output?.close();
    this.#output = null;
  }

  /** Returns the text of a cue that cannot be spoken to the owner, to be shown as a subtitle, and then ends the cue. */
  #fallBackToSubtitle(id: string, reason: string): void {
    // Looked up before fail ends it. If the cue has already gone, the owner is told nothing.
    const cue = this.ledger.find(id);
    if (cue) this.notify('onSubtitleFallback', [this.ledger.asFallback(cue)], reason);
    this.ledger.fail(id, reason);
    this.line.cancel(id);
  }

  #request({ id, text, createdAtMs }: Cue): void {
    // The text of the opening is not sent. The client is only told to expect its audio, with the
    // hash of the text to go by.
    if (id === this.opening?.itemId) this.#client!.expectServerSynthesis(id, this.opening.textSha256, createdAtMs);
    else this.#client!.synthesize(id, text, createdAtMs);
  }

  #createClient(): RealtimeTtsSession {
    const { voice = '', languageType = '', speechRate = Number.NaN, instructions, optimizeInstructions } = this.#config;
    const { socketFactory = openWebSocket, timers = systemTimers } = this.#config;
    return new RealtimeTtsSession({
      config: { voice, languageType, speechRate, sampleRate: this.#sampleRate, instructions, optimizeInstructions },
      callbacks: this.#clientCallbacks(),
      now: this.now,
      socketFactory,
      timers,
    });
  }

  /** The client runs one request at a time, and always the pump's current one, so its ids need no comparing. */
  #clientCallbacks(): RealtimeTtsCallbacks {
    const { pump, opening, notify } = this;
    return {
      // Starts on the sentences that were queued before the voice was ready.
      onReady: () => this.advance(),
      onFirstAudio: ({ latencyMs }) => pump.receiveFirstAudio(latencyMs),
      onAudio: ({ base64 }) => {
        pump.receiveAudio(base64);
        this.advance();
      },
      onResponseDone: () => {
        // Frees the pump first; otherwise advance() would find it busy and the next cue would not
        // be requested.
        pump.complete();
        this.advance();
      },
      onInterrupted: ({ reason, connectionLost }) => {
        pump.interrupt(reason, connectionLost);
        this.advance();
      },
      onStatus: (status) => {
        // Even a reconnect fails the opening, and waitForServerOpeningPlayed then resolves to
        // false at its next check instead of running to its time-out.
        if (isOneOf(status, ['reconnecting', 'failed', 'closed'])) opening?.fail();
        notify('onStatus', status);
      },
      onError: (message) => {
        opening?.fail();
        notify('onError', message);
      },
    };
  }
}
