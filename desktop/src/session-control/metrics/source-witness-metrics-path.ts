// Where a source-witness run keeps its metrics: in the file that the harness named, reached through no link.
import { lstatSync, realpathSync, type Stats } from 'node:fs';
import { basename, dirname, isAbsolute, relative, resolve } from 'node:path';

const SOURCE_WITNESS_METRICS_FILE_SUFFIX = '.session-metrics.json';

export interface MetricsPathOptions {
  readonly defaultPath: string;
  readonly sourceWitnessRuntimeTag: { readonly runId: string } | null;
  readonly environment?: NodeJS.ProcessEnv;
  readonly environmentVariable: string;
}

/** The real path also reveals junctions and mapped drives. `relative` compares as the system does. */
function isDirect(path: string): boolean {
  const parent = dirname(path);
  if (parent === path) return true;
  try {
    return isDirect(parent) && !lstatSync(path).isSymbolicLink() && relative(path, realpathSync.native(path)) === '';
  } catch {
    // A step that is missing or cannot be examined is not known to be direct.
    return false;
  }
}

function directEntry(path: string): Stats {
  if (!isDirect(path)) throw new Error('SOURCE_WITNESS_METRICS_PATH_LINK_BOUNDARY_REJECTED');
  return lstatSync(path);
}

/** Returns the default path in an ordinary run. The message of a refusal is its code. */
export function resolveSourceWitnessMetricsPath(options: MetricsPathOptions): string {
  const { defaultPath, sourceWitnessRuntimeTag: tag, environment = process.env, environmentVariable } = options;
  if (!tag) return defaultPath;
  if (!tag.runId) throw new Error('SOURCE_WITNESS_RUN_ID_INVALID');
  if (!environmentVariable) throw new Error('SOURCE_WITNESS_METRICS_ENVIRONMENT_VARIABLE_INVALID');
  const named = environment[environmentVariable];
  if (!named || !isAbsolute(named)) throw new Error('SOURCE_WITNESS_METRICS_PATH_REQUIRED');

  const path = resolve(named);
  if (basename(path) !== tag.runId + SOURCE_WITNESS_METRICS_FILE_SUFFIX)
    throw new Error('SOURCE_WITNESS_METRICS_RUN_BINDING_MISMATCH');
  if (!directEntry(dirname(path)).isDirectory()) throw new Error('SOURCE_WITNESS_METRICS_PARENT_INVALID');
  // Not `existsSync`, for which a link to nothing does not exist.
  const exists = lstatSync(path, { throwIfNoEntry: false });
  if (exists && !directEntry(path).isFile()) throw new Error('SOURCE_WITNESS_METRICS_FILE_INVALID');
  return path;
}
