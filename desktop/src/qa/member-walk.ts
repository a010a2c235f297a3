// Visits every member of a value, depth first and in stored order. Each caller has its own names and path notation.

interface Member {
  readonly key: string;
  readonly value: unknown;
  readonly path: string;
}

type PathOf = (parentPath: string, key: string, inList: boolean) => string;

const dottedPath: PathOf = (parentPath, key) => `${parentPath}.${key}`;

/** Keeps a stack of its own, so that deep nesting cannot overflow. A caller that may meet a cycle must stop at it. */
export function* walkMembers(root: unknown, pathOf = dottedPath): Generator<Member> {
  const waiting: Member[] = [];
  function addMembersOf(parent: unknown, parentPath: string): void {
    if (typeof parent !== 'object' || parent === null) return;
    const inList = Array.isArray(parent);
    for (const [key, value] of Object.entries(parent).reverse())
      waiting.push({ key, value, path: pathOf(parentPath, key, inList) });
  }

  addMembersOf(root, '$');
  for (let member = waiting.pop(); member; member = waiting.pop()) {
    yield member;
    addMembersOf(member.value, member.path);
  }
}
