// Which connection is the session's own at this moment. Only that one gets audio, and only its output counts.
import type { PhraseMap } from '../../../src/shared/memory/term-phrases.ts';
import type { AccountRefusal } from '../../../src/shared/providers/account-refusal.ts';
import type { TurnDetection } from '../../../src/shared/providers/realtime-events.ts';
import { ProviderIngressWitness } from '../diagnostics/provider-ingress-witness.ts';
import type { OutputGate } from '../output/output-gate.ts';
import type { SessionContext } from '../session-context.ts';
import { ProviderConnectionGenerationFence } from './generation-fence.ts';
import { TranslationConnectionLifecycle } from './translation-connection-lifecycle.ts';
import type { TranslationSocket } from './translation-socket.ts';

/** After a fault the connection is cut off, and then a new one is made. */
type LinkPhase = 'connected' | 'sealed' | 'reconnecting';

interface Neighbours {
  readonly ctx: SessionContext;
  readonly gate: OutputGate;
}

export interface ReadyConnection {
  readonly socket: TranslationSocket;
  readonly phrases: PhraseMap;
  readonly qwenSilenceDurationMs: number | null;
  readonly turnDetection: TurnDetection['type'];
  readonly knowsSpeakerDetection: boolean;
}

export class ProviderLink {
  readonly lifecycle = new TranslationConnectionLifecycle();
  readonly witness: ProviderIngressWitness;
  readonly #parts: Neighbours;
  readonly #fence = new ProviderConnectionGenerationFence();
  #socket: TranslationSocket | null = null;
  #lastReady: ReadyConnection | null = null;
  #phase: LinkPhase = 'connected';
  #refusal: AccountRefusal | null = null;
  /** It outlasts a session that the provider confirms: some refuse an account only once they hear speech. */
  #refused = { reason: null as AccountRefusal | null, sinceMs: 0 };
  #refusesSettings = false;

  constructor(parts: Neighbours) {
    const { events, provider } = parts.ctx;
    this.#parts = parts;
    this.witness = new ProviderIngressWitness(
      events,
      (generation) => provider === 'volcengine' && !parts.gate.stopping && this.accepts(generation),
    );
  }

  /** During a first handshake or a reconnect it is not ready yet. */
  get socket(): TranslationSocket | null {
    return this.#socket;
  }

  /** 0 while no connection is ready. */
  get generation(): number {
    return this.#fence.activeGeneration;
  }

  get isOpen(): boolean {
    return this.#socket?.isOpen ?? false;
  }

  get usable(): boolean {
    return this.isOpen && this.generation > 0 && !this.lost;
  }

  /** A fault has cut the connection off, and no new one has taken its place yet. */
  get lost(): boolean {
    return this.#phase !== 'connected';
  }

  get reconnecting(): boolean {
    return this.#phase === 'reconnecting';
  }

  /** The connection is lost, and this is why the provider's last answer refused the seller's own account. */
  get refusal(): AccountRefusal | null {
    return this.lost ? this.#refusal : null;
  }

  /** The provider's last answer refused what this session asks for. */
  get refusesSettings(): boolean {
    return this.lost && this.#refusesSettings;
  }

  get refusedMs(): number {
    return this.#parts.ctx.now() - this.#refused.sinceMs;
  }

  get everReady(): boolean {
    return this.lifecycle.hasEverBeenReady || this.#parts.ctx.connectedBefore === true;
  }

  /** The terms of the last ready connection, so that a reconnect or a rollover keeps the live corrections. */
  get phrases(): PhraseMap {
    return this.#lastReady?.phrases ?? this.#parts.ctx.memoryContext.phrases;
  }

  get qwenSilenceDurationMs(): number | null {
    return this.#lastReady?.qwenSilenceDurationMs ?? null;
  }

  enter(phase: LinkPhase): void {
    this.#phase = phase;
    if (!this.lost) this.#refusal = null;
  }

  noteRejection(refusal: AccountRefusal | null, refusesSettings = false): void {
    if (refusal !== this.#refused.reason) this.#refused = { reason: refusal, sinceMs: this.#parts.ctx.now() };
    this.#refusal = refusal;
    this.#refusesSettings = refusesSettings;
  }

  /** The connection that is being lost was sound, so whatever refuses the account has only begun. */
  noteWasSound(): void {
    this.#refused = { reason: this.#refusal, sinceMs: this.#parts.ctx.now() };
  }

  issueGeneration(): number {
    return this.#fence.issue();
  }

  accepts(generation: number): boolean {
    return this.#fence.accepts(generation);
  }

  beginAttempt(socket: TranslationSocket): void {
    this.#socket = socket;
    this.lifecycle.markConnectionAttemptStarted(this.#parts.ctx.now());
  }

  activate(connection: ReadyConnection): void {
    this.#socket = connection.socket;
    this.#lastReady = connection;
    this.#fence.activate(connection.socket.generation);
    this.witness.activateGeneration(connection.socket.generation);
    this.lifecycle.markReady(this.#parts.ctx.now());
  }

  /** Returns the function that makes the present connection the session's own again. */
  checkpoint(): () => void {
    const ready = this.#lastReady;
    return () => (ready?.socket.isOpen ? this.activate(ready) : void this.detach());
  }

  /** From now on the socket's frames, errors and close mean nothing. The caller closes it. */
  detach(): { readonly socket: TranslationSocket | null; readonly invalidatedGeneration: number } {
    const socket = this.#socket;
    this.#socket = null;
    this.witness.reset();
    return { socket, invalidatedGeneration: this.#fence.invalidate() };
  }
}
