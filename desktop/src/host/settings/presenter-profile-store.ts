// Named copies of the settings, kept in one file on this machine. They never hold a credential.
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';
import { readJson, versionedContentState, writeJsonAtomic } from '../../base/durable-json.ts';
import type {
  PresenterProfile,
  PresenterProfileRemoved,
  PresenterProfileSaved,
  PresenterProfileSnapshot,
} from '../../shared/host/settings.ts';
import { compactUuid } from '../../shared/identifiers.ts';
import { plainLine, plainString } from '../../shared/text.ts';
import { asRecord, isCount, isPlainRecord, textOf } from '../../shared/values.ts';
import { sanitizeSettings } from './settings-record.ts';

/**
 * Files with another version are refused, not converted.
 */
const PRESENTER_PROFILE_SCHEMA_VERSION = 1;
/**
 * Checked when loading as well as when saving, so a file with 21 profiles is refused as a whole
 * and not cut to 20.
 */
const MAX_PRESENTER_PROFILES = 20;
const MAX_NAME_LENGTH = 80;
const PROFILE_ID_PATTERN = /^profile_[0-9a-f]{32}$/;

/**
 * Differs from the rule for settings: a key named just "token" passes here, and is dropped later like any unknown key.
 */
const FORBIDDEN_KEY_PATTERN =
  /api.?key|access.?(key|token)|session.?id|private.?key|secret|password|authorization|bearer|cookie/i;

/**
 * The clock and the source of ids can be replaced, which lets a test fix the times.
 */
export interface PresenterProfileStoreOptions {
  readonly filePath: string;
  readonly now?: () => number;
  readonly randomUUID?: () => string;
}

export type PresenterProfileStore = ReturnType<typeof createPresenterProfileStore>;

interface ProfileFile {
  readonly schemaVersion: typeof PRESENTER_PROFILE_SCHEMA_VERSION;
  readonly revision: number;
  readonly profiles: readonly PresenterProfile[];
}

const fileOf = (revision: number, profiles: readonly PresenterProfile[]): ProfileFile => ({
  schemaVersion: PRESENTER_PROFILE_SCHEMA_VERSION,
  revision,
  profiles,
});

/**
 * Arrays are walked like objects, with the index as a part of the path: a key in the first element
 * of a list is reported as "settings.list.0.privateKey" after the prefix. The shared set of
 * visited objects ends the recursion when a value contains itself.
 */
function assertNoSecretFields(value: unknown, path = '主播配置方案', visited = new Set<object>()): void {
  if (typeof value !== 'object' || value === null || visited.has(value)) return;
  visited.add(value);
  for (const [key, inner] of Object.entries(value)) {
    if (FORBIDDEN_KEY_PATTERN.test(key)) throw new Error(`${path}.${key} 是禁止保存的凭证字段`);
    assertNoSecretFields(inner, `${path}.${key}`, visited);
  }
}

function checkedId(value: unknown): string {
  const id = textOf(value).trim();
  if (!PROFILE_ID_PATTERN.test(id)) throw new Error('主播配置方案编号无效');
  return id;
}

function checkedName(value: unknown): string {
  // Without a length limit here, a name of 81 characters reaches the check below and is refused
  // instead of being shortened unnoticed.
  const name = plainLine(value, Infinity);
  if (!name) throw new Error('方案名称不能为空');
  if (name.length > MAX_NAME_LENGTH) throw new Error(`方案名称不能超过 ${MAX_NAME_LENGTH} 个字符`);
  return name;
}

const sameName = (a: string, b: string) => a.toLocaleLowerCase('zh-CN') === b.toLocaleLowerCase('zh-CN');

/**
 * Takes milliseconds or a date text and brings both into one form: "2026-01-01" becomes
 * "2026-01-01T00:00:00.000Z". For an invalid date toISOString throws, which makes the whole file
 * fail to load.
 */
const isoTime = (value: unknown) => new Date(typeof value === 'number' ? value : textOf(value)).toISOString();

function normalizeProfile(profile: unknown): PresenterProfile {
  if (!isPlainRecord(profile)) throw new Error('主播配置方案格式无效');
  const id = checkedId(profile.id);
  const createdAt = isoTime(profile.createdAt);
  const updatedAt = isoTime(profile.updatedAt);
  // Has to run before the sanitizing, which drops unknown keys and would let a stored credential
  // pass without an error.
  assertNoSecretFields(profile.settings);
  return { id, name: checkedName(profile.name), createdAt, updatedAt, settings: sanitizeSettings(profile.settings) };
}

/** There is no backup, so a file that cannot be understood fails every change and is never written over. */
function load(path: string): ProfileFile {
  // No file yet means revision 0, so the first save writes revision 1.
  if (!existsSync(path)) return fileOf(0, []);
  // JSON has no undefined, so this fallback cannot be mistaken for real content, as null could.
  const content = readJson(path, undefined);
  if (content === undefined) throw new Error('主播配置方案文件损坏，请先备份后再处理');
  return profileFileOf(content);
}

/** The main window starts without the profiles too. */
function loadToShow(path: string): ProfileFile {
  try {
    return load(path);
  } catch {
    return fileOf(0, []);
  }
}

