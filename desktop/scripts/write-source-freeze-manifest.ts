// The inventory of the source tree for the blind test. Run by hand, it prints the digest that the test is started with.
// The host loads this file with `require`, so nothing that it imports may have a top-level `await`.
import { execFileSync } from 'node:child_process';
import { lstatSync, readFileSync, readlinkSync } from 'node:fs';
import { join } from 'node:path';
import { sha256Digest } from '../src/base/digest.ts';
import type { SourceInventory } from '../src/qa/blind-test/runtime-identity.ts';
import { sourceInventoryDigest, type SourceInventoryEntry } from '../src/qa/source-inventory-digest.ts';
import { repositoryRoot } from './repository.ts';

function git(cwd: string, ...args: string[]): string {
  return execFileSync('git', args, { cwd, encoding: 'utf8', stdio: 'pipe', windowsHide: true, maxBuffer: Infinity });
}

/** A link counts with the path that it holds, as it does for git. */
export function inventoryEntry(root: string, path: string): Required<SourceInventoryEntry> {
  const file = join(root, path);
  const entry = lstatSync(file, { throwIfNoEntry: false });
  if (!entry) return { path, deleted: true, sha256: '', bytes: 0 };
  const content = entry.isSymbolicLink() ? readlinkSync(file, 'buffer') : readFileSync(file);
  return { path, deleted: false, sha256: sha256Digest(content), bytes: content.length };
}

/** Covers the tracked files, and the untracked ones that are not ignored. */
export function collectSourceInventory(root: string): SourceInventory {
  const listed = git(root, 'ls-files', '-z', '--cached', '--others', '--exclude-standard').split('\0');
  const entries = [...new Set(listed.filter(Boolean))].sort().map((path) => inventoryEntry(root, path));
  const gitHead = git(root, 'rev-parse', 'HEAD').trim();
  return { gitHead, fileCount: entries.length, inventorySha256: sourceInventoryDigest(entries) };
}

// Not `import.meta.main`, which is false when setup.js runs the script in its own process.
if (process.argv[1] === import.meta.filename) console.log(collectSourceInventory(repositoryRoot).inventorySha256);
