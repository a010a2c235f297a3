// A body with one empty element for each entry of the registry, for a test that needs no real markup.
import { declaredElements } from '../elements/element-table.ts';
import { UI_ELEMENTS } from '../elements/ui-elements.ts';

/** `markup` goes into the workbench, and its elements stand in for the empty ones with the same ids. */
export function bareMarkup(markup = ''): string {
  const elements = declaredElements(UI_ELEMENTS)
    .filter(({ id }) => id !== 'legacy-workbench' && !markup.includes(`id="${id}"`))
    .map(({ kind, id }) => (kind === 'any' ? `<div id="${id}"></div>` : `<${kind} id="${id}"></${kind}>`));
  return `<div id="legacy-workbench">${markup}${elements.join('')}</div>`;
}
