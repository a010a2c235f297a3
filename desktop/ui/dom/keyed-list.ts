// A list that keeps its rows between draws: a row that stays keeps its element, its focus and its open details.

export interface Row<Item> {
  readonly element: HTMLElement;
  /** Called at every draw, also the first. With the setters of `update.ts`, an unchanged row is not touched. */
  update(item: Item): void;
}

export interface KeyedListOptions<Item> {
  /** Must differ for every item of one draw. */
  readonly keyOf: (item: Item) => string;
  readonly createRow: (item: Item) => Row<Item>;
  /** Stands in the container while there are no items. */
  readonly placeholder?: HTMLElement;
}

export interface KeyedList<Item> {
  draw(items: readonly Item[]): void;
  elementOf(key: string): HTMLElement | undefined;
}

/** The list owns all children of `container`. */
export function createKeyedList<Item>(
  container: HTMLElement,
  { keyOf, createRow, placeholder }: KeyedListOptions<Item>,
): KeyedList<Item> {
  let rows = new Map<string, Row<Item>>();
  return {
    draw(items) {
      const previous = rows;
      rows = new Map();
      for (const item of items) {
        const key = keyOf(item);
        const row = previous.get(key) ?? createRow(item);
        row.update(item);
        rows.set(key, row);
      }
      const elements = Array.from(rows.values(), (row) => row.element);
      setChildren(container, elements.length === 0 && placeholder ? [placeholder] : elements);
    },
    elementOf: (key) => rows.get(key)?.element,
  };
}

/** Like `replaceChildren`, but a child that stays is never taken out of the page. */
export function setChildren(container: HTMLElement, children: readonly Element[]): void {
  const wanted = new Set<Node>(children);
  for (const child of Array.from(container.childNodes)) if (!wanted.has(child)) child.remove();
  let next = container.firstChild;
  for (const child of children) {
    if (child === next) next = child.nextSibling;
    // Unlike `insertBefore`, this keeps the focus and the scroll position inside the child.
    else if (child.parentNode === container) container.moveBefore(child, next);
    else container.insertBefore(child, next);
  }
}
