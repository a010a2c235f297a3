// Turns one product document into a draft, and holds that draft while the operator reviews it.
import { randomUUID } from 'node:crypto';
import { errorCode } from '../../../shared/errors.ts';
import type {
  DocumentWarning,
  EvidenceBlock,
  ImportProgressEvent,
  ProductDocument,
} from '../../../shared/product-knowledge/product-documents.ts';
import type { ProductImportDraft } from '../../../shared/product-knowledge/product-import.ts';
import type { ProductReviewRequest } from '../../../shared/product-knowledge/product-knowledge-calls.ts';
import type { MaintenanceActor } from '../../../shared/product-knowledge/product-maintenance.ts';
import { fieldsOf, type Unchecked } from '../../../shared/unchecked.ts';
import { cancellation } from '../../documents/cancellation.ts';
import { OCR_MODEL } from '../../local-ai/ocr.ts';
import { STANDARD_PRODUCT_IMPORT_SCHEMA_VERSION } from '../standard/file-rules.ts';
import { preflightStandardProductImport } from '../standard/product-import-adapter.ts';
import { documentSource, draftEntries, reviewedEntries, type FoundProduct } from './draft-entries.ts';

/** The reader reports a stage with its message; the extractor only a phase. */
export type ProgressListener = (progress: Partial<ImportProgressEvent>) => void;

interface LocalWork {
  readonly runtimeDir: string;
  readonly signal: AbortSignal;
  readonly onProgress: ProgressListener;
}

interface Extraction {
  readonly products: readonly FoundProduct[];
  readonly model: string;
  readonly warnings?: readonly DocumentWarning[];
}

export interface DocumentImportOptions {
  readonly runtimeDir: string;
  readonly readDocument: (filePath: string, options: LocalWork) => Promise<ProductDocument>;
  readonly extractProducts: (blocks: readonly EvidenceBlock[], options: LocalWork) => Promise<Extraction>;
  readonly onProgress?: ProgressListener;
  /** Throws when the operator may no longer import, or the store has moved on from that revision. */
  readonly assertCurrent?: (actor: MaintenanceActor, revision: number) => void;
}

const REVIEW_REQUIRED = {
  code: 'draft-review-required',
  message: '自动整理结果必须对照原文核对；缺失商品编号请人工填写，价格和库存不会自动生效',
};

/** The first row whose pattern is found in the code of a local AI failure gives the seller's message. */
const LOCAL_AI_FAILURES = [
  [/RUNTIME/, '本地识别资源缺失或校验失败，请重新准备免费识别资源'],
  // The reader's blocks are invalid only when there are too many.
  [/TOO_LARGE|BUDGET|INPUT_INVALID/, '资料超出本地整理容量，请拆分为较小文件后导入'],
  [/UNGROUNDED|OUTPUT_INVALID/, '整理结果未能通过原文核对，请拆分资料或使用清晰图片重试'],
] as const;
const OTHER_LOCAL_AI_FAILURE = '本地识别未完成，请检查资料清晰度、关闭占用较大的程序后重试';

function inSellersWords(error: unknown): unknown {
  const code = errorCode(error);
  if (!code.startsWith('PRODUCT_LOCAL_AI_')) return error;
  if (code.includes('ABORTED')) return cancellation();
  const message = LOCAL_AI_FAILURES.find(([pattern]) => pattern.test(code))?.[1] ?? OTHER_LOCAL_AI_FAILURE;
  return new Error(message, { cause: error });
}

function draftOf(document: ProductDocument, extraction: Extraction, baseRevision: number): ProductImportDraft {
  const { evidence, filename, format } = document;
  const source = documentSource(document);
  return {
    draftToken: randomUUID(),
    baseRevision,
    entries: draftEntries(extraction.products, source, evidence),
    evidence,
    source,
    filename,
    format,
    warnings: [...document.warnings, ...(extraction.warnings ?? []), REVIEW_REQUIRED],
    canceled: false,
    ok: true,
    requiresReview: true,
    models: { ...(document.ocrUsed && { ocr: OCR_MODEL }), extractor: extraction.model },
    actualExternalConnection: false,
  };
}

export function createProductDocumentImport(options: DocumentImportOptions) {
  const { runtimeDir, readDocument, extractProducts, onProgress = () => {}, assertCurrent = () => {} } = options;
  let running: { readonly controller: AbortController; readonly ended: Promise<void> } | null = null;
  let held: { readonly draft: ProductImportDraft; readonly actorId: string } | null = null;

  async function prepare(filePath: string, actor: MaintenanceActor, revision: number): Promise<ProductImportDraft> {
    if (running) throw new Error('已有商品资料正在识别，请等待或取消');
    const controller = new AbortController();
    const { promise: ended, resolve: end } = Promise.withResolvers<void>();
    const work = { runtimeDir, signal: controller.signal, onProgress };
    held = null;
    running = { controller, ended };

    function assertStillWanted(): void {
      if (controller.signal.aborted) throw cancellation();
      assertCurrent(actor, revision);
    }

    try {
      assertStillWanted();
      const document = await readDocument(filePath, work);
      assertStillWanted();
      onProgress({ stage: 'extract', message: '正在本机整理商品草稿' });
      const extraction = await extractProducts(document.evidence, work);
      assertStillWanted();
      const draft = draftOf(document, extraction, revision);
      held = { draft, actorId: actor.id };
      onProgress({ stage: 'ready', message: '识别完成，请核对商品草稿' });
      return structuredClone(draft);
    } catch (error) {
      throw inSellersWords(error);
    } finally {
      running = null;
      end();
    }
  }

  /** The draft stays, so that a refused review can be corrected and sent again. */
  function review(request: Unchecked<ProductReviewRequest>, actor: MaintenanceActor) {
    const { draftToken, expectedRevision, entries } = fieldsOf(request);
    if (!held || held.draft.draftToken !== draftToken) throw new Error('商品草稿已取消或失效，请重新导入');
    const { draft, actorId } = held;
    if (actor.id !== actorId) throw new Error('审核操作人必须与文件选择操作人一致');
    if (expectedRevision !== draft.baseRevision) throw new Error('商品版本已改变，请重新导入');
    assertCurrent(actor, draft.baseRevision);

    const { adapter: _adapter, ...source } = draft.source;
    const content = JSON.stringify({
      schemaVersion: STANDARD_PRODUCT_IMPORT_SCHEMA_VERSION,
      source,
      entries: reviewedEntries(entries, draft, new Date().toISOString()),
    });
    const adapted = preflightStandardProductImport({ content, filename: 'reviewed-products.json' });
    return { adapted, filename: draft.filename, format: draft.format, warnings: draft.warnings };
  }

  return {
    /** Stays true after a cancel until the reader or the model has really stopped. */
    get busy(): boolean {
      return running !== null;
    },
    /** Drops the draft at once, and resolves when a running preparation has cleaned up. Never fails. */
    async cancel(): Promise<void> {
      held = null;
      running?.controller.abort();
      await running?.ended;
    },
    prepare,
    review,
  };
}
