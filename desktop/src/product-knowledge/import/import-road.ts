// The way of a picked file into the store. One pick, preparation or set-up runs at a time, and none during a session.
import { basename, extname } from 'node:path';
import type { FileDialogs } from '../../base/file-dialogs.ts';
import type { Log } from '../../base/log.ts';
import type { RequestOf } from '../../shared/bridge/bridge-sides.ts';
import { Generation, type Mark } from '../../shared/generation.ts';
import type { ImportRuntimeStatus } from '../../shared/product-knowledge/product-documents.ts';
import {
  APPROVAL_POLICY,
  type ImportRuntimeMissing,
  type ProductImportIssue,
  type ProductImportPreflightResult,
  type ProductImportReviewResult,
} from '../../shared/product-knowledge/product-import.ts';
import type { MaintenanceActor } from '../../shared/product-knowledge/product-maintenance.ts';
import { fieldsOf } from '../../shared/unchecked.ts';
import { asRecord } from '../../shared/values.ts';
import { assertProductMaintenanceAction } from '../maintenance/product-maintenance-policy.ts';
import type { PublishProductKnowledge } from '../maintenance/publishing.ts';
import type { ProductKnowledgeStore } from '../store/product-knowledge.ts';
import { createProductDocumentImport, type DocumentImportOptions } from './document/product-document-import.ts';
import { createPendingImport } from './pending-import.ts';
import type { StandardImportPreflight } from './standard/product-import-adapter.ts';
import { adaptStandardFile } from './standard/standard-file.ts';

/** The document reader and the local AI, as the road uses them. */
export interface LocalRecognition extends Omit<DocumentImportOptions, 'assertCurrent'> {
  readonly documentExtensions: readonly string[];
  /** Verifies gigabytes, and so may take long. */
  readonly runtimeStatus: () => Promise<ImportRuntimeStatus>;
  /** Settles only when the set-up's processes have ended, also after the signal has stopped it. */
  readonly setUpRuntime: (signal: AbortSignal) => Promise<ImportRuntimeStatus>;
}

export interface ImportRoadPorts {
  readonly store: ProductKnowledgeStore;
  readonly recognition: LocalRecognition;
  readonly publishProductKnowledge: PublishProductKnowledge;
  /**
   * Asked again at each check rather than once, because a session can start while a dialog is open
   * or a file is being read.
   */
  readonly runtimeActive: () => boolean;
  readonly dialogs: Pick<FileDialogs, 'chooseFileToOpen'>;
  readonly log: Log;
  readonly now?: () => number;
}

/** One choice of a file, with what held when its dialog opened. A cancel or a later pick makes its mark stale. */
interface FilePick {
  readonly filePath: string;
  readonly actor: MaintenanceActor;
  /**
   * The store's revision read before the dialog opened. Every later check compares against this
   * number, so a change to the store during the pick or the reading is noticed.
   */
  readonly revision: number;
  readonly mark: Mark;
}

const CANCELED = { canceled: true } as const;
const STANDARD_EXTENSIONS = ['json', 'csv'];
/**
 * Given back as a result instead of thrown, so the caller can tell absent resources from a broken
 * file by `runtimeMissing`.
 */
const RUNTIME_MISSING: ImportRuntimeMissing = {
  canceled: false,
  ok: false,
  runtimeMissing: true,
  errors: [{ message: '本地识别资源尚未准备，请先下载免费开源资源' }],
  warnings: [],
};

/**
 * The default comes before the spread, so an issue that brings its own index keeps it, while `{
 * message }` becomes `{ index: null, message }`.
 */
const aboutWholeFile = (issues: readonly ProductImportIssue[]) => issues.map((issue) => ({ index: null, ...issue }));

