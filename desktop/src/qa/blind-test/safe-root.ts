// The one folder into which freezes are written. No link may lead out of it, or into it.
import { lstatSync, mkdirSync, realpathSync } from 'node:fs';
import { join, relative, resolve, sep } from 'node:path';
import { errorCode } from '../../shared/errors.ts';
import { isSameOrInside } from '../modes/packaged-smoke-user-data.ts';

interface Refusals {
  readonly missing: string;
  readonly link: string;
  readonly alias: string;
}

const ANCESTOR_REFUSALS: Refusals = {
  missing: '输出目录的父目录必须预先存在',
  link: '输出目录祖先不允许链接',
  alias: '输出目录祖先不允许链接或路径别名',
};

/**
 * The order matters: a missing entry must be told apart before its type is read, and
 * `realpathSync` would throw an error of its own for it.
 */
function realDirectory(path: string, refusals: Refusals): string {
  const directory = resolve(path);
  const entry = lstatSync(directory, { throwIfNoEntry: false });
  if (!entry) throw new Error(refusals.missing);
  // A link is no directory to `lstatSync`, even if it points to one, so it ends here along with
  // plain files.
  if (!entry.isDirectory()) throw new Error(refusals.link);
  // Catches what the entry itself does not show: a link higher up in the path, or another spelling
  // of the same directory.
  if (realpathSync.native(directory) !== directory) throw new Error(refusals.alias);
  return directory;
}

/** Returns the absolute path. */
export function assertExistingRealDirectory(path: string, label: string): string {
  return realDirectory(path, {
    missing: `${label} 不存在`,
    link: `${label} 必须是非链接目录`,
    alias: `${label} 不允许链接或路径别名`,
  });
}

export function assertNoLinkedAncestors(safeRoot: string, directory: string): void {
  let level = assertExistingRealDirectory(safeRoot, 'safeRoot');
  // Must come before the loop: for a path outside the root, `relative` would yield ".." steps and
  // the loop would climb out.
  if (!isSameOrInside(level, directory)) throw new Error('输出路径逃逸 safeRoot');
  // Goes down one level at a time: for `a/b` it checks `a`, then `a/b`. If the directory is the
  // root itself, the only name is empty and the root is just checked again.
  for (const name of relative(level, directory).split(sep)) level = realDirectory(join(level, name), ANCESTOR_REFUSALS);
}

export function prepareBlindTestSafeRoot(repositoryRoot: string): string {
  const root = assertExistingRealDirectory(repositoryRoot, 'repositoryRoot');
  const safeRoot = join(assertExistingRealDirectory(join(root, 'desktop'), 'desktopRoot'), 'test-results');
  try {
    mkdirSync(safeRoot, { mode: 0o700 });
  } catch (error) {
    // `EEXIST` also comes up when a file or a link has the name, so the check below decides
    // whether it is usable. The mode applies only to a newly made folder.
    if (errorCode(error) !== 'EEXIST') throw error;
  }
  return assertExistingRealDirectory(safeRoot, 'H1 test-results');
}
