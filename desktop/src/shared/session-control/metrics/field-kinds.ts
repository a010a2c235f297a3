// The kinds of metric fields. A kind says how a field takes in a report, and how a stored value is read back.
import { asRecord, isOneOf } from '../../values.ts';
import {
  addCounter,
  maxNullable,
  safeCount,
  safeProductReferenceCandidateCount,
  type ValueRule,
} from './value-rules.ts';

export interface Field<Value> {
  /** Returns a fresh copy of a valid value. Anything else, undefined included, gives the field's initial value. */
  read(stored: unknown): Value;
  /**
   * Returns the value after one report. A report that fails the field's rule changes nothing. `before` is the value at
   * the last pause: after it, the page counts anew.
   */
  merge(current: Value, reported: unknown, before: Value): Value;
}

export type FieldTable = Readonly<Record<string, Field<unknown>>>;
export type ValuesOf<Table extends FieldTable> = { readonly [Name in keyof Table]: ReturnType<Table[Name]['read']> };

/** Makes a new section (from undefined), a snapshot's copy of a section, or a restored section. */
export function readFields<Table extends FieldTable>(table: Table, stored: unknown): ValuesOf<Table> {
  const values = asRecord(stored);
  const entries = Object.entries(table).map(([name, field]) => [name, field.read(values[name])]);
  return Object.fromEntries(entries) as ValuesOf<Table>;
}

const countOrZero = (value: unknown) => safeCount(value) ?? 0;

export function sum(rule: ValueRule<number>): Field<number> {
  return { read: countOrZero, merge: (current, reported) => addCounter(current, rule(reported) ?? 0) };
}

export const counter = sum(safeCount);

/** A running total that the sender keeps. */
export const runningTotal: Field<number> = {
  read: countOrZero,
  merge: (current, reported, before) => Math.max(current, addCounter(before, countOrZero(reported))),
};

/** The same, but null until the first report. */
export const optionalTotal: Field<number | null> = {
  read: safeCount,
  merge(current, reported, before) {
    const total = safeCount(reported);
    return total === null ? current : addCounter(before ?? 0, total);
  },
};

export function largest(rule: ValueRule<number>, storedRule = rule): Field<number | null> {
  return { read: storedRule, merge: (current, reported) => maxNullable(current, rule(reported)) };
}

export function latest<Value>(rule: ValueRule<Value>): Field<Value | null> {
  return { read: rule, merge: (current, reported) => rule(reported) ?? current };
}

export function fixed<const Value>(value: Value): Field<Value> {
  return { read: () => value, merge: () => value };
}

/** The known words among the first `limit` entries of a list, sorted and without repeats. Null for what is no list. */
export function knownWords<Word extends string>(list: unknown, words: readonly Word[], limit = 10): Word[] | null {
  if (!Array.isArray(list)) return null;
  return [...new Set(list.slice(0, limit).filter((entry) => isOneOf(entry, words)))].sort();
}

export function latestWords<Word extends string>(words: readonly Word[]): Field<readonly Word[]> {
  return {
    read: (stored) => knownWords(stored, words) ?? [],
    merge: (current, reported) => knownWords(reported, words) ?? current,
  };
}

/** Holds only the words that were counted. */
export type CountMap<Word extends string> = { readonly [Key in Word]?: number };

/** A report is a list of words; each known word in it counts once. Copies have their keys in ascending order. */
export function countMap<const Word extends string>(words: readonly Word[]): Field<CountMap<Word>> {
  const ascending = words.toSorted();
  return {
    read(stored) {
      const counts: { [Key in Word]?: number } = {};
      for (const word of ascending) {
        const count = safeCount(asRecord(stored)[word]);
        if (count !== null) counts[word] = count;
      }
      return counts;
    },
    merge(current, reported) {
      const counts: { [Key in Word]?: number } = { ...current };
      for (const word of knownWords(reported, words, Infinity) ?? []) counts[word] = addCounter(counts[word] ?? 0);
      return counts;
    },
  };
}

export interface CandidateCounts {
  readonly observations: number;
  readonly total: number;
  readonly max: number | null;
}

/** Three numbers that cannot have come from one series of reports give the empty aggregate. */
function normalizeProductReferenceCandidateCount(stored: unknown): CandidateCounts {
  const fields = asRecord(stored);
  const observations = safeCount(fields.observations);
  const total = safeCount(fields.total);
  const max = safeProductReferenceCandidateCount(fields.max);
  return observations && total !== null && max !== null && max <= total && total <= observations * max
    ? { observations, total, max }
    : { observations: 0, total: 0, max: null };
}

export const candidateCounts: Field<CandidateCounts> = {
  read: normalizeProductReferenceCandidateCount,
  merge(current, reported) {
    const count = safeProductReferenceCandidateCount(reported);
    if (count === null) return current;
    return {
      observations: addCounter(current.observations),
      total: addCounter(current.total, count),
      max: maxNullable(current.max, count),
    };
  },
};
