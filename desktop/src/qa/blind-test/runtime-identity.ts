// Finds out which sources and which code are running, with the repository's own scripts. No bundle holds those.
import { spawnSync } from 'node:child_process';
import { createRequire } from 'node:module';
import { join } from 'node:path';
import type { RuntimeArtifactBinding, SourceFreezeSummary } from './freeze-input.ts';

export interface SourceInventory {
  readonly gitHead: string;
  readonly fileCount: number;
  readonly inventorySha256: string;
}

/**
 * Only a promise to the compiler: the scripts are loaded at run time, so a changed export there
 * shows up as a failing call and not as a type error.
 */
interface IdentityScripts {
  'write-source-freeze-manifest': { collectSourceInventory(repositoryRoot: string): SourceInventory };
  'runtime-source-binding': { collectRuntimeArtifactBinding(repositoryRoot: string): RuntimeArtifactBinding };
}

function script<Name extends keyof IdentityScripts>(repositoryRoot: string, name: Name): IdentityScripts[Name] {
  // Resolves from the repository's `package.json`, so the relative path does not depend on where
  // this module itself lies or was bundled to.
  return createRequire(join(repositoryRoot, 'package.json'))(`./desktop/scripts/${name}.ts`);
}

function isWorktreeClean(cwd: string): boolean {
  // A listing above 16 MiB sets `error`, which is thrown below and not taken for a short list.
  const options = { cwd, encoding: 'utf8', windowsHide: true, maxBuffer: 16 * 1024 * 1024 } as const;
  // The explicit option lists untracked files even where the user's Git settings hide them.
  const { error, status, stdout } = spawnSync('git', ['status', '--porcelain=v1', '--untracked-files=all'], options);
  // A `git` that cannot start gives `error`, and one killed by a signal gives the status `null`.
  // Both throw, since empty output would otherwise read as a clean tree.
  if (error || status !== 0) throw new Error('无法确认 H1 盲测冻结时的 Git 工作区状态');
  // One line such as `?? notes.txt` is enough for `false`. Files that Git ignores are not listed
  // and do not count.
  return stdout.trim() === '';
}

/** Synchronous on purpose: no request can change the session between this reading and the freeze. */
export function collectBlindTestRuntimeIdentity(root: string) {
  const inventory = script(root, 'write-source-freeze-manifest').collectSourceInventory(root);
  const sourceFreezeSummary: SourceFreezeSummary = {
    gitHead: inventory.gitHead,
    fileCount: inventory.fileCount,
    sourceInventorySha256: inventory.inventorySha256,
    gitWorktreeClean: isWorktreeClean(root),
  };
  const runtimeArtifactBinding = script(root, 'runtime-source-binding').collectRuntimeArtifactBinding(root);
  return { sourceFreezeSummary, runtimeArtifactBinding };
}
