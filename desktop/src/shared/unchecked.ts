// A value that should have a known shape but comes from outside: the compiler knows its field names and nothing else.
import { isPlainRecord } from './values.ts';

type KeyOfAny<Shape> = Shape extends unknown ? keyof Shape : never;
type FieldOfAny<Shape, Key> = Shape extends unknown ? (Key extends keyof Shape ? Shape[Key] : never) : never;

/** For a union of records: the fields of all its members. */
type UncheckedFields<Shape> = { readonly [Key in KeyOfAny<Shape>]?: Unchecked<FieldOfAny<Shape, Key>> };

type RecordsOf<Shape> = Exclude<Extract<Shape, object>, readonly unknown[] | ArrayBufferView | ArrayBuffer>;

/**
 * A record keeps its field names, at every depth; everything else is `unknown`. The sender may have put anything in
 * the record's place, so read one field with `request?.id`, and several with `fieldsOf(request)`.
 */
export type Unchecked<Shape> = [KeyOfAny<RecordsOf<Shape>>] extends [never]
  ? unknown
  : UncheckedFields<RecordsOf<Shape>> | null | undefined;

/** The fields of an unchecked record. What is no record (null, a text, a list) has none. */
export function fieldsOf<Fields extends object>(value: Fields | null | undefined): Partial<Fields> {
  return isPlainRecord(value) ? value : {};
}
