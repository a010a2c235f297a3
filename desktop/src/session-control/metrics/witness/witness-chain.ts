// Assembles the witness chain of a session. For each connection generation the links are: dial, ready, ingress, first
// response, stop request, close request, close. A link joins only after the one before it, and only once.
import { BoundedMap } from '../../../shared/bounded.ts';
import type { SessionProvider } from '../../../shared/session-control/metrics/vocabulary.ts';
import type {
  ProviderActualDial,
  ProviderIngress,
  RendererStopRequest,
  SocketCloseRequest,
  WitnessLink,
  WitnessRecords,
} from '../../../shared/session-control/metrics/witness-records.ts';
import { inTimeOrder } from './witness-links.ts';

const MAX_GENERATIONS = 64;

interface ProviderWitnessCandidate {
  readonly generation: number;
  readonly dial: ProviderActualDial;
  readonly ready: WitnessLink;
  readonly ingress: ProviderIngress;
  response?: WitnessLink;
  stopRequest?: RendererStopRequest;
  closeRequest?: SocketCloseRequest;
  close?: WitnessLink;
}

/** Returns the value that the generation has afterwards: its first one stays. */
function setBoundedGenerationCandidate<Value>(map: BoundedMap<number, Value>, generation: number, value: Value): Value {
  const kept = map.get(generation) ?? value;
  map.set(generation, kept);
  return kept;
}

/** A complete chain beats an answered one, which beats an unanswered one. */
function replaces(candidate: ProviderWitnessCandidate, shown: ProviderWitnessCandidate): boolean {
  if (candidate.generation === shown.generation) return Boolean(candidate.close) || !shown.close;
  const newer = candidate.generation > shown.generation;
  if (shown.close) return Boolean(candidate.close) && newer;
  if (candidate.close) return true;
  return !shown.response && (newer || Boolean(candidate.response));
}

export class WitnessChain {
  /** Only Volcengine sessions build chains. The others show their first ready event and their first stop request. */
  readonly #buildsChains: boolean;
  readonly #unchained: { ready?: WitnessLink; stopRequest?: RendererStopRequest } = {};
  readonly #dials = new BoundedMap<number, ProviderActualDial>(MAX_GENERATIONS);
  readonly #readies = new BoundedMap<number, WitnessLink>(MAX_GENERATIONS);
  readonly #candidates = new BoundedMap<number, ProviderWitnessCandidate>(MAX_GENERATIONS);
  /** The candidate that snapshots show. It stays even after newer generations have pushed it out of the map. */
  #projected: ProviderWitnessCandidate | null = null;

  constructor(provider: SessionProvider | null) {
    this.#buildsChains = provider === 'volcengine';
  }

  addDial(dial: ProviderActualDial): void {
    setBoundedGenerationCandidate(this.#dials, dial.connectionGeneration, dial);
  }

  addReady(ready: WitnessLink): void {
    if (this.#buildsChains) setBoundedGenerationCandidate(this.#readies, ready.connectionGeneration, ready);
    else this.#unchained.ready ??= ready;
  }

  /** Begins a candidate. Returns false unless its generation was dialled and then became ready. */
  addIngress(ingress: ProviderIngress): boolean {
    const generation = ingress.connectionGeneration;
    const dial = this.#dials.get(generation);
    const ready = this.#readies.get(generation);
    if (!dial || !ready || !inTimeOrder(dial.observedAt, ready.observedAt, ingress.observedAt)) return false;
    this.#offer(setBoundedGenerationCandidate(this.#candidates, generation, { generation, dial, ready, ingress }));
    return true;
  }

  /** Returns false unless the response follows an ingress of its generation. */
  addResponse(response: WitnessLink): boolean {
    const candidate = this.#candidateAwaiting(response, 'ingress');
    if (!candidate) return false;
    candidate.response ??= response;
    this.#offer(candidate);
    return true;
  }

  addStopRequest(request: RendererStopRequest): void {
    if (!this.#buildsChains) this.#unchained.stopRequest ??= request;
    const candidate = this.#candidateAwaiting(request, 'response');
    if (!candidate || candidate.stopRequest) return;
    candidate.stopRequest = request;
    this.#offer(candidate);
  }

  addCloseRequest(request: SocketCloseRequest): void {
    const candidate = this.#candidateAwaiting(request, 'stopRequest');
    if (!candidate?.stopRequest || candidate.closeRequest) return;
    if (candidate.stopRequest.requestedAtMonotonicMs > request.requestedAtMonotonicMs) return;
    candidate.closeRequest = request;
    this.#offer(candidate);
  }

  addClose(closed: WitnessLink): void {
    const candidate = this.#candidateAwaiting(closed, 'closeRequest');
    if (!candidate || candidate.close) return;
    candidate.close = closed;
    this.#offer(candidate);
  }

  /** Copies of the links that a snapshot shows as records. */
  records(): WitnessRecords {
    const { dial, stopRequest, closeRequest, ingress } = this.#shown();
    return structuredClone({
      providerActualDial: dial ?? null,
      rendererStopRequested: stopRequest ?? null,
      providerTranslationSocketCloseRequested: closeRequest ?? null,
      providerIngressWhileOutputGateClosed: ingress ?? null,
    });
  }

  /** The links that a snapshot shows in its audio section. */
  audioFields() {
    const { ready, response, closeRequest, close: closed } = this.#shown();
    return {
      providerSessionReadyAt: ready?.observedAt ?? null,
      providerSessionReadyGeneration: ready?.connectionGeneration ?? null,
      firstProviderPostIngressResponseAt: response?.observedAt ?? null,
      firstProviderPostIngressResponseGeneration: response?.connectionGeneration ?? null,
      lastTranslationSocketCloseRequestedAt: closeRequest?.observedAt ?? null,
      lastTranslationSocketCloseRequestedGeneration: closeRequest?.connectionGeneration ?? null,
      lastTranslationSocketClosedAt: closed?.observedAt ?? null,
      lastTranslationSocketClosedGeneration: closed?.connectionGeneration ?? null,
    };
  }

  #shown(): Partial<ProviderWitnessCandidate> {
    return this.#projected ?? this.#unchained;
  }

  /** The candidate of the link's generation, if it holds the previous link and that is not later than this one. */
  #candidateAwaiting(link: WitnessLink, previous: 'ingress' | 'response' | 'stopRequest' | 'closeRequest') {
    const candidate = this.#candidates.get(link.connectionGeneration);
    return inTimeOrder(candidate?.[previous]?.observedAt, link.observedAt) ? candidate : undefined;
  }

  #offer(candidate: ProviderWitnessCandidate): void {
    if (!this.#projected || replaces(candidate, this.#projected)) this.#projected = candidate;
  }
}
