// Everything that the buffer knows of one session, held within its limits. To forget it all, the object is replaced.
import { sha256Digest } from '../../../base/digest.ts';
import { BoundedMap } from '../../../shared/bounded.ts';
import type { LiveContextOutcome } from '../../../shared/memory/session-memory-types.ts';
import { evictUntilFits, otherProductsFirst } from './eviction.ts';
import { isSameFact } from './facts.ts';
import type { LiveContextLimits } from './limits.ts';
import type { CountList } from './list-counter.ts';
import type * as Records from './records.ts';
import type { LiveContextFact, LiveContextSource } from './records.ts';
import { isApproved, type ApprovedCatalog } from './source-rules.ts';

export const MAX_SEEN_SOURCES = 2048;

const FAILURES: readonly LiveContextOutcome[] = ['failed', 'timeout', 'invalid_result', 'counter_error'];

interface BufferedSource {
  readonly source: LiveContextSource;
  /** Its count as a list of one. */
  readonly tokens: number;
  /** A batch has carried it. */
  attempted: boolean;
}

interface KeptFact {
  readonly fact: LiveContextFact;
  lastUsed: number;
}

const sourcesOf = (buffered: readonly BufferedSource[]) => buffered.map(({ source }) => source);
const factsOf = (kept: readonly KeptFact[]) => kept.map(({ fact }) => fact);
const charsOf = (buffered: readonly BufferedSource[]) =>
  buffered.reduce((sum, { source }) => sum + source.text.length, 0);

