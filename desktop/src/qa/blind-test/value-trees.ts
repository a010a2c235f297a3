// Guards the values that enter a freeze only as a digest: plain JSON of a bounded size, without secrets.
import { containsForbiddenSecretFields } from '../../base/secret-fields.ts';
import { canonicalJson } from '../canonical-json.ts';
import { storedMember } from './field-checks.ts';

const MAX_DEPTH = 32;
const MAX_VISITS = 100_000;
const MAX_CANONICAL_BYTES = 4 * 1024 * 1024;

/** `sampleFields` are lower-case names that no record in the tree may have. */
function inspectJsonValue(root: unknown, rootLabel: string, sampleFields: readonly string[]): void {
  // Counts objects and arrays over the whole tree. Plain values return before the count, so a long
  // list of numbers is limited only by its bytes.
  let visits = 0;
  function inspect(value: unknown, label: string, ancestors: readonly object[]): void {
    // The root has no ancestors, so a value with 32 of them still passes and one with 33 is
    // refused, plain values included.
    if (ancestors.length > MAX_DEPTH) throw new Error(`${label} 嵌套过深`);
    // `Number.isFinite` is false for whatever is not a number, so the next line meets only NaN and
    // the infinities.
    if (value === null || typeof value === 'string' || typeof value === 'boolean' || Number.isFinite(value)) return;
    if (typeof value === 'number') throw new Error(`${label} 包含非有限数字`);
    if (typeof value !== 'object') throw new Error(`${label} 只允许 JSON 值`);
    // Looks only along the path from the root. The same object in two branches is allowed, but is
    // walked and counted twice.
    if (ancestors.includes(value)) throw new Error(`${label} 不允许循环引用`);
    if (++visits > MAX_VISITS) throw new Error(`${label} 过大`);
    // SQLite's rows have no prototype.
    if (![Object.prototype, Array.prototype, null].includes(Object.getPrototypeOf(value)))
      throw new Error(`${label} 只允许普通对象或数组`);
    const lineage = [...ancestors, value];
    for (const key of Object.keys(value)) {
      const member = storedMember(value, key, label);
      if (sampleFields.includes(key.toLowerCase())) throw new Error(`${label}.${key} 是禁止进入冻结输入的样本字段`);
      inspect(member, `${label}.${key}`, lineage);
    }
  }
  inspect(root, rootLabel, []);
}

/**
 * The walk has to come first. It proves the tree finite and of limited depth, whereas
 * `canonicalJson` would recurse without end on a cycle. The size is measured in UTF-8 bytes of the
 * canonical text.
 */
export function assertSafeHashedInput(value: unknown, label: string, sampleFields: readonly string[] = []): void {
  inspectJsonValue(value, label, sampleFields);
  if (containsForbiddenSecretFields(value)) throw new Error(`${label} 包含禁止的凭据字段`);
  if (Buffer.byteLength(canonicalJson(value)) > MAX_CANONICAL_BYTES) throw new Error(`${label} 超过 4 MiB 冻结上限`);
}
