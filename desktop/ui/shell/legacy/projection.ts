// Keeps the texts of the workbench's dialogs in neutral words while the shell shows them, and can bring them back.
import { whenEnded } from '../../dom/lifetime.ts';
import { neutralizeVendorTerms } from './vendor-terms.ts';

const ATTRIBUTES = ['placeholder', 'title', 'aria-label'];

/** They hold the member's own data, texts of the service, or product documents. */
const NEVER_REWRITTEN = [
  // For numbers of orders and tickets, which are letters by chance.
  '[translate="no"]',
  'input',
  'textarea',
  '#membership-ticket-list .membership-record-main small',
  '#membership-profile-email',
  '#membership-profile-summary',
  '#membership-cancel-target',
  '#membership-ticket-messages',
  '#product-document-filename',
  '#product-document-select',
  '#product-document-facts',
  '#product-document-evidence-select',
  '#product-document-evidence-text',
  '#product-document-extra-text',
  '#product-document-warnings',
  '#product-version-dialog',
  '#membership-plan-select',
  '#model-wallet-package',
].join();

/** Both texts and attributes are nodes, whose `nodeValue` is what is shown. */
function* textsBelow(parent: Element): Generator<Text | Attr> {
  for (const child of parent.childNodes) {
    if (child instanceof Text) yield child;
    if (!(child instanceof Element) || child.matches(NEVER_REWRITTEN)) continue;
    yield* ATTRIBUTES.flatMap((attribute) => child.getAttributeNode(attribute) ?? []);
    yield* textsBelow(child);
  }
}

export function createProjection(roots: readonly Element[], showsOriginals: () => boolean) {
  const seen = new WeakMap<Node, { readonly source: string; readonly projected: string }>();

  function project(node: Text | Attr): void {
    const shown = node.nodeValue ?? '';
    const last = seen.get(node);
    // Any other text was written by the panel since, and is the new original.
    const source = last?.projected === shown ? last.source : shown;
    const projected = showsOriginals() ? source : neutralizeVendorTerms(source);
    seen.set(node, { source, projected });
    // Writing an equal text would wake the observer for ever.
    if (shown !== projected) node.nodeValue = projected;
  }

  function projectLegacyDialogTexts(): void {
    for (const root of roots) for (const node of textsBelow(root)) project(node);
  }

  return {
    projectLegacyDialogTexts,
    follow(signal: AbortSignal): void {
      const observer = new MutationObserver(projectLegacyDialogTexts);
      for (const root of roots)
        observer.observe(root, { subtree: true, childList: true, characterData: true, attributeFilter: ATTRIBUTES });
      whenEnded(signal, () => observer.disconnect());
      projectLegacyDialogTexts();
    },
  };
}
