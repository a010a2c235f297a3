// The program's files as a step of the release check. It starts nothing.
import { existsSync, mkdtempDisposableSync, readdirSync, readFileSync, statSync } from 'node:fs';
import { createRequire } from 'node:module';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import { LOCAL_AI_SETUP_FOLDER, READER_FOLDER } from '../packaging/document-reader.ts';
import { inInstallerTools } from '../packaging/installer.ts';
import { bundleInjectedHost, writeResources } from '../packaging/single-executable.ts';
import { NOTICES_FILE } from '../packaging/third-party-notices.ts';
import { buildWindowsFolder } from '../packaging/windows-folder.ts';
import { isWindowsProgram, type RunnableStep } from './run-steps.ts';
import { contentProblems } from './shipped-content.ts';

/**
 * Ties a fresh build to one packed program. `differences` walks it both ways: each fresh file must
 * lie at `placeOf(file)`, and each file found in `folders` must be such a place or one of
 * `others`.
 */
interface Package {
  /** The folders that hold nothing else, but for the files in `others`. */
  readonly folders: readonly string[];
  readonly others?: readonly string[];
  /** Where a file of a fresh build lies in the program. */
  readonly placeOf: (file: string) => string;
}

/**
 * Paths come back relative to `folder`, at any depth, with directories dropped. A folder that does
 * not exist throws here and so fails the step.
 */
const filesIn = (folder: string) =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' }).filter((file) => statSync(join(folder, file)).isFile());

/**
 * A missing `other` counts as a difference, but `one` must exist, or `statSync` throws. The sizes
 * are compared first, so files of unequal length are never read.
 */
const isSameFile = (one: string, other: string) =>
  existsSync(other) && statSync(one).size === statSync(other).size && readFileSync(one).equals(readFileSync(other));

/** `fresh` is a build of the same source. Returns one line for each difference. */
function differences(fresh: string, { folders, others = [], placeOf }: Package): string[] {
  const files = filesIn(fresh);
  // Holds paths in the program, not in the fresh build. They match the paths tested below as plain
  // text, so `placeOf`, `folders` and `others` must all start from the same folder strings.
  const known = new Set([...files.map(placeOf), ...others]);
  const unknown = folders.flatMap((folder) =>
    filesIn(folder)
      .map((file) => join(folder, file))
      .filter((path) => !known.has(path)),
  );
  return [
    ...files
      .filter((file) => !isSameFile(join(fresh, file), placeOf(file)))
      .map((file) => `damaged, or from another source: ${file}`),
    ...unknown.map((path) => `not from this source: ${path}`),
  ];
}

function unpack(packed: string, folder: string): void {
  // Loaded at the call and not at the top, so the check of a Linux program, which never unpacks,
  // does not need this package.
  const { extractAll } = createRequire(import.meta.url)(inInstallerTools('@electron/asar'));
  try {
    extractAll(packed, folder);
  } catch {
    // Its error has ten lines for each file.
    throw new Error(`missing or damaged: ${packed}`);
  }
}

async function windowsProblems(executable: string, fresh: string, archive: string): Promise<string[]> {
  const resources = join(dirname(executable), 'resources');
  const packed = join(resources, 'app.asar');
  unpack(packed, archive);
  await buildWindowsFolder(fresh);
  // The parts of the build that lie outside the archive. `start` is a path in the fresh build,
  // `place` its counterpart in the program.
  const beside: [start: string, place: string][] = [
    [READER_FOLDER, join(resources, 'app.asar.unpacked', READER_FOLDER)],
    [join('desktop', 'scripts'), join(resources, LOCAL_AI_SETUP_FOLDER, 'scripts')],
    [NOTICES_FILE, join(dirname(executable), NOTICES_FILE)],
  ];
  // A file under no `start` belongs in the unpacked archive at the same relative path. The notices
  // file equals its own `start`, so `relative` gives an empty string and `join` returns `place`
  // itself.
  function placeOf(file: string): string {
    const [start, place] = beside.find(([start]) => file.startsWith(start)) ?? ['', archive];
    return join(place, relative(start, file));
  }
  // Electron would start a folder `resources/app` in place of the archive.
  const folders = [archive, resources];
  // Neither has a counterpart in the fresh build, so without this list both would be reported as
  // unknown. The archive's content is compared through its unpacked copy.
  const others = [packed, join(resources, 'elevate.exe')];
  // The content rules are applied to the fresh build only. It is `differences` that carries their
  // result over to the program, so both halves are needed.
  return [...contentProblems(fresh, join(fresh, 'host.cjs')), ...differences(fresh, { folders, others, placeOf })];
}

async function linuxProblems(executable: string, fresh: string, hostFolder: string): Promise<string[]> {
  const resources = join(dirname(executable), 'resources');
  // Kept out of `fresh`, because `differences` would otherwise look for it in `resources`. On
  // Linux the script is part of the executable, where its bytes are searched for.
  const host = join(hostFolder, 'host.cjs');
  await Promise.all([writeResources(fresh), bundleInjectedHost(host)]);
  return [
    ...contentProblems(fresh, host),
    ...differences(fresh, { folders: [resources], placeOf: (file) => join(resources, file) }),
    ...(readFileSync(executable).includes(readFileSync(host))
      ? []
      : ["damaged, or from another source: the host's script"]),
  ];
}

export const shippedFiles = (executable: string): RunnableStep => ({
  name: 'the files: complete, without secrets, and as this source builds them',
  async run() {
    // `using` removes the folder when `run` ends, also when it throws.
    using work = mkdtempDisposableSync(join(tmpdir(), 'tingfan-files-'));
    const problemsOf = isWindowsProgram(executable) ? windowsProblems : linuxProblems;
    const problems = await problemsOf(executable, join(work.path, 'fresh-build'), join(work.path, 'unpacked'));
    // All problems go into one error, so a single run shows the whole list. `verdictText` later
    // splits it into lines again.
    if (problems.length > 0) throw new Error(problems.join('\n'));
  },
});
