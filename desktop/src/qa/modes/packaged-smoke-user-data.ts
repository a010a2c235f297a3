// The isolated user-data folder of a release test: made beforehand below "test-results", and never the seller's own.
import { lstatSync, realpathSync } from 'node:fs';
import systemPath, { type PlatformPath } from 'node:path';
import { countFlag, onlyValue, valuesOf } from './switches.ts';

export const ENABLE_FLAG = '--enable-controlled-packaged-smoke-user-data';
export const PATH_PREFIX = '--packaged-smoke-user-data=';

const NOT_EXACTLY_ONCE = '受控烟测 userData 必须同时且仅一次提供专用开关与路径参数';

/** The parts after "test-results", joined by "/". */
const PROFILE_SHAPES = [
  /^packaged-ui-matrix-[^/]*\/profiles\/[^/]+$/,
  /^(?:packaged-(?:credential-vault|crash-recovery|security-gates)|candidate-soak)-[^/]*\/profile$/,
];

export interface IsolatedUserData {
  readonly enabled: true;
  readonly userDataPath: string;
  readonly evidenceClass: 'controlled-packaged-smoke-isolated-user-data';
}

/** A test mode that has no folder of its own would touch the seller's. */
export const isIsolated = (userData: Partial<IsolatedUserData> | null): userData is IsolatedUserData =>
  userData?.enabled === true && Boolean(userData.userDataPath);

/** `path.win32` ignores letter case here. */
export const isSamePath = (one: string, other: string, path: PlatformPath = systemPath) =>
  path.relative(one, other) === '';

export function isSameOrInside(rootPath: string, targetPath: string, path: PlatformPath = systemPath): boolean {
  const way = path.relative(rootPath, targetPath);
  return way.split(path.sep)[0] !== '..' && !path.isAbsolute(way);
}

export function validateSmokeProfileShape(resolvedPath: string, path: PlatformPath = systemPath): void {
  const parts = resolvedPath.split(path.sep).filter(Boolean);
  const results = parts.lastIndexOf('test-results');
  if (results < 0) throw new Error('受控烟测 userData 必须位于 test-results 下');
  const below = parts.slice(results + 1).join('/');
  if (!PROFILE_SHAPES.some((shape) => shape.test(below)))
    throw new Error('受控烟测 userData 不属于允许的 packaged UI、凭证或崩溃烟测 profile');
}

/** The rules that need no look at the disk. Returns the resolved path. */
function declaredFolder(value: string, protectedFolder: string | undefined): string {
  if (!systemPath.isAbsolute(value)) throw new Error('受控烟测 userData 必须是绝对路径');
  if (value.split(/[/\\]/).includes('..')) throw new Error('受控烟测 userData 禁止包含路径逃逸段');
  const folder = systemPath.resolve(value);
  if (isSamePath(folder, systemPath.parse(folder).root)) throw new Error('受控烟测 userData 禁止使用磁盘根目录');
  if (protectedFolder && isSameOrInside(protectedFolder, folder))
    throw new Error('受控烟测 userData 禁止使用真实默认用户目录或其子目录');
  return folder;
}

/** `defaultUserDataPath` is the protected folder. Returns null when neither switch is given. */
export function parseControlledPackagedSmokeUserData(
  argv: readonly string[],
  defaultUserDataPath?: string,
): IsolatedUserData | null {
  const flags = countFlag(argv, ENABLE_FLAG);
  if (flags === 0 && valuesOf(argv, PATH_PREFIX).length === 0) return null;
  if (flags !== 1) throw new Error(NOT_EXACTLY_ONCE);
  const folder = declaredFolder(onlyValue(argv, PATH_PREFIX, NOT_EXACTLY_ONCE), defaultUserDataPath);

  const entry = lstatSync(folder, { throwIfNoEntry: false });
  if (!entry) throw new Error('受控烟测 userData 目录必须由烟测脚本预先创建');
  if (!entry.isDirectory()) throw new Error('受控烟测 userData 必须是非符号链接目录');
  const userDataPath = realpathSync.native(folder);
  if (!isSamePath(userDataPath, folder)) throw new Error('受控烟测 userData 实际路径与声明路径不一致');
  validateSmokeProfileShape(userDataPath);
  return Object.freeze({ enabled: true, userDataPath, evidenceClass: 'controlled-packaged-smoke-isolated-user-data' });
}
