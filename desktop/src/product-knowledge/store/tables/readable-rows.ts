// Reading a whole table: one row that no longer reads must not cost the others.

/** Told of each row that is left out. It stays in its table. */
export type OnUnreadableRow = (id: string) => void;

export function readableRows<Row, Value>(
  rows: readonly Row[],
  read: (row: Row) => Value,
  onUnreadable: (row: Row) => void,
): Value[] {
  return rows.flatMap((row) => {
    try {
      return [read(row)];
    } catch {
      onUnreadable(row);
      return [];
    }
  });
}
