// Verifies the installed programs against the manifest before every use. Nothing is remembered between two checks.
import { open, readdir, readFile, realpath, stat } from 'node:fs/promises';
import { dirname, isAbsolute, join, posix, resolve, sep } from 'node:path';
import { digestFile } from '../../base/digest.ts';
import { asRecord, isPlainRecord, recordOf } from '../../shared/values.ts';
import { asFailure, failure } from './failures.ts';
import { DOWNLOADS, isPinned, type LocalAiManifest, type OcrFiles, type PinnedFile } from './manifest.ts';

export const RECEIPT_FILE = 'install-receipt.json';
const MAX_RECEIPT_BYTES = 65_536;

/** The real paths that each program needs. */
interface VerifiedFiles {
  readonly ocr: OcrFiles;
  readonly llama: { readonly exe: string; readonly model: string };
}

function invalidUnless(holds: boolean): void {
  if (!holds) throw failure('RUNTIME_INVALID');
}

/** What the set-up script writes when it has installed everything. */
export function receiptFor(manifest: LocalAiManifest) {
  const assets = recordOf(DOWNLOADS, (download) => manifest[download].sha256);
  // The layout is spread, so its model, llama and ocr fields stand at the top level of the
  // receipt, beside the version and the digests.
  return { runtimeVersion: manifest.runtimeVersion, assets, ...manifest.layout };
}

/** Further fields of `found` do not count. */
function agrees(found: unknown, expected: unknown): boolean {
  // Anything but a plain record is compared strictly, and records are walked by the expected keys,
  // so a missing field fails as undefined.
  if (!isPlainRecord(expected)) return found === expected;
  return Object.entries(expected).every(([key, value]) => agrees(asRecord(found)[key], value));
}

async function verifyReceipt(root: string, manifest: LocalAiManifest): Promise<void> {
  const path = join(root, RECEIPT_FILE);
  // The size is checked first, so a huge file is never read or parsed. A receipt that is missing
  // or is not JSON throws an error without a code, which runtimeFiles turns into RUNTIME_MISSING.
  invalidUnless((await stat(path)).size <= MAX_RECEIPT_BYTES);
  invalidUnless(agrees(JSON.parse(await readFile(path, 'utf8')), receiptFor(manifest)));
}

/** Returns the real path of a regular file below `root` that is reached through no link. */
async function insideFile(root: string, relativePath: string): Promise<string> {
  invalidUnless(!isAbsolute(relativePath));
  const path = resolve(root, relativePath);
  const real = await realpath(path);
  // The separator keeps a neighbour such as "ai-old" from counting as inside "ai". A link on the
  // way makes the real path differ from the resolved one; letter case is ignored because the disk
  // may spell a name differently from the manifest. This works only when `root` is a real path
  // itself.
  invalidUnless(real.startsWith(root + sep) && real.toLowerCase() === path.toLowerCase());
  invalidUnless((await stat(real)).isFile());
  return real;
}

async function verifyFile(root: string, pinned: PinnedFile, signal?: AbortSignal): Promise<string> {
  const path = await insideFile(root, pinned.path);
  const file = await open(path);
  try {
    // Both looks and the digest use the same open handle, so they concern one file even if its
    // path is replaced meanwhile. Big integers keep the times exact to the nanosecond.
    const before = await file.stat({ bigint: true });
    // A wrong size is found at once and spares the hashing of a large file.
    invalidUnless(Number(before.size) === pinned.bytes);
    invalidUnless((await digestFile(file, signal)).sha256 === pinned.sha256);
    const after = await file.stat({ bigint: true });
    // A write during the hashing would leave the digest describing a mixture, so size and both
    // times must be unchanged.
    invalidUnless(after.size === before.size && after.mtimeNs === before.mtimeNs && after.ctimeNs === before.ctimeNs);
    return path;
  } finally {
    await file.close();
  }
}

/** Windows loads a library from a program's own folder before any other, so no unknown one may lie there. */
async function verifyNoOtherLibrary(exe: string, pinned: readonly PinnedFile[]): Promise<void> {
  // Names are compared in lower case, so "ggml.DLL" is recognized as a library too.
  const known = new Set(pinned.map(({ path }) => posix.basename(path).toLowerCase()));
  const names = (await readdir(dirname(exe))).map((name) => name.toLowerCase());
  invalidUnless(names.every((name) => !name.endsWith('.dll') || known.has(name)));
}

async function verify(manifest: LocalAiManifest, root: string, mode: keyof VerifiedFiles, signal?: AbortSignal) {
  const { layout } = manifest;
  await verifyReceipt(root, manifest);
  const pinned = manifest.runtimeFiles.filter(({ component }) => component === mode);
  for (const file of pinned) await verifyFile(root, file, signal);
  const exe = await insideFile(root, layout[mode].exe);
  await verifyNoOtherLibrary(exe, pinned);
  if (mode === 'llama')
    return { exe, model: await verifyFile(root, { ...manifest.model, path: layout.model }, signal) };
  const paths = Object.entries(layout.ocr).map(async ([key, path]) => [key, await insideFile(root, path)]);
  return Object.fromEntries(await Promise.all(paths));
}

export async function runtimeFiles<Mode extends keyof VerifiedFiles>(
  manifest: LocalAiManifest,
  runtimeDir: string | undefined,
  mode: Mode,
  signal?: AbortSignal,
): Promise<VerifiedFiles[Mode]> {
  // An unpinned manifest is treated like a missing runtime, before the disk is touched.
  if (!isPinned(manifest) || !runtimeDir || !isAbsolute(runtimeDir)) throw failure('RUNTIME_MISSING');
  try {
    // The runtime folder itself may be reached through a link, since it is resolved here; links
    // below it are refused.
    return await verify(manifest, await realpath(runtimeDir), mode, signal);
  } catch (error) {
    // Coded failures such as RUNTIME_INVALID pass unchanged, while a plain file error, such as for
    // a file that does not exist, means that the runtime is missing.
    throw asFailure(error, 'RUNTIME_MISSING');
  }
}