/**
 * The parsing is passed as a callback, so it is left to versionedContentState whether the content
 * is read at all. It takes the same path as loading, with the same errors.
 */
export const profileFileState = (content: unknown) =>
  versionedContentState(asRecord(content).schemaVersion, PRESENTER_PROFILE_SCHEMA_VERSION, () =>
    profileFileOf(content),
  );

/** Throws for any other content. */
function profileFileOf(content: unknown): ProfileFile {
  const { schemaVersion, revision, profiles: stored } = asRecord(content);
  if (Number(textOf(schemaVersion)) !== PRESENTER_PROFILE_SCHEMA_VERSION || !Array.isArray(stored))
    throw new Error('主播配置方案文件版本不受支持');
  if (stored.length > MAX_PRESENTER_PROFILES) throw new Error('主播配置方案数量超过安全上限');
  const profiles = stored.map(normalizeProfile);
  // Two profiles with one id leave a set of size 1 against a length of 2. Lookup, overwriting and
  // removal rely on the ids being unique.
  if (new Set(profiles.map(({ id }) => id)).size < profiles.length) throw new Error('主播配置方案编号重复');
  // An unusable revision does not make the file fail; the count starts again from 0.
  return fileOf(isCount(revision) ? revision : 0, profiles);
}

function find({ profiles }: ProfileFile, wantedId: string, otherwise = '主播配置方案不存在'): PresenterProfile {
  const profile = profiles.find(({ id }) => id === wantedId);
  if (!profile) throw new Error(otherwise);
  return profile;
}

/**
 * Copies the profiles to add the flags, so these appear in answers to callers but not in the file
 * that is written.
 */
const snapshotOf = (file: ProfileFile): PresenterProfileSnapshot => ({
  ...file,
  profiles: file.profiles.map((profile) => ({ ...profile, credentialsIncluded: false })),
  maxProfiles: MAX_PRESENTER_PROFILES,
  credentialsIncluded: false,
  cloudSyncEnabled: false,
});

/**
 * Nothing is cached between calls: each operation reads the file again, so a change made to it in
 * the meantime is seen. The path is made absolute once, and a later change of the working
 * directory does not move the file.
 */
export function createPresenterProfileStore({
  filePath,
  now = Date.now,
  randomUUID = () => crypto.randomUUID(),
}: PresenterProfileStoreOptions) {
  if (!filePath) throw new Error('主播配置方案存储路径不能为空');
  const path = resolve(filePath);

  // Replaces the complete list under the next revision. The caller passes the file it loaded, and
  // if the writing throws, no snapshot is returned.
  function write(previous: ProfileFile, profiles: readonly PresenterProfile[]): PresenterProfileSnapshot {
    const file = fileOf(previous.revision + 1, profiles);
    writeJsonAtomic(path, file);
    return snapshotOf(file);
  }

  /** Adds a profile, or with an id overwrites that one in its place. */
  function save(request: unknown): PresenterProfileSaved {
    if (!isPlainRecord(request)) throw new Error('主播配置方案不能为空');
    // Looks through the whole request before the file is even read, so a credential is refused
    // wherever it stands in it.
    assertNoSecretFields(request);
    const file = load(path);
    const { profiles } = file;
    const requestedId = plainString(request.id);
    // An id that is given but unknown is an error and does not add a profile. An empty one means a
    // new profile.
    const previous = requestedId ? find(file, requestedId, '要更新的主播配置方案不存在') : undefined;
    if (!previous && profiles.length >= MAX_PRESENTER_PROFILES)
      throw new Error(`最多保存 ${MAX_PRESENTER_PROFILES} 个主播配置方案`);
    const name = checkedName(request.name);
    // Comparing by reference is enough to leave out the profile being overwritten, since
    // "previous" was taken from this same array.
    if (profiles.some((other) => other !== previous && sameName(other.name, name)))
      throw new Error('已经存在同名主播配置方案');

    const updatedAt = isoTime(now());
    const profile = {
      id: previous?.id ?? `profile_${compactUuid(randomUUID())}`,
      name,
      createdAt: previous?.createdAt ?? updatedAt,
      updatedAt,
      settings: sanitizeSettings(request.settings),
    };
    // The method "with" returns a copy of the array with one element exchanged, so an overwritten
    // profile keeps its position and a new one goes to the end.
    return {
      profile,
      snapshot: write(file, previous ? profiles.with(profiles.indexOf(previous), profile) : [...profiles, profile]),
    };
  }

  function remove(profileId: unknown): PresenterProfileRemoved {
    // A malformed id fails here, before the file is read, with a different message from that for a
    // well-formed id that is not stored.
    const id = checkedId(profileId);
    const file = load(path);
    const { name } = find(file, id);
    const kept = file.profiles.filter((profile) => profile.id !== id);
    return { removed: { id, name }, snapshot: write(file, kept) };
  }

  return Object.freeze({
    snapshot: () => snapshotOf(loadToShow(path)),
    // Loads strictly, unlike the snapshot: a damaged file is an error here and not an empty list.
    // The id's form is not checked, so a malformed one counts as not found.
    get: (profileId: unknown) => find(load(path), textOf(profileId).trim()),
    save,
    remove,
  });
}
