// One section of a session's metrics, which changes only as its table of fields allows.
import { readFields, type FieldTable, type ValuesOf } from '../../shared/session-control/metrics/field-kinds.ts';
import { addCounter, safeCount } from '../../shared/session-control/metrics/value-rules.ts';
import type { PlainRecord } from '../../shared/values.ts';

/** Values straight from an event: each field applies its own rule. */
export type Reports<Table extends FieldTable> = { readonly [Name in keyof Table]?: unknown };

type CounterOf<Table extends FieldTable> = {
  [Name in keyof Table & string]: ValuesOf<Table>[Name] extends number ? Name : never;
}[keyof Table & string];

export class Tally<Table extends FieldTable> {
  readonly #table: Table;
  readonly #values: PlainRecord;
  #before: PlainRecord;

  constructor(table: Table) {
    this.#table = table;
    this.#values = readFields(table, undefined);
    this.#before = { ...this.#values };
  }

  report(reports: Reports<Table>): void {
    for (const name in reports)
      this.#values[name] = this.#table[name]?.merge(this.#values[name], reports[name], this.#before[name]);
  }

  /** The sender has given its last account, and begins its running totals anew: after a pause, or never. */
  endSegment(): void {
    this.#before = { ...this.#values };
  }

  /** Raises a counter to the sender's own total, which includes the events that never reached the host. */
  raiseTo(name: CounterOf<Table>, total: unknown): void {
    const sum = addCounter(Number(this.#before[name]), safeCount(total) ?? 0);
    this.#values[name] = Math.max(Number(this.#values[name]), sum);
  }

  copy(): ValuesOf<Table> {
    return readFields(this.#table, this.#values);
  }
}