/** Whatever counts may raise a `CountingFault`, and has then changed nothing. */
export class SessionContents {
  readonly #limits: LiveContextLimits;
  readonly #count: CountList;
  /** From a source's id to the digest of the source. */
  readonly #seen = new BoundedMap<string, string>(MAX_SEEN_SOURCES);
  readonly #counters = {
    rejectedCount: 0,
    omittedSourceCount: 0,
    omittedFactCount: 0,
    failedBatchCount: 0,
    completedBatchCount: 0,
    invalidatedCount: 0,
  };
  #buffered: readonly BufferedSource[] = [];
  #facts: readonly KeptFact[] = [];
  #useStamp = 0;
  #currentProductId = '';
  #lastOutcome: LiveContextOutcome = 'idle';

  constructor(limits: LiveContextLimits, count: CountList) {
    this.#limits = limits;
    this.#count = count;
  }

  get currentProductId(): string {
    return this.#currentProductId;
  }

  selectProduct(productId: string): void {
    this.#currentProductId = productId;
  }

  /** The part of the status that needs no count of tokens. */
  figures() {
    return {
      bufferCount: this.#buffered.length,
      bufferChars: charsOf(this.#buffered),
      factCount: this.#facts.length,
      lastOutcome: this.#lastOutcome,
      ...this.#counters,
    };
  }

  tokens() {
    return { bufferTokens: this.#count(sourcesOf(this.#buffered)), factTokens: this.#count(factsOf(this.#facts)) };
  }

  refuse(reason: Records.IngestRefusal): Records.LiveContextIngestResult {
    this.#counters.rejectedCount++;
    return { accepted: false, reason };
  }

  add(source: LiveContextSource): Records.LiveContextIngestResult {
    const digest = sha256Digest(JSON.stringify(source));
    const seenAs = this.#seen.get(source.sourceId);
    if (seenAs) return this.refuse(seenAs === digest ? 'duplicate_source' : 'source_id_conflict');
    const added = { source, tokens: this.#count([source]), attempted: false };
    if (added.tokens > this.#limits.bufferTokens) {
      this.#counters.omittedSourceCount++;
      return this.refuse('source_over_budget');
    }
    const kept = this.#prunedWith(added);
    this.#counters.omittedSourceCount += this.#buffered.length + 1 - kept.length;
    this.#buffered = kept;
    this.#seen.set(source.sourceId, digest);
    return kept.includes(added)
      ? { accepted: true, reason: 'buffered' }
      : { accepted: false, reason: 'capacity_omitted' };
  }

  #prunedWith(added: BufferedSource): BufferedSource[] {
    const { maxSources, maxBatchChars, bufferTokens } = this.#limits;
    const all = [...this.#buffered, added];
    const victims = otherProductsFirst(all, ({ source }) => source.productId === this.#currentProductId);
    // The count of a list is close to the sum of its items' counts.
    let excess = this.#count(sourcesOf(this.#buffered)) + added.tokens - bufferTokens;
    let guess = 0;
    for (; excess > 0 && guess < victims.length; guess++) excess -= victims[guess]!.tokens;
    const fits = (kept: readonly BufferedSource[]) =>
      kept.length <= maxSources && charsOf(kept) <= maxBatchChars && this.#count(sourcesOf(kept)) <= bufferTokens;
    return evictUntilFits(all, { victims, guess, fits });
  }

  /** The sources that no batch has carried yet. */
  waiting(): LiveContextSource[] {
    return sourcesOf(this.#buffered.filter(({ attempted }) => !attempted));
  }

  markAttempted(sources: readonly LiveContextSource[], attempted: boolean): void {
    for (const buffered of this.#buffered) if (sources.includes(buffered.source)) buffered.attempted = attempted;
  }

  noteOutcome(outcome: LiveContextOutcome): void {
    this.#lastOutcome = outcome;
  }

  noteBatchEnd(outcome: LiveContextOutcome): void {
    this.#lastOutcome = outcome;
    if (FAILURES.includes(outcome)) this.#counters.failedBatchCount++;
  }

  /** Keeps the facts of a batch, except those whose source has left the buffer meanwhile, and drops its sources. */
  commit(batch: readonly LiveContextSource[], found: readonly LiveContextFact[]): void {
    const stillBuffered = sourcesOf(this.#buffered).filter((source) => batch.includes(source));
    const all = [...this.#facts];
    for (const fact of found) {
      if (!stillBuffered.some(({ sourceId }) => sourceId === fact.sourceId)) continue;
      if (!all.some((kept) => isSameFact(kept.fact, fact))) all.push({ fact, lastUsed: ++this.#useStamp });
    }
    const kept = this.#trimmed(all);
    this.#facts = kept;
    this.#buffered = this.#buffered.filter(({ source }) => !batch.includes(source));
    this.#counters.omittedFactCount += all.length - kept.length;
    this.#counters.completedBatchCount++;
  }

  #trimmed(all: readonly KeptFact[]): KeptFact[] {
    const { maxFacts, factTokens } = this.#limits;
    const leastUsedFirst = all.toSorted((a, b) => a.lastUsed - b.lastUsed);
    return evictUntilFits(all, {
      victims: otherProductsFirst(leastUsedFirst, ({ fact }) => fact.productId === this.#currentProductId),
      // A result can be many times the limit. Searching up from the empty list keeps every counted list short.
      guess: all.length,
      fits: (kept) => kept.length <= maxFacts && this.#count(factsOf(kept)) <= factTokens,
    });
  }

  /** Returns how many sources and facts were dropped. */
  dropUnapproved(catalog: ApprovedCatalog): number {
    const before = this.#buffered.length + this.#facts.length;
    this.#buffered = this.#buffered.filter(({ source }) => isApproved(source, catalog));
    this.#facts = this.#facts.filter(({ fact }) => isApproved(fact, catalog));
    if (!catalog.has(this.#currentProductId)) this.#currentProductId = '';
    const dropped = before - this.#buffered.length - this.#facts.length;
    this.#counters.invalidatedCount += dropped;
    return dropped;
  }

  /** Takes the wanted facts, the most recently used first, as far as they fit. Being taken counts as a use. */
  takeFacts(wanted: (fact: LiveContextFact) => boolean, budget: number): Records.FactSelection {
    const taken: KeptFact[] = [];
    for (const kept of this.#facts.toSorted((a, b) => b.lastUsed - a.lastUsed))
      if (wanted(kept.fact) && this.#count(factsOf([...taken, kept])) <= budget) taken.push(kept);
    const facts = factsOf(taken).map((fact) => ({ ...fact }));
    const tokenCount = this.#count(facts);
    for (const kept of taken) kept.lastUsed = ++this.#useStamp;
    const { omittedSourceCount, omittedFactCount, failedBatchCount } = this.#counters;
    return { facts, tokenCount, incomplete: omittedSourceCount + omittedFactCount + failedBatchCount > 0 };
  }
}
