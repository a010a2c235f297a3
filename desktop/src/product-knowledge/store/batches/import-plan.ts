// Checks an import against the store and plans what it would write. Nothing is written here.
import { sha256Digest } from '../../../base/digest.ts';
import { errorMessage } from '../../../shared/errors.ts';
import type { ProductKnowledgeEntry } from '../../../shared/product-knowledge/product-entry.ts';
import { APPROVAL_POLICY, type ProductImportIssue } from '../../../shared/product-knowledge/product-import.ts';
import { utf8Length } from '../../../shared/utf8.ts';
import { asRecord, parseJson } from '../../../shared/values.ts';
import { nextDraft, productInputFields, readSku } from '../../entry/product-input.ts';
import { containsSecretMaterial } from '../../entry/secret-material.ts';
import { normalizeKey, optionalText, readNumber } from '../../entry/value-rules.ts';
import { SKU_TAKEN } from '../product-operations.ts';
import type { ProductStoreParts } from '../store-parts.ts';
import { readRevision } from '../tables/database.ts';

export const PRODUCT_IMPORT_SCHEMA_VERSION = 1;
/**
 * Counted in UTF-8 bytes, not characters: a Chinese character usually takes three, so such text
 * reaches the limit with far fewer characters.
 */
export const MAX_IMPORT_BYTES = 1024 * 1024;
export const MAX_IMPORT_ENTRIES = 500;
/**
 * The commit compares this exact text and refuses a plan of any other kind.
 */
export const PLAN_KIND = 'product-knowledge-import-plan-v1';

const MESSAGES = {
  'invalid-json': '导入内容不是有效 JSON',
  'file-too-large': `导入 JSON 不能超过 ${MAX_IMPORT_BYTES} 字节`,
  'secret-material': '导入内容包含密钥、令牌、密码或会话凭证，已整批拒绝',
  'unsupported-schema': `仅支持商品导入格式版本 ${PRODUCT_IMPORT_SCHEMA_VERSION}`,
  'entries-not-array': '导入内容必须包含 entries 数组',
  'entries-empty': '导入文件里没有商品资料',
  'too-many-entries': `一次最多预检 ${MAX_IMPORT_ENTRIES} 个商品`,
  'approval-downgraded': '导入的已审批标记不会沿用；该商品将作为草稿，需本机重新审批',
  'dynamic-source-not-connected': '价格或库存仅保留来源与采集时间；本轮没有连接真实动态数据源',
};

/**
 * A null index marks an issue with the input as a whole; a number is the position in the list,
 * counted from 0.
 */
const issue = (code: keyof typeof MESSAGES, index: number | null = null) => ({ index, code, message: MESSAGES[code] });

interface Findings {
  /** The entries that passed, also when others did not. */
  readonly entries: ProductKnowledgeEntry[];
  /**
   * One error is enough to make `ok` false and block the commit of the whole plan.
   */
  readonly errors: ProductImportIssue[];
  /**
   * Warnings do not block the commit.
   */
  readonly warnings: ProductImportIssue[];
}

export interface ProductImportPlan extends Findings {
  readonly kind: typeof PLAN_KIND;
  readonly ok: boolean;
  /**
   * The store's revision when the plan was made. It is part of the fingerprint, so it cannot be
   * raised afterwards to make an old plan look current.
   */
  readonly baseRevision: number;
  readonly entryCount: number;
  /** Lets the commit see that the plan is still the one that was checked. Empty unless `ok`. */
  readonly fingerprint: string;
  /** Both are missing when the input was refused unread. */
  readonly approvalPolicy?: typeof APPROVAL_POLICY;
  readonly actualDynamicSourceConnected?: false;
}

/**
 * Used by both the preflight and the commit, which must serialize alike: a field added here on one
 * side only would make every plan look changed.
 */
export const planFingerprint = (baseRevision: number, entries: readonly unknown[]) =>
  sha256Digest(JSON.stringify({ schemaVersion: PRODUCT_IMPORT_SCHEMA_VERSION, baseRevision, entries }));

function jsonTextOf(input: unknown): string | undefined {
  try {
    return typeof input === 'string' ? input : JSON.stringify(input);
  } catch {
    // A cycle or a bigint: the caller refuses the input as no JSON.
    return undefined;
  }
}

/**
 * The order matters: the size is tested before a text is parsed, and the search for secrets needs
 * the parsed value. The first fault ends the reading, so a refusal holds one issue.
 */
function readPayload(input: unknown): { payload: unknown } | { refusal: ProductImportIssue } {
  const text = jsonTextOf(input);
  if (text === undefined) return { refusal: issue('invalid-json') };
  // A text is measured as it came, spaces included; any other value is measured by its compact
  // JSON.
  if (utf8Length(text) > MAX_IMPORT_BYTES) return { refusal: issue('file-too-large') };
  // An input that is not text is passed on as it is, not as a copy read back from its JSON.
  const payload = typeof input === 'string' ? parseJson(input) : input;
  if (payload === undefined) return { refusal: issue('invalid-json') };
  return containsSecretMaterial(payload) ? { refusal: issue('secret-material') } : { payload };
}

