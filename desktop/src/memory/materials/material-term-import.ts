// The translation materials that the signed-in member has prepared. They are kept in memory only.
import { randomUUID } from 'node:crypto';
import { SingleFlight } from '../../shared/async.ts';
import { errorCode } from '../../shared/errors.ts';
import type {
  MaterialTerm,
  TranslationMaterialFile,
  TranslationMaterialsSnapshot,
} from '../../shared/memory/translation-materials.ts';
import type { ImportProgressEvent, ProductDocument } from '../../shared/product-knowledge/product-documents.ts';
import { isSha256Hex } from '../../shared/sha256.ts';
import { asRecord } from '../../shared/values.ts';
import { checkedTargetLanguage } from './header-languages.ts';
import { extractDocument } from './material-extraction.ts';
import { conflictKey, requireWithinLimits, resolveConflicts } from './material-pairs.ts';

/**
 * Counts a file once for each target language it is prepared in, because `withFile` treats the
 * same path in two languages as two files.
 */
const MAX_FILES = 20;
const CANCELLED = '资料准备已取消或账号已变化';
const CONFLICT_NOTICE = '与其他资料存在不同译法的词对已排除，请移除冲突资料后重新检查。';

interface ReadOptions {
  /**
   * The signal is aborted by `cancel`, by `clear` and by a change of account.
   */
  readonly signal: AbortSignal;
  /** The folder of the local image recognition. */
  readonly runtimeDir: string;
  /** What it throws ends the read. */
  readonly onProgress: (progress: Partial<ImportProgressEvent>) => void;
}

export interface MaterialTermImportOptions {
  readonly readDocument: (filePath: string, options: ReadOptions) => Promise<ProductDocument>;
  /** Empty while signed out. Whenever it changes, the prepared files are dropped. */
  readonly getOwner: () => string;
  readonly isRuntimeBusy: () => boolean;
}

export interface PrepareOptions extends Partial<Omit<ReadOptions, 'signal'>> {
  readonly targetLanguage: unknown;
}

interface PreparedMaterialFile {
  readonly id: string;
  readonly path: string;
  readonly name: string;
  readonly hash: string;
  readonly targetLanguage: string;
  readonly entries: readonly MaterialTerm[];
  /** The terms that this file itself translates in two ways; they are unusable in every other file too. */
  readonly conflicts: readonly string[];
  readonly notices: readonly string[];
}

/**
 * Conflicts depend on which files are passed in, so the result must be worked out again for each
 * selection and cannot be stored with a file.
 */
const resolveFiles = (files: readonly PreparedMaterialFile[]) =>
  resolveConflicts(
    files.flatMap(({ entries }) => entries),
    files.flatMap(({ conflicts }) => conflicts),
  );

function fileView(file: PreparedMaterialFile, conflicts: ReadonlySet<string>): TranslationMaterialFile {
  const { id, name, targetLanguage } = file;
  // Filtering comes before cloning, and the clone gives the caller terms of its own: changing them
  // cannot reach the prepared file. With 10 terms of which 2 are in conflict, the view has 8, the
  // status 'ready' and one more notice.
  const entries = structuredClone(file.entries.filter((term) => !conflicts.has(conflictKey(term))));
  const notices = entries.length < file.entries.length ? [...file.notices, CONFLICT_NOTICE] : [...file.notices];
  const status = entries.length > 0 ? 'ready' : 'no-terms';
  return { id, name, targetLanguage, termCount: entries.length, status, entries, notices };
}

/**
 * The same file again changes nothing. A list that was corrected since takes the place of its earlier version, or the two
 * would disagree on just the corrected terms, and neither translation would be used.
 */
function withFile(
  files: readonly PreparedMaterialFile[],
  path: string,
  document: ProductDocument,
  targetLanguage: string,
): readonly PreparedMaterialFile[] {
  const { fileHash: hash, filename: name } = document;
  if (!isSha256Hex(hash)) throw new Error('资料来源校验失败，请重新选择原文件');
  // Returning the very same array is the sign for "nothing changed" that `readAndAdd` compares by
  // identity. The hash decides, not the path, so a copy of the file under another path adds
  // nothing either.
  if (files.some((file) => file.hash === hash && file.targetLanguage === targetLanguage)) return files;
  // The earlier version is left out before the limit is checked. With 20 files prepared, a
  // corrected list leaves 19 others and passes, while a new path leaves 20 and is refused.
  const others = files.filter((file) => file.path !== path || file.targetLanguage !== targetLanguage);
  if (others.length >= MAX_FILES) throw new Error('最多准备 20 份资料，请先移除不再使用的资料');
  const file = { id: randomUUID(), path, name, hash, targetLanguage, ...extractDocument(document, targetLanguage) };
  // The limits apply to the usable terms of all files together, the new one included. Nothing has
  // been stored yet, so a refusal leaves the prepared files as they were.
  requireWithinLimits(resolveFiles([...others, file]).usable);
  return [...others, file];
}

/** The reader's own messages are meant for the seller; the codes of the image recognition are not. */
function failureForSeller(error: unknown): unknown {
  const code = errorCode(error);
  // Must come before the prefix check below, which the code of an abort would match as well.
  if (asRecord(error).name === 'AbortError' || code === 'PRODUCT_LOCAL_AI_ABORTED') return new Error(CANCELLED);
  return code.startsWith('PRODUCT_LOCAL_AI_')
    ? new Error('本机图片识字未完成，请检查已有识字资源或改用可读文字资料')
    : error;
}