export function createImportRoad(ports: ImportRoadPorts) {
  const { store, recognition, publishProductKnowledge, runtimeActive, dialogs, log, now = Date.now } = ports;
  const picks = new Generation();
  const pending = createPendingImport(now);
  // The importer gets the same actor, session and revision check that the standard way uses, with
  // a refusal that speaks of recognition. `assertUnchanged` is a hoisted function declaration, so
  // it can be named here above its place.
  const importer = createProductDocumentImport({
    ...recognition,
    assertCurrent: (actor, revision) => assertUnchanged(actor, revision, '商品资料已改变，请重新选择文件并识别'),
  });
  let dialogOpen = false;
  // Set from the start of a set-up until it settles. `importBusy` reads it to refuse other work,
  // and `cancel` uses the controller to stop the set-up and the promise to wait for its end.
  let setup: { readonly controller: AbortController; readonly result: Promise<ImportRuntimeStatus> } | null = null;

  const importBusy = () => dialogOpen || importer.busy || setup !== null;

  const assertMayPreflight = (actor: unknown) =>
    assertProductMaintenanceAction({ action: 'import-preflight', actor, runtimeActive: runtimeActive() });

  // Runs after each wait that other work can use to change the state. The actor and session rules
  // are asked first, so their refusal takes precedence over the one about the revision.
  // `store.revision` is read live: with 7 remembered and 8 in the store, the pick is refused.
  function assertUnchanged(
    actor: MaintenanceActor,
    revision: number,
    refusal = '选择文件期间商品资料已改变，请重新导入',
  ): void {
    assertMayPreflight(actor);
    if (store.revision !== revision) throw new Error(refusal);
  }

  /** Also drops a document's draft. */
  function dropPendingImport(): void {
    pending.drop();
    // Started without waiting, so `preflight` and `commit` go straight on. `cancel` is the one
    // that waits for the importer to end.
    void importer.cancel();
  }

  async function chooseFile(): Promise<string | undefined> {
    // Set before the dialog is asked for, so a second preflight is refused while the first still
    // waits. The `finally` clears it also when the dialog fails; otherwise every later import
    // would be refused as busy.
    dialogOpen = true;
    try {
      return await dialogs.chooseFileToOpen({
        title: '选择商品资料：表格、文档或图片',
        filters: [
          { name: '商品资料', extensions: [...STANDARD_EXTENSIONS, ...recognition.documentExtensions] },
          { name: '标准商品资料', extensions: STANDARD_EXTENSIONS },
        ],
      });
    } finally {
      dialogOpen = false;
    }
  }

  async function preflightDocument({
    filePath,
    actor,
    revision,
    mark,
  }: FilePick): Promise<ProductImportPreflightResult> {
    // The check can take long, and the pick may be canceled meanwhile. The mark is therefore asked
    // before `ready`, so that a canceled pick ends as canceled and brings up no notice about
    // absent resources.
    const { ready } = await recognition.runtimeStatus();
    if (!mark.isCurrent()) return CANCELED;
    if (!ready) return RUNTIME_MISSING;
    try {
      // The `await` is needed: without it a rejection would leave the function past the `catch`,
      // and an abort would reach the caller as an error instead of a cancel.
      return await importer.prepare(filePath, actor, revision);
    } catch (error) {
      if (asRecord(error).name === 'AbortError') return CANCELED;
      throw error;
    }
  }

  // Three outcomes: the adapter refuses the file, so there are no entries to count; the store
  // refuses the plan, and its errors keep the entry indexes it gave them; or the plan passes and
  // is held for `commit`. Nothing is held in the first two cases.
  function planStandardFile(
    adapted: StandardImportPreflight,
    filename: string,
    actorId: string,
  ): ProductImportPreflightResult {
    const file = { canceled: false, filename, actualDynamicSourceConnected: false } as const;
    if (!adapted.ok) {
      log('product_knowledge.import_adapter_rejected', { errorCount: adapted.errors.length, actorId });
      return { ...file, ok: false, entryCount: 0, errors: aboutWholeFile(adapted.errors), warnings: adapted.warnings };
    }
    const { format, source } = adapted;
    const plan = store.preflightImport(adapted.payload);
    const { entryCount, errors } = plan;
    const warnings = [...aboutWholeFile(adapted.warnings), ...plan.warnings];
    if (!plan.ok) {
      log('product_knowledge.import_preflight_failed', { errorCount: errors.length, actorId });
      return { ...file, ok: false, entryCount, errors, warnings };
    }
    // Reached with a plan that passed, so a refused one can never be found by a token. The actor's
    // id is kept with it, since `commit` demands the same operator.
    const passed = pending.hold({ plan, filename, actorId, source, format });
    log('product_knowledge.import_preflight_passed', {
      entryCount,
      warningCount: warnings.length,
      actorId,
      importFormat: format,
      sourceId: source.sourceId,
    });
    return { ...file, ...passed, warnings, approvalPolicy: APPROVAL_POLICY };
  }

  async function preflightStandardFile({
    filePath,
    actor,
    revision,
    mark,
  }: FilePick): Promise<ProductImportPreflightResult> {
    const adapted = await adaptStandardFile(filePath);
    // A cancel or another preflight may have come while the file was read. The stale pick must end
    // here, before `planStandardFile` could hold its plan in place of a newer one.
    if (!mark.isCurrent()) return CANCELED;
    assertUnchanged(actor, revision);
    return planStandardFile(adapted, basename(filePath), actor.id);
  }

  async function preflight(
    request: RequestOf<'preflightProductKnowledgeImport'>,
  ): Promise<ProductImportPreflightResult> {
    // The order matters. The right to import and the busy state are settled first, so a refused
    // call leaves the earlier plan and draft alone. Then the old work is dropped, and the mark and
    // the revision are taken before the dialog opens, so that whatever happens behind it can be
    // detected.
    const actor = assertMayPreflight(request?.actor);
    if (importBusy()) throw new Error('已有商品资料导入任务，请先完成或取消');
    dropPendingImport();
    const mark = picks.advance();
    const { revision } = store;
    const filePath = await chooseFile();
    // An empty path means the dialog was closed without a choice. A path that comes after `cancel`
    // is ignored, as its mark is stale.
    if (!filePath || !mark.isCurrent()) return CANCELED;
    assertUnchanged(actor, revision);
    const pick = { filePath, actor, revision, mark };
    // The extension is compared without its dot and in lower case: "List.CSV" gives "csv". A file
    // whose extension is not among the document ones goes the standard way, whatever it is.
    const isDocument = recognition.documentExtensions.includes(extname(filePath).slice(1).toLowerCase());
    return isDocument ? preflightDocument(pick) : preflightStandardFile(pick);
  }

  function review(request: RequestOf<'reviewProductKnowledgeImport'>): ProductImportReviewResult {
    // Dropped before any check can throw, so a review that fails leaves no earlier plan behind
    // that could still be committed in place of the corrected draft.
    pending.drop();
    const actor = assertMayPreflight(request?.actor);
    const { adapted, filename, format, warnings: draftWarnings } = importer.review(request, actor);
    if (!adapted.ok) return { ok: false, errors: adapted.errors, warnings: draftWarnings };
    const plan = store.preflightImport(adapted.payload);
    const warnings = [...draftWarnings, ...plan.warnings];
    if (!plan.ok) return { ok: false, errors: plan.errors, warnings };
    // From here a reviewed document is held like a standard file, and `commit` treats both alike.
    // The prefix keeps them apart in the log: a draft of format "x" is recorded as "local-x".
    const passed = pending.hold({
      plan,
      filename,
      actorId: actor.id,
      source: adapted.source,
      format: `local-${format}`,
    });
    return { ...passed, warnings, actualExternalConnection: false };
  }

  function commit(request: RequestOf<'commitProductKnowledgeImport'>) {
    const { confirmed, token, expectedRevision } = fieldsOf(request);
    // Strictly `true`: the request comes unchecked, and a value such as 1 or "true" does not count
    // as a confirmation.
    if (confirmed !== true) throw new Error('必须在预检结果页明确确认后才能导入商品资料');
    const { plan, actorId, source, format } = pending.find(token);
    const actor = assertProductMaintenanceAction({
      action: 'import-commit',
      actor: request?.actor,
      expectedRevision,
      currentRevision: store.revision,
      runtimeActive: runtimeActive(),
    });
    // The token alone is not enough. Another operator who may import as well still has to run a
    // preflight of their own.
    if (actor.id !== actorId) throw new Error('提交操作人必须与预检操作人一致；请重新预检');
    // The revision the page names must also be the one the plan was built on. With a plan from
    // revision 7, an expected 8 is refused here even if the store stands at 8.
    if (expectedRevision !== plan.baseRevision) throw new Error('商品导入所依据的版本不一致，请重新预检');

    // If this throws, the plan stays held, as the drop comes after it. Once the commit has
    // succeeded, the plan is dropped before publishing, so even a failure to publish cannot leave
    // it open to a second commit.
    const result = store.commitImport(plan, { actor });
    dropPendingImport();
    const snapshot = publishProductKnowledge('import-committed');
    const { batchId, importedCount, requiresReapproval } = result;
    log('product_knowledge.import_committed', {
      batchId,
      importedCount,
      requiresReapproval,
      actorId,
      sourceId: source.sourceId,
      importFormat: format,
    });
    return { ...result, snapshot };
  }

  async function setUpRuntime(): Promise<ImportRuntimeStatus> {
    if (importBusy()) throw new Error('请先完成或取消当前商品导入任务');
    const controller = new AbortController();
    // Assigned before the first `await`, so that a second call in the meantime finds the set-up
    // and is refused. The `finally` clears it after success, failure and abort alike.
    setup = { controller, result: recognition.setUpRuntime(controller.signal) };
    try {
      return await setup.result;
    } finally {
      setup = null;
    }
  }

  /** Resolves when no reader, model or set-up runs any more. An open dialog stays, but its answer is ignored. */
  async function cancel(): Promise<void> {
    // Makes the mark of a running pick stale, so its path or its adapted file is dropped when it
    // arrives. While a dialog is still open, `importBusy` stays true and a new preflight is
    // refused.
    picks.advance();
    pending.drop();
    setup?.controller.abort();
    // The set-up is told to stop before this wait, or the wait could last for the whole download.
    // `allSettled` takes the rejection an abort causes as an ordinary end, and an absent set-up,
    // `undefined`, counts as settled.
    await Promise.allSettled([importer.cancel(), setup?.result]);
  }

  return {
    importBusy,
    dropPendingImport,
    preflight,
    review,
    commit,
    cancel,
    setUpRuntime,
    runtimeStatus: recognition.runtimeStatus,
  };
}

export type ImportRoad = ReturnType<typeof createImportRoad>;
