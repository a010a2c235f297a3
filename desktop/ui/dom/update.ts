// Updates in place. Each writes only when something differs, so a redraw keeps focus, selection and half-typed pinyin.

export function setText(element: Element, text: string): void {
  if (element.textContent !== text) element.textContent = text;
}

export function setValue(field: HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement, value: string): void {
  if (field.value !== value) field.value = value;
}

export function setClass(element: Element, className: string): void {
  if (element.className !== className) element.className = className;
}

export function setHidden(element: Element, hidden: boolean): void {
  element.toggleAttribute('hidden', hidden);
}

/** Null removes an attribute. A flag is written as "true" or "false", as `aria-*` expects. Returns the element. */
export function setAttributes<Kind extends Element>(
  element: Kind,
  attributes: Readonly<Record<string, string | number | boolean | null>>,
): Kind {
  for (const [attribute, value] of Object.entries(attributes)) {
    if (value === null) element.removeAttribute(attribute);
    else if (element.getAttribute(attribute) !== String(value)) element.setAttribute(attribute, String(value));
  }
  return element;
}

export interface SelectOption {
  /** The option's value. */
  readonly id: string;
  readonly label: string;
  readonly disabled?: boolean;
  /** By these, too, a search finds it. */
  readonly otherNames?: string | undefined;
}

/** Refills a select and chooses `chosenId`, by default its present choice. If that is gone, the first is chosen. */
export function setOptions(select: HTMLSelectElement, options: readonly SelectOption[], chosenId = select.value): void {
  while (select.length > options.length) select.remove(select.length - 1);
  const present = Array.from(select.options);
  // New options are filled outside the select, which goes through all of its options after every change.
  const added = new DocumentFragment();
  for (const [index, { id, label, disabled = false }] of options.entries()) {
    const option = present[index] ?? added.appendChild(new Option());
    setAttributes(option, { value: id });
    setText(option, label);
    option.toggleAttribute('disabled', disabled);
  }
  select.append(added);
  const chosen = options.find(({ id }) => id === chosenId) ?? options.find(({ disabled }) => !disabled);
  setValue(select, chosen?.id ?? '');
}

/** For a line that is shown only while it has something to say. */
export function setTextOrHide(element: Element, text: string): void {
  setText(element, text);
  setHidden(element, !text);
}
