// The form in which the page's elements are declared, and the lookup that turns such a table into the elements.

/** The tag that the markup must use, or "any" where the code needs nothing of a special tag. */
export type ElementKind = keyof HTMLElementTagNameMap | 'any';
export type ElementOfKind<Kind> = Kind extends keyof HTMLElementTagNameMap ? HTMLElementTagNameMap[Kind] : HTMLElement;

/** An element's id is its key in kebab case, unless it is given. */
export type ElementTable = Readonly<Record<string, ElementKind | readonly [ElementKind, id: string]>>;

export type ElementsOf<Table extends ElementTable> = {
  readonly [Key in keyof Table]: ElementOfKind<Table[Key] extends readonly [infer Kind, string] ? Kind : Table[Key]>;
};

export function declaredElements(table: ElementTable): { key: string; kind: ElementKind; id: string }[] {
  return Object.entries(table).map(([key, row]) => {
    const [kind, id] = typeof row === 'string' ? [row, key.replace(/[A-Z]/g, '-$&').toLowerCase()] : row;
    return { key, kind, id };
  });
}

/** Fails with the ids of all elements that are missing or have another tag. */
export function findElements<Table extends ElementTable>(table: Table): ElementsOf<Table> {
  const found = declaredElements(table).map((row) => ({ ...row, element: document.getElementById(row.id) }));
  const wrong = found.filter(({ kind, element }) => !element || (kind !== 'any' && element.localName !== kind));
  if (wrong.length > 0) throw new Error(`The page lacks ${wrong.map(({ kind, id }) => `${kind}#${id}`).join(', ')}`);
  return Object.fromEntries(found.map(({ key, element }) => [key, element])) as ElementsOf<Table>;
}
