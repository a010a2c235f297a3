// Final source sentences that wait for the translation that claims them, by unit id or by timing. Each is claimed once.
import { BoundedSet } from '../../../../src/shared/bounded.ts';
import type { ProviderId } from '../../../../src/shared/providers/provider-types.ts';
import type { ProviderTimes } from '../../provider-events/provider-event.ts';
import { normalizeProviderText } from '../../provider-events/provider-text.ts';

/**
 * Applies separately to the claimed keys and the claimed occurrences. A repeat that comes after
 * its sentence was dropped from both is no longer recognised.
 */
const REMEMBERED_CLAIMS = 1000;
const OCCURRENCE_KEYS_PER_RECORD = 64;

export interface SourceClaimRequest extends ProviderTimes {
  readonly provider?: ProviderId;
  readonly providerUnitId?: string;
  /** Only one record with exactly this id or these times will do. */
  readonly requireAuthoritativeMatch?: boolean;
}

/** When a sentence was said. Volcengine may repeat a final with shifted times, and the span then grows. */
interface TimedOccurrence {
  readonly text: string;
  /**
   * The bounds can change because `widen` alters them in place, both for queued and for claimed
   * sentences.
   */
  startMs: number;
  endMs: number;
}

interface QueuedSourceFinal extends SourceClaimRequest {
  readonly text: string;
  /** Its own first, then those of the repeats that were merged into it. */
  readonly occurrenceKeys: string[];
  /**
   * Null except for Volcengine finals without a unit id and with a full span. Null overlaps
   * nothing, so other finals are never merged by text and time.
   */
  readonly occurrence: TimedOccurrence | null;
}

export function buildSourceClaimRequest(
  final: SourceClaimRequest & { readonly sourceProviderUnitId?: string },
): SourceClaimRequest {
  const { provider, providerUnitId, sourceProviderUnitId, startTimeMs, endTimeMs } = final;
  // Other providers pass on what they have and may be given a loose match. Qwen must match
  // exactly, by the source's id or else by timing; the translation's own unit id is left out.
  if (provider !== 'qwen') return { provider, providerUnitId, startTimeMs, endTimeMs };
  const match = sourceProviderUnitId ? { providerUnitId: sourceProviderUnitId } : { startTimeMs, endTimeMs };
  return { provider, ...match, requireAuthoritativeMatch: true };
}

/**
 * The empty text means that there is no key: no provider, or neither an id nor both times. The
 * leading word keeps an id from being taken for a timing.
 */
function occurrenceKey({ provider, providerUnitId, startTimeMs, endTimeMs }: SourceClaimRequest): string {
  if (!provider) return '';
  if (providerUnitId) return `provider\0${provider}\0${providerUnitId}`;
  return startTimeMs === undefined || endTimeMs === undefined
    ? ''
    : `timing\0${provider}\0${startTimeMs}\0${endTimeMs}`;
}

const hasTiming = ({ startTimeMs, endTimeMs }: ProviderTimes) => (startTimeMs ?? endTimeMs) !== undefined;

function occurrenceOf(text: string, { provider, providerUnitId, startTimeMs, endTimeMs }: SourceClaimRequest) {
  const isSpan = startTimeMs !== undefined && endTimeMs !== undefined && endTimeMs >= startTimeMs;
  return provider === 'volcengine' && !providerUnitId && isSpan
    ? { text, startMs: startTimeMs, endMs: endTimeMs }
    : null;
}

function overlap(a: TimedOccurrence | null, b: TimedOccurrence | null): boolean {
  if (!a || !b) return false;
  // Spans that only touch do not overlap: 1000–2000 and 2000–3000 are two sentences, while
  // 1900–2600 repeats the first if the text is equal. The test for equal bounds is needed for
  // spans of zero length, which fail the strict comparison.
  const coincide = (a.startMs === b.startMs && a.endMs === b.endMs) || (a.startMs < b.endMs && b.startMs < a.endMs);
  return coincide && a.text === b.text;
}

/**
 * Growing lets a chain of shifted repeats match: 1000–2000 widened by 1900–2600 becomes 1000–2600,
 * which then also overlaps 2500–3000.
 */
function widen(known: TimedOccurrence, repeat: TimedOccurrence): void {
  known.startMs = Math.min(known.startMs, repeat.startMs);
  known.endMs = Math.max(known.endMs, repeat.endMs);
}

