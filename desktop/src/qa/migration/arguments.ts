// The switches of the migration audit, and the strict reader that the gate mode shares with them.
import systemPath, { type PlatformPath } from 'node:path';
import { unquoted } from '../modes/switches.ts';
import { isRunId } from './fixture.ts';

const AUDIT_PREFIX = '--migration-audit-';
const MAX_QUOTED_LENGTH = 80;

export const AUDIT_ARGUMENTS = Object.freeze({
  '--migration-audit-output': 'outputPath',
  '--migration-audit-root': 'rootPath',
  '--migration-audit-run-id': 'runId',
  '--migration-audit-user-data': 'userDataPath',
} as const);

export type MigrationAuditConfig = Readonly<Record<'outputPath' | 'rootPath' | 'runId' | 'userDataPath', string>>;

/** Strictly below the root. Unlike `isSameOrInside`, it takes a child named "..x" for outside. */
export function isPathInside(rootPath: string, targetPath: string, path: PlatformPath = systemPath): boolean {
  const way = path.relative(rootPath, targetPath);
  return way !== '' && !way.startsWith('..') && !path.isAbsolute(way);
}

/** `definition` gives each switch its field. Arguments without the prefix are ignored. */
export function parseWhitelistedArguments<Field extends string>(
  argv: readonly string[],
  definition: Readonly<Record<string, Field>>,
  prefix: string,
): Partial<Record<Field, string>> {
  const found: Partial<Record<Field, string>> = {};
  for (const argument of argv.filter((given) => given !== '--' && given.startsWith(prefix))) {
    const separator = argument.indexOf('=');
    if (separator < 0) throw new Error(`参数必须使用 --名称=值：${argument.slice(0, MAX_QUOTED_LENGTH)}`);
    const name = argument.slice(0, separator);
    if (!Object.hasOwn(definition, name)) throw new Error(`不允许的迁移门参数：${name.slice(0, MAX_QUOTED_LENGTH)}`);
    const field = definition[name]!;
    if (found[field]) throw new Error(`迁移门参数重复：${name}`);
    found[field] = unquoted(argument.slice(separator + 1)).trim();
    if (!found[field]) throw new Error(`迁移门参数不能为空：${name}`);
  }
  return found;
}

/** Returns the fields, or throws `refusal` followed by the first one that is missing. */
export function requireFields<Field extends string>(
  found: Partial<Record<NoInfer<Field>, string>>,
  fields: readonly Field[],
  refusal: string,
): Record<Field, string> {
  const missing = fields.find((field) => !found[field]);
  if (missing) throw new Error(`${refusal}${missing}`);
  return found as Record<Field, string>;
}

/** Returns null when no audit was asked for. */
export function parseMigrationAuditArguments(
  argv: readonly string[],
  path: PlatformPath = systemPath,
): MigrationAuditConfig | null {
  if (!argv.some((given) => given.startsWith(AUDIT_PREFIX))) return null;
  const found = parseWhitelistedArguments(argv, AUDIT_ARGUMENTS, AUDIT_PREFIX);
  const given = requireFields(found, Object.values(AUDIT_ARGUMENTS), '迁移审计缺少参数：');
  if (![given.rootPath, given.outputPath, given.userDataPath].every((value) => path.isAbsolute(value)))
    throw new Error('迁移审计根目录、输出文件和 userData 必须使用绝对路径');

  const rootPath = path.resolve(given.rootPath);
  const outputPath = path.resolve(given.outputPath);
  const userDataPath = path.resolve(given.userDataPath);
  if (!isPathInside(rootPath, outputPath, path) || path.extname(outputPath).toLowerCase() !== '.json')
    throw new Error('迁移审计输出必须是受控根目录内的 JSON 文件');
  if (!isPathInside(rootPath, userDataPath, path)) throw new Error('迁移审计 userData 必须位于受控根目录内');
  if (!isRunId(given.runId)) throw new Error('迁移审计 runId 格式不正确');
  return Object.freeze({ rootPath, outputPath, userDataPath, runId: given.runId });
}
