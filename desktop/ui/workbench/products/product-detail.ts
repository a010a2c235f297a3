// The grid of everything that is stored about a product, and the collapsible detail that holds it in a row.
import type { ProductKnowledgeEntry } from '../../../src/shared/product-knowledge/product-entry.ts';
import type { Row } from '../../dom/keyed-list.ts';
import { shellElement, shellTextElement } from '../../dom/shell-element.ts';
import { productDetailRows } from './product-texts.ts';

export function productDetailGrid(entry: ProductKnowledgeEntry): HTMLElement {
  const cells = productDetailRows(entry).flatMap(({ label, values }) => [
    shellTextElement('dt', label),
    shellElement('dd', '', ...values.map((value) => shellTextElement('p', value))),
  ]);
  return shellElement('dl', 'product-detail-grid', ...cells);
}

const editionOf = ({ version, status, updatedAt }: ProductKnowledgeEntry) => `${version} ${status} ${updatedAt}`;

/** The grid is built only while the detail is open. A new draft opens it, so that it is read before its approval. */
export function createProductDetail(): Row<ProductKnowledgeEntry> {
  const summary = shellTextElement('summary', '查看完整资料（审批前请逐项核对）');
  const element = shellElement('details', 'record-detail', summary);
  let shown: ProductKnowledgeEntry | null = null;

  function fill(): void {
    if (shown && element.open && element.childElementCount === 1) element.append(productDetailGrid(shown));
  }

  element.addEventListener('toggle', fill);
  return {
    element,
    update(entry) {
      if (shown && editionOf(shown) === editionOf(entry)) return;
      shown = entry;
      summary.nextElementSibling?.remove();
      if (entry.status === 'draft') element.open = true;
      fill();
    },
  };
}
