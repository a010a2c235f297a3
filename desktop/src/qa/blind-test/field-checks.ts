// Checks for the fields of a freeze. Each names the field in its refusal, and returns the value in its stored form.
import { PROVIDERS, type ProviderId } from '../../shared/providers/provider-types.ts';
import { isCount, isOneOf, isPlainRecord, recordOf, type PlainRecord } from '../../shared/values.ts';

type Check<Value> = (value: unknown, label: string) => Value;

/** A getter could give one value to the check and another to the digest. */
export function storedMember(holder: object, key: string, label: string): unknown {
  const descriptor = Object.getOwnPropertyDescriptor(holder, key)!;
  if (!('value' in descriptor)) throw new Error(`${label}.${key} 不允许访问器属性`);
  return descriptor.value;
}

/** Returns a copy whose members stand in ascending order. */
export function assertExactKeys(value: unknown, keys: readonly string[], label: string): PlainRecord {
  if (!isPlainRecord(value)) throw new Error(`${label} 必须是普通对象`);
  const expected = keys.toSorted();
  const given = Object.keys(value).sort();
  if (given.length !== expected.length || given.some((key, index) => key !== expected[index]))
    throw new Error(`${label} 字段必须精确为：${expected.join(', ')}`);
  return recordOf(expected, (key) => storedMember(value, key, label));
}

/** A record of exactly these fields, checked and returned in the table's order. */
export function exactRecord<Shape>(fields: { readonly [Key in keyof Shape]: Check<Shape[Key]> }): Check<Shape> {
  const checks = Object.entries<Check<unknown>>(fields);
  return (value, label) => {
    const record = assertExactKeys(value, Object.keys(fields), label);
    return Object.fromEntries(checks.map(([key, check]) => [key, check(record[key], `${label}.${key}`)])) as Shape;
  };
}

export function boundedText(limit: number): Check<string> {
  return (value, label) => {
    if (typeof value !== 'string') throw new Error(`${label} 必须是字符串`);
    const text = value.normalize('NFKC').trim();
    if (!text || text.length > limit) throw new Error(`${label} 长度无效`);
    return text;
  };
}

export const isHex = (value: unknown, length: number) =>
  typeof value === 'string' && value.length === length && /^[0-9a-f]*$/.test(value);

export function hexText(length: number): Check<string> {
  return (value, label) => {
    const text = boundedText(length)(value, label);
    if (!isHex(text, length)) throw new Error(`${label} 格式无效`);
    return text;
  };
}

export function choiceOf<const Choice>(choices: readonly Choice[], limit: number, ending: string): Check<Choice> {
  return (value, label) => {
    const text = boundedText(limit)(value, label);
    if (!isOneOf(text, choices)) throw new Error(`${label} ${ending}`);
    return text;
  };
}

export const normalizeProvider: Check<ProviderId> = choiceOf(PROVIDERS, 40, '不是受支持的语音翻译服务');

export function safeCount(value: unknown, label: string): number {
  if (!isCount(value)) throw new Error(`${label} 必须是非负安全整数`);
  return value;
}

export function strictFlag(value: unknown, label: string, ending = '必须是布尔值'): boolean {
  if (typeof value !== 'boolean') throw new Error(`${label} ${ending}`);
  return value;
}
