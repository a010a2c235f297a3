// Gives the host two pieces of evidence for each Volcengine connection: our audio went out, and the provider answered after that.
import type { EventDetail, SessionEvents } from '../events/session-events.ts';

type ChunkCounts = Omit<EventDetail<'provider.ingress_while_output_gate_closed_observed'>, 'connectionGeneration'>;

/** The evidence of one connection. A reply that comes after it was replaced changes an object that nobody reads. */
interface Evidence {
  readonly generation: number;
  phase: 'idle' | 'boundary-recording' | 'awaiting-response' | 'response-recording' | 'complete';
  /** The first response that came while the host had not answered the boundary yet. */
  deferredResponse?: string;
}

export class ProviderIngressWitness {
  readonly #events: SessionEvents;
  readonly #generationIsCurrent: (generation: number) => boolean;
  #evidence: Evidence | null = null;

  constructor(events: SessionEvents, generationIsCurrent: (generation: number) => boolean) {
    this.#events = events;
    this.#generationIsCurrent = generationIsCurrent;
  }

  activateGeneration(generation: number): void {
    this.#evidence = { generation, phase: 'idle' };
  }

  reset(): void {
    this.#evidence = null;
  }

  observeBoundary(generation: number, counts: ChunkCounts): void {
    const evidence = this.#evidenceOf(generation);
    if (evidence?.phase !== 'idle') return;
    evidence.phase = 'boundary-recording';
    evidence.deferredResponse = undefined;
    const reply = this.#events.ask('provider.ingress_while_output_gate_closed_observed', {
      connectionGeneration: generation,
      ...counts,
    });
    void reply
      .catch(() => false)
      .then((accepted) => {
        evidence.phase = accepted ? 'awaiting-response' : 'idle';
        if (accepted && evidence.deferredResponse) this.observeResponse(generation, evidence.deferredResponse);
      });
  }

  observeResponse(generation: number, responseKind: string): void {
    const evidence = this.#evidenceOf(generation);
    if (evidence?.phase === 'boundary-recording') evidence.deferredResponse ??= responseKind;
    if (evidence?.phase !== 'awaiting-response') return;
    evidence.phase = 'response-recording';
    const reply = this.#events.ask('provider.post_ingress_input_response_observed', {
      responseKind,
      connectionGeneration: generation,
    });
    void reply.catch(() => false).then((accepted) => (evidence.phase = accepted ? 'complete' : 'awaiting-response'));
  }

  #evidenceOf(generation: number): Evidence | null {
    return this.#evidence?.generation === generation && this.#generationIsCurrent(generation) ? this.#evidence : null;
  }
}
