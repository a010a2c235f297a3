// Finds what looks like a credential in a product or an import file, by a field's name or by a text.

const CREDENTIAL_TEXT =
  /\bBearer\s+[\w.~+/-]|(?:(?:api|access|private)[_ -]?key|access[_ -]?token|client[_ -]?secret|password|authorization|cookie)\s*[:=]\s*\S/i;
const CREDENTIAL_NAME =
  /(?:api|access|private).?key|access.?token|session.?id|secret|password|authorization|bearer|cookie/is;

export const isCredentialText = (text: string) => CREDENTIAL_TEXT.test(text);

interface Place {
  readonly value: unknown;
  readonly name: string;
  readonly parent: Place | null;
}

export interface SecretFinding {
  readonly by: 'name' | 'text';
  /** The field names and list positions that lead to it. */
  readonly path: readonly string[];
}

function pathTo(place: Place): string[] {
  const names: string[] = [];
  for (let step = place; step.parent; step = step.parent) names.push(step.name);
  return names.reverse();
}

/**
 * Returns the first finding in reading order. `isData` exempts a name that is a value rather than a field's name.
 * The walk keeps its own stack, because a file may be nested deeper than the call stack allows.
 */
export function findSecretMaterial(
  root: unknown,
  isData: (owner: unknown, name: string) => boolean = () => false,
): SecretFinding | null {
  const visited = new Set<object>();
  const waiting: Place[] = [{ value: root, name: '', parent: null }];
  for (let place = waiting.pop(); place; place = waiting.pop()) {
    const { value, name, parent } = place;
    if (CREDENTIAL_NAME.test(name) && !isData(parent?.value, name)) return { by: 'name', path: pathTo(place) };
    if (typeof value === 'string' && isCredentialText(value)) return { by: 'text', path: pathTo(place) };
    if (typeof value !== 'object' || value === null || visited.has(value)) continue;
    visited.add(value);
    for (const key of Object.keys(value).reverse())
      waiting.push({ value: Reflect.get(value, key), name: key, parent: place });
  }
  return null;
}

export function containsSecretMaterial(value: unknown): boolean {
  return findSecretMaterial(value) !== null;
}

export function assertNoSecretMaterial(value: unknown, label = '商品知识'): void {
  if (containsSecretMaterial(value)) throw new Error(`${label}不能包含密钥、令牌、密码或会话凭证`);
}