/**
 * The version and the list are judged independently, while the three list faults exclude one
 * another. Version 2 with an empty list gives two issues; 501 products under version 1 give one.
 */
function envelopeErrors(schemaVersion: unknown, inputs: unknown): ProductImportIssue[] {
  const errors = readNumber(schemaVersion) === PRODUCT_IMPORT_SCHEMA_VERSION ? [] : [issue('unsupported-schema')];
  if (!Array.isArray(inputs)) errors.push(issue('entries-not-array'));
  else if (inputs.length === 0) errors.push(issue('entries-empty'));
  else if (inputs.length > MAX_IMPORT_ENTRIES) errors.push(issue('too-many-entries'));
  return errors;
}

/** An input without an id updates the stored product that has its SKU. */
function draftFor({ entries, generateId }: ProductStoreParts, input: unknown, time: string): ProductKnowledgeEntry {
  const fields = productInputFields(input);
  const requestedId = optionalText(fields.id, '商品编号', 80);
  const sameSku = entries.bySku(readSku(fields.sku));
  // An id in the input wins, then that of the product with the same SKU, then a new one. `||` lets
  // an empty id fall through to the next choice.
  const id = requestedId || sameSku?.id || generateId();
  // With a requested id that differs from the SKU's holder, the base is the product stored under
  // that id, if there is one. Whether the SKU is free is left to `planEntries`.
  return nextDraft(input, id, id === sameSku?.id ? sameSku : entries.byId(id), time);
}

/**
 * Each input has its own `try`, so a bad one becomes an error with its index and the rest are
 * still checked. The operator sees all faults in one preflight.
 */
function planEntries(parts: ProductStoreParts, inputs: readonly unknown[]): Findings {
  const findings: Findings = { entries: [], errors: [], warnings: [] };
  const ids = new Set<string>();
  const skuKeys = new Set<string>();
  // Read once, so that all drafts of the plan carry the same time.
  const time = parts.timestamp();
  for (const [index, input] of inputs.entries()) {
    try {
      const entry = draftFor(parts, input, time);
      if (ids.has(entry.id)) throw new Error('同一批次内商品编号重复');
      if (skuKeys.has(normalizeKey(entry.sku))) throw new Error('同一批次内商品 SKU 重复');
      if (parts.entries.skuHeldByAnother(entry)) throw new Error(SKU_TAKEN);
      // Id and SKU are recorded only after all three checks have passed. A refused input therefore
      // does not make a later one with the same id or SKU count as a repeat.
      ids.add(entry.id);
      skuKeys.add(normalizeKey(entry.sku));
      findings.entries.push(entry);

      // Read from the raw input, because the entry is a draft already and no longer shows that an
      // approval was claimed.
      const { status, approved } = asRecord(input);
      if (status === 'approved' || approved === true) findings.warnings.push(issue('approval-downgraded', index));
      if (entry.price || entry.inventory) findings.warnings.push(issue('dynamic-source-not-connected', index));
    } catch (error) {
      // The text is cut to 300 characters, as a message may quote the input.
      findings.errors.push({ index, code: 'invalid-entry', message: errorMessage(error).slice(0, 300) });
    }
  }
  return findings;
}

/**
 * `entryCount` counts the entries that passed, not the inputs. With one good input out of five it
 * is 1, and `ok` is false.
 */
function planOf({ database }: ProductStoreParts, { entries, errors, warnings }: Findings): ProductImportPlan {
  const baseRevision = readRevision(database);
  const ok = errors.length === 0;
  const fingerprint = ok ? planFingerprint(baseRevision, entries) : '';
  return { kind: PLAN_KIND, ok, baseRevision, entryCount: entries.length, entries, errors, warnings, fingerprint };
}

/** Takes a payload, a bare list of products, or the JSON text of either. Bad content is reported in the plan. */
export function preflightImport(parts: ProductStoreParts, input: unknown): ProductImportPlan {
  const read = readPayload(input);
  // An unreadable input still yields a plan, with `ok` false and one error, so callers have one
  // shape to handle.
  if ('refusal' in read) return planOf(parts, { entries: [], errors: [read.refusal], warnings: [] });

  // A bare list cannot state a version, so it is given the supported one and passes the version
  // check.
  const { schemaVersion, entries: inputs } = Array.isArray(read.payload)
    ? { schemaVersion: PRODUCT_IMPORT_SCHEMA_VERSION, entries: read.payload }
    : asRecord(read.payload);
  const errors = envelopeErrors(schemaVersion, inputs);
  // A fault in the envelope stops the work before any product is looked at, so 501 products give
  // one issue and not hundreds.
  const findings =
    errors.length === 0 && Array.isArray(inputs) ? planEntries(parts, inputs) : { entries: [], errors, warnings: [] };
  return { ...planOf(parts, findings), approvalPolicy: APPROVAL_POLICY, actualDynamicSourceConnected: false };
}