function matchesTiming(record: QueuedSourceFinal, request: SourceClaimRequest): boolean {
  if (request.provider && record.provider !== request.provider) return false;
  // The keys of merged repeats count too, so a translation timed like the repeat still finds the
  // first record.
  if (record.occurrenceKeys.includes(occurrenceKey(request))) return true;
  // A bound missing from the request is taken from the record and so always agrees: a request with
  // only start 1000 fits any record that starts at 1000.
  const { startTimeMs = record.startTimeMs, endTimeMs = record.endTimeMs } = request;
  return startTimeMs === record.startTimeMs && endTimeMs === record.endTimeMs;
}

export class FinalSourceTextQueue {
  readonly #maximumRecords: number;
  readonly #records: QueuedSourceFinal[] = [];
  readonly #claimedKeys = new BoundedSet<string>(REMEMBERED_CLAIMS);
  readonly #claimedOccurrences: TimedOccurrence[] = [];

  /**
   * When a new record exceeds this number, the oldest one is dropped unclaimed.
   */
  constructor(maximumRecords = 20) {
    this.#maximumRecords = maximumRecords;
  }

  get size(): number {
    return this.#records.length;
  }

  /** Returns false for a repeat of a claimed sentence, and for one that could repeat two queued ones. */
  push(final: SourceClaimRequest & { readonly text: string }): boolean {
    const text = normalizeProviderText(final.text);
    const key = occurrenceKey(final);
    if (!text || this.#claimedKeys.has(key)) return false;
    const occurrence = occurrenceOf(text, final);
    const claimed = this.#claimedOccurrences.find((known) => overlap(known, occurrence));
    if (claimed && occurrence) {
      widen(claimed, occurrence);
      // The repeat's own key is remembered as well, so the same frame sent again is refused
      // without comparing spans.
      this.#claimedKeys.add(key);
      return false;
    }
    return this.#store({ ...final, text, occurrenceKeys: key ? [key] : [], occurrence }, key);
  }

  canClaim(request: SourceClaimRequest = {}): boolean {
    return this.#find(request) !== undefined;
  }

  /** Returns the empty text when nothing matches. */
  claim(request: SourceClaimRequest = {}): string {
    const record = this.#find(request);
    if (!record) return '';
    this.#records.splice(this.#records.indexOf(record), 1);
    // Claiming retires all keys of the record, so a late copy of any merged repeat cannot be
    // queued again.
    for (const key of record.occurrenceKeys) this.#claimedKeys.add(key);
    if (record.occurrence && this.#claimedOccurrences.push(record.occurrence) > REMEMBERED_CLAIMS)
      this.#claimedOccurrences.shift();
    return record.text;
  }

  #store(record: QueuedSourceFinal, key: string): boolean {
    const records = this.#records;
    // A final with the same first key replaces the record where it stands and keeps its turn. A
    // record without a key is never revised this way.
    const revisedAt = records.findIndex(({ occurrenceKeys }) => occurrenceKeys[0] === key);
    if (revisedAt >= 0) {
      records[revisedAt] = record;
      return true;
    }
    const [repeated, ...others] = records.filter(({ occurrence }) => overlap(occurrence, record.occurrence));
    // With two candidates it is unclear which one is repeated, so nothing is stored or widened.
    if (others.length > 0) return false;
    if (repeated?.occurrence && record.occurrence) {
      const keys = repeated.occurrenceKeys;
      // Beyond the limit the oldest merged key goes, at index 1. Index 0 must stay, because
      // revisions and lookups by unit id compare only that one.
      if (!keys.includes(key) && keys.push(key) > OCCURRENCE_KEYS_PER_RECORD) keys.splice(1, 1);
      widen(repeated.occurrence, record.occurrence);
    } else if (records.push(record) > this.#maximumRecords) records.shift();
    return true;
  }

  #find(request: SourceClaimRequest): QueuedSourceFinal | undefined {
    const records = this.#records;
    const key = occurrenceKey(request);
    if (this.#claimedKeys.has(key)) return undefined;
    // A request with a unit id matches by id alone and never falls back to timing.
    if (key && request.providerUnitId) return records.find(({ occurrenceKeys }) => occurrenceKeys[0] === key);
    if (request.requireAuthoritativeMatch && !key) return undefined;
    // Without times the oldest record is taken, but only if no queued record has any; otherwise
    // the order could pair the wrong sentences.
    if (!hasTiming(request)) return records.some(hasTiming) ? undefined : records[0];
    const matches = records.filter((record) => matchesTiming(record, request));
    // Among several matches the oldest wins, unless an exact match is required; then the doubt
    // yields nothing.
    return request.requireAuthoritativeMatch && matches.length > 1 ? undefined : matches[0];
  }
}
