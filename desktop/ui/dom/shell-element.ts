// The element builder. A text child is only ever text, so outside text is safe in it.

/** Null, undefined and false are skipped, so that a condition can stand in a list of children. */
export type Child = Node | string | null | undefined | false;

export function shellElement<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className = '',
  ...children: readonly Child[]
): HTMLElementTagNameMap[Tag] {
  const element = document.createElement(tag);
  if (className) element.className = className;
  for (const child of children) if (child) element.append(child);
  return element;
}

export function shellTextElement<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  text: string,
  className = '',
): HTMLElementTagNameMap[Tag] {
  return shellElement(tag, className, text);
}
