// What one row of a panel's list shows. The panels' pure views make these, and `record-list.ts` draws them.

export interface RowLine {
  readonly text: string;
  readonly warning?: boolean;
}

export interface RowButton<Action extends string> {
  readonly action: Action;
  readonly label: string;
  /** For assistive technology, where the label alone does not tell the rows apart. */
  readonly name?: string;
  readonly danger?: boolean;
  /** Disabled also while the list is not locked. */
  readonly unavailable?: boolean;
}

export interface RowView<Action extends string = never> {
  readonly title: string;
  /** The row's `data-state`: one or more words. */
  readonly state?: string;
  readonly lines: readonly RowLine[];
  readonly buttons?: readonly RowButton<Action>[];
}

/** Joins the parts that are there. */
export function joinParts(parts: readonly (string | false | null | undefined)[], separator = ' · '): string {
  return parts.filter(Boolean).join(separator);
}

/** Leaves out the lines or buttons whose condition does not hold. */
export function present<Part>(...parts: readonly (Part | false)[]): Part[] {
  return parts.filter((part): part is Part => part !== false);
}
