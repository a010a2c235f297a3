// The choice of a product's earlier version, with a preview of what it held.
import type { ProductKnowledgeEntry } from '../../../src/shared/product-knowledge/product-entry.ts';
import type { ProductVersionRecord } from '../../../src/shared/product-knowledge/product-maintenance.ts';
import { shellTextElement } from '../../dom/shell-element.ts';
import { setOptions, setText } from '../../dom/update.ts';
import type { PanelPort } from '../panel-ports.ts';
import { productDetailGrid } from './product-detail.ts';
import { versionHeading, versionLabel } from './product-texts.ts';

export type VersionDialogPorts = PanelPort<
  'elements',
  'productVersionDialog' | 'productVersionDialogTitle' | 'productVersionSelect' | 'productVersionPreview'
>;

/** Returns null when the dialog was cancelled. `records` are newest first. */
export async function chooseProductVersion(
  { elements }: VersionDialogPorts,
  entry: ProductKnowledgeEntry,
  records: readonly ProductVersionRecord[],
): Promise<number | null> {
  const { productVersionDialog: dialog, productVersionSelect: select } = elements;
  const earlier = records.filter(({ version }) => version < entry.version);
  if (!earlier[0]) throw new Error('没有可恢复的真实历史版本');
  // Another row's versions arrived first. One "恢复此版本" must not answer for both products.
  if (dialog.open) return null;
  const chosen = () => earlier.find(({ version }) => String(version) === select.value);

  function previewProductVersion(): void {
    const record = chosen();
    const preview = record ? [shellTextElement('p', versionHeading(record)), productDetailGrid(record.entry)] : [];
    elements.productVersionPreview.replaceChildren(...preview);
  }

  const options = earlier.map((record) => ({ id: String(record.version), label: versionLabel(record) }));
  setText(elements.productVersionDialogTitle, `选择并预览“${entry.name}”的真实历史版本`);
  setOptions(select, options, String(earlier[0].version));
  previewProductVersion();

  const opening = new AbortController();
  const { signal } = opening;
  // The page suppresses every submission, so the form does not close its dialog by itself.
  const submit = ({ submitter }: SubmitEvent) => dialog.close(submitter?.getAttribute('value') ?? '');
  select.addEventListener('change', previewProductVersion, { signal });
  dialog.addEventListener('submit', submit, { signal });
  dialog.returnValue = '';
  dialog.showModal();
  await new Promise((resolve) => dialog.addEventListener('close', resolve, { signal }));
  opening.abort();
  return dialog.returnValue === 'confirm' ? (chosen()?.version ?? null) : null;
}