export function createMaterialTermImport({ readDocument, getOwner, isRuntimeBusy }: MaterialTermImportOptions) {
  // Both are first needed in the middle of an operation, so a missing one is reported at creation
  // instead.
  if (!getOwner || !isRuntimeBusy) throw new TypeError('资料准备缺少账号或直播状态检查');
  const preparation = new SingleFlight<void>();
  // Belongs to the latest preparation. This first one only gives `cancel` and `followOwner`
  // something to abort before any preparation has begun.
  let cancellation = new AbortController();
  let owner = '';
  let files: readonly PreparedMaterialFile[] = [];
  // Rises with each change of the files, and also when a preparation begins and ends, as `busy` is
  // part of the snapshot.
  let revision = 0;

  function setFiles(next: readonly PreparedMaterialFile[]): void {
    files = next;
    revision++;
  }

  /** Comes first in every operation. */
  function followOwner(): void {
    // The account is polled, not announced: a change takes effect with the next operation or
    // progress report, which is why each of them starts here.
    if (owner === getOwner()) return;
    owner = getOwner();
    // A preparation begun for the previous account sees this signal in `requireStillWanted` and
    // cannot add its file to the new account's list.
    cancellation.abort();
    setFiles([]);
  }

  // Guards `remove` and `prepare` only. Reading, cancelling and clearing stay possible while the
  // interpretation runs.
  function requireChangeable(): void {
    followOwner();
    if (!owner) throw new Error('请先登录会员账号');
    if (isRuntimeBusy()) throw new Error('开始或运行同传期间不能修改资料，请先停止同传');
    if (preparation.running) throw new Error('已有资料正在准备，请等待或取消');
  }

  const filesOf = (language: string) => files.filter((file) => file.targetLanguage === language);

  function snapshot({ targetLanguage }: { readonly targetLanguage?: unknown } = {}): TranslationMaterialsSnapshot {
    followOwner();
    // Null and undefined select the files of all languages; anything else has to pass the language
    // check.
    const selected = targetLanguage == null ? files : filesOf(checkedTargetLanguage(targetLanguage));
    const { usable, conflicts } = resolveFiles(selected);
    const views = selected.map((file) => fileView(file, conflicts));
    // `termCount` comes from resolving the selected files together, not from adding up the counts
    // of the views.
    return { revision, busy: preparation.running !== null, files: views, termCount: usable.length };
  }

  function getTerms({ targetLanguage }: { readonly targetLanguage: unknown }): MaterialTerm[] {
    followOwner();
    return structuredClone(resolveFiles(filesOf(checkedTargetLanguage(targetLanguage))).usable);
  }

  /** Resolves when the running preparation has ended. */
  async function cancel(): Promise<void> {
    followOwner();
    // Aborting only asks the reader to stop. The wait below lets the caller go on once the
    // preparation has really ended.
    cancellation.abort();
    // Its failure goes to whoever called `prepare`.
    await preparation.running?.catch(() => {});
  }

  function clear(): Promise<void> {
    // `cancel` runs up to its first wait at once, so the signal is aborted before the files are
    // emptied and a late result cannot refill them. The list is empty as soon as this returns; the
    // promise is only for the end of the preparation.
    const ended = cancel();
    setFiles([]);
    return ended;
  }

  function remove(id: unknown): TranslationMaterialsSnapshot {
    requireChangeable();
    // An unknown id leaves the files and the revision alone.
    if (files.some((file) => file.id === id)) setFiles(files.filter((file) => file.id !== id));
    return snapshot();
  }

  async function readAndAdd(
    filePath: string,
    targetLanguage: string,
    { runtimeDir = '', onProgress }: PrepareOptions,
  ): Promise<void> {
    // An aborted controller stays aborted, so each preparation needs a fresh one.
    cancellation = new AbortController();
    const { signal } = cancellation;
    function requireStillWanted(): void {
      // Has to precede the check of the signal, because a change of account is what aborts it
      // here.
      followOwner();
      if (signal.aborted) throw new Error(CANCELLED);
      if (isRuntimeBusy()) throw new Error('同传已开始，资料准备结果未加入，请停止同传后重试');
    }
    const document = await readDocument(filePath, {
      signal,
      runtimeDir,
      onProgress(progress) {
        // Throwing from the progress report ends the read early, before an unwanted step is passed
        // on.
        requireStillWanted();
        onProgress?.(progress);
      },
    });
    // The reader may finish without another progress report. From here to `setFiles` nothing is
    // awaited, so the answer still holds when the file is added.
    requireStillWanted();
    const next = withFile(files, filePath, document, targetLanguage);
    if (next !== files) setFiles(next);
  }

  async function prepare(filePath: string, options: PrepareOptions): Promise<TranslationMaterialsSnapshot> {
    requireChangeable();
    const targetLanguage = checkedTargetLanguage(options.targetLanguage);
    // Marks the start, and the `finally` below marks the end, also after a failure. Adding a file
    // at revision 5 gives 6 at the start, 7 for the file and 8 at the end.
    revision++;
    try {
      await preparation.run(() => readAndAdd(filePath, targetLanguage, options).finally(() => revision++));
    } catch (error) {
      // After a cancellation the reader may fail with any error, so the signal decides the message
      // before the error is looked at.
      throw cancellation.signal.aborted ? new Error(CANCELLED) : failureForSeller(error);
    }
    return snapshot({ targetLanguage });
  }

  return Object.freeze({
    // A getter, so each read follows the account and sees the current state, also on the frozen
    // object.
    get busy(): boolean {
      followOwner();
      return preparation.running !== null;
    },
    snapshot,
    getTerms,
    cancel,
    clear,
    remove,
    prepare,
  });
}

export type TranslationMaterials = ReturnType<typeof createMaterialTermImport>;
