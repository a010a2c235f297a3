// Makes the export's text over many turns of the event loop, because an export is allowed during a live session.
import { setImmediate as nextTurn } from 'node:timers/promises';
import { exportSteps, type ExportedStore, type ProductExportFile } from '../store/export-steps.ts';

/** Returns null when the store changed meanwhile. */
async function tryReadExport(store: ExportedStore, now: () => number): Promise<ProductExportFile | null> {
  const { revision } = store;
  const steps = exportSteps(store, new Date(now()).toISOString(), { includeVersions: true, includeAudit: true });
  while (store.revision === revision) {
    const step = steps.next();
    if (step.done) return step.value;
    await nextTurn();
  }
  return null;
}

/** The text of `JSON.stringify(value, null, 2)`, with a piece for each value that lies `depth` levels down. */
function* jsonPieces(value: unknown, depth: number, lineStart = '\n'): Generator<string> {
  const members = depth > 0 && typeof value === 'object' && value !== null ? Object.entries(value) : [];
  if (members.length === 0) return yield JSON.stringify(value, null, 2).replaceAll('\n', lineStart);
  const isList = Array.isArray(value);
  let separator = isList ? '[' : '{';
  for (const [name, member] of members) {
    yield `${separator}${lineStart}  ${isList ? '' : `${JSON.stringify(name)}: `}`;
    yield* jsonPieces(member, depth - 1, `${lineStart}  `);
    separator = ',';
  }
  yield `${lineStart}${isList ? ']' : '}'}`;
}

function* fileText(file: ProductExportFile): Generator<string> {
  yield* jsonPieces(file, 2);
  yield '\n';
}

/** Each piece is made when the one before it has been written, so the whole text is never in memory. */
export async function buildExportFile(
  store: ExportedStore,
  now: () => number,
): Promise<{ pieces: Iterable<string>; entryCount: number }> {
  let file: ProductExportFile | null = null;
  while (!file) file = await tryReadExport(store, now);
  return { pieces: fileText(file), entryCount: file.entries.length };
}
