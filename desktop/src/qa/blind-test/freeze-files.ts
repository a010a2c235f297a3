// A freeze on disk: a directory with the evidence and its digest, which appears complete and is never changed again.
import { randomBytes } from 'node:crypto';
import fs from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';
import { sha256Digest } from '../../base/digest.ts';
import { fsyncDirectoryBestEffort, jsonText } from '../../base/durable-json.ts';
import { whileHeld } from '../../base/held-files.ts';
import { deepFreeze } from '../../shared/values.ts';
import type { BlindTestFreezeEvidence } from './blind-test-freeze.ts';
import { inspectBlindTestFreezeEvidence } from './freeze-evidence.ts';
import { assertExistingRealDirectory, assertNoLinkedAncestors } from './safe-root.ts';

/**
 * Sorting puts this name before the digest's, since "j" comes before "s". The listing check in
 * `verifyBlindTestFreezeEvidence` relies on that order.
 */
const EVIDENCE_FILE = 'freeze.json';
const DIGEST_FILE = 'freeze.sha256';
/**
 * With `wx` the write fails if the path exists, even as a link, so nothing is overwritten. `flush`
 * puts the content on disk before the file is closed.
 */
const NEW_PRIVATE_FILE = { flag: 'wx', mode: 0o600, flush: true };

interface FreezePlace {
  readonly safeRoot: string;
  readonly outputDirectory: string;
}

/** In the form that `sha256sum -c` reads. */
const digestLine = (sha256: string) => `${sha256}  ${EVIDENCE_FILE}\n`;

/** Returns the absolute path. Its parent lies in the safe root or is it, so the directory itself lies strictly inside. */
function checkedDirectory({ safeRoot, outputDirectory }: FreezePlace): string {
  // Only the parent goes through the link check, because the directory itself must not exist yet
  // when a freeze is written. The verifying side checks the directory as well.
  const directory = resolve(outputDirectory);
  assertNoLinkedAncestors(safeRoot, dirname(directory));
  return directory;
}

function refuseExisting(directory: string): void {
  // `lstatSync` does not follow links, so even a dangling link under this name counts as existing.
  if (fs.lstatSync(directory, { throwIfNoEntry: false })) throw new Error('冻结输出目录已存在，拒绝覆盖');
}

function removeBestEffort(path: string): void {
  try {
    // With `force` a missing path is no error. That is the normal case for the temporary
    // directory, which after a successful write has already been renamed.
    fs.rmSync(path, { recursive: true, force: true });
  } catch {
    // The caller needs the outcome of the write, and a leftover cannot pass for a freeze.
  }
}

export function writeBlindTestFreezeEvidence(request: FreezePlace & { readonly evidence: BlindTestFreezeEvidence }) {
  inspectBlindTestFreezeEvidence(request.evidence);
  const outputDirectory = checkedDirectory(request);
  refuseExisting(outputDirectory);
  // Siblings in the same parent, so the later rename does not cross file systems. For `out/run-1`
  // the lock is `out/.run-1.blind-freeze.lock`.
  const beside = (ending: string) => join(dirname(outputDirectory), `.${basename(outputDirectory)}.${ending}`);
  const lock = beside('blind-freeze.lock');
  const temporary = beside(`tmp-${process.pid}-${randomBytes(12).toString('hex')}`);
  // The digest is taken from the very string that is written, so both files describe the same
  // bytes.
  const text = jsonText(request.evidence);
  const sha256 = sha256Digest(text);

  // Outside the `try`: another writer's lock must stay.
  fs.writeFileSync(lock, '', NEW_PRIVATE_FILE);
  try {
    // Looked at again under the lock: another writer may have finished between the first look and
    // the creation of the lock.
    refuseExisting(outputDirectory);
    fs.mkdirSync(temporary);
    fs.writeFileSync(join(temporary, EVIDENCE_FILE), text, NEW_PRIVATE_FILE);
    fs.writeFileSync(join(temporary, DIGEST_FILE), digestLine(sha256), NEW_PRIVATE_FILE);
    fsyncDirectoryBestEffort(temporary);
    // The rename makes both files appear together under the final name. Until then a reader finds
    // no directory there, not half a freeze.
    whileHeld(outputDirectory, () => fs.renameSync(temporary, outputDirectory));
    fsyncDirectoryBestEffort(request.safeRoot);
  } finally {
    removeBestEffort(lock);
    removeBestEffort(temporary);
  }
  const evidencePath = join(outputDirectory, EVIDENCE_FILE);
  return { outputDirectory, evidencePath, digestPath: join(outputDirectory, DIGEST_FILE), sha256 };
}

export function verifyBlindTestFreezeEvidence(place: FreezePlace) {
  const outputDirectory = assertExistingRealDirectory(checkedDirectory(place), '冻结输出目录');
  // A file name cannot contain "/", so the joined list matches only if exactly these two entries
  // exist. An extra hidden file fails too.
  if (fs.readdirSync(outputDirectory).sort().join('/') !== `${EVIDENCE_FILE}/${DIGEST_FILE}`)
    throw new Error('冻结目录必须且只能包含 freeze.json 与 freeze.sha256');
  function read(name: string): string {
    const path = join(outputDirectory, name);
    // `lstatSync` reports a link as a link, so a link to a regular file is refused.
    if (!fs.lstatSync(path).isFile()) throw new Error(`冻结文件 ${name} 必须是普通文件`);
    return whileHeld(path, () => fs.readFileSync(path, 'utf8'));
  }

  const text = read(EVIDENCE_FILE);
  const sha256 = sha256Digest(text);
  // Compares the whole line, so a different file name, spacing or line ending is refused just like
  // a different digest.
  if (read(DIGEST_FILE) !== digestLine(sha256)) throw new Error('freeze.sha256 与 freeze.json 不匹配');
  const evidence = JSON.parse(text) as BlindTestFreezeEvidence;
  inspectBlindTestFreezeEvidence(evidence);
  // Parsing hides extra white space and repeated keys. Writing the parsed value again and
  // comparing the texts exposes them, even when the digest matches the file.
  if (jsonText(evidence) !== text) throw new Error('freeze.json 不是规范化冻结文件');
  return { ok: true, evidence: deepFreeze(evidence), sha256, outputDirectory };
}
