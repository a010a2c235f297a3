// Moves the stored configurations from the Qwen 3.5 translation models to 3.8, once, keeping a copy of what it changes.
import { existsSync, linkSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { writeJsonAtomic } from '../../base/durable-json.ts';
import { whileHeld } from '../../base/held-files.ts';
import { temporaryPathFor } from '../../base/replace-file.ts';
import { isSecretFreeRecord } from '../../base/secret-fields.ts';
import { QWEN_REALTIME_PATH } from '../../shared/providers/provider-configs.ts';
import { validateRealtimeWsUrl } from '../../shared/providers/provider-endpoints.ts';
import { QWEN38_MODEL } from '../../shared/providers/realtime-events.ts';
import { asRecord, isOneOf, isPlainRecord, parseJson, type PlainRecord } from '../../shared/values.ts';
import { PROVIDER_CATALOG } from '../catalog/provider-catalog.ts';

export const MODEL = QWEN38_MODEL;
export const MARKER = 'qwen38-model-migration.json';

/**
 * The whole name has to match, so a configuration with some other model name keeps it.
 */
export const REPLACED_MODELS = [
  'qwen3.5-livetranslate-flash-realtime',
  'qwen3.5-livetranslate-flash-realtime-2026-05-19',
];

const stopped = (reason: string) => new Error(`千问模型升级已停止：${reason}`);

/** A custom server may not support the new model. */
function usesOfficialEndpoint({ realtimeWsRejected, realtimeWsUrl = '' }: PlainRecord): boolean {
  // A missing address is read as the empty default and goes on to the check. Null or a number does
  // not get the default, and counts as not official.
  if (realtimeWsRejected || typeof realtimeWsUrl !== 'string') return false;
  const verdict = validateRealtimeWsUrl(realtimeWsUrl, { provider: 'qwen' });
  // The path is compared only when the accepted verdict carries an address. The host is not looked
  // at here, so that part rests on the validation.
  return verdict.ok && (!verdict.value || new URL(verdict.value).pathname === QWEN_REALTIME_PATH);
}

const isOutdated = (config: PlainRecord) =>
  isOneOf(config.realtimeModel, REPLACED_MODELS) && usesOfficialEndpoint(config);

/**
 * Settings that go through a proxy give no configuration, so their model stays as it is. Without a
 * qwen entry the list holds undefined, which readConfig filters out.
 */
function configsOfSettings({ proxyBaseUrl, connectionMode, providerConfigs }: PlainRecord): unknown[] {
  return proxyBaseUrl || connectionMode === 'proxy' ? [] : [asRecord(providerConfigs).qwen];
}

/**
 * An unknown version or shape throws instead of being skipped. As this happens while the plans are
 * made, one odd connection stops the run for the other files too.
 */
function configsOfConnections({ version, scopes }: PlainRecord): unknown[] {
  if (version !== 1 || !isPlainRecord(scopes)) throw stopped('连接文件版本无效');
  return Object.values(scopes).flatMap((entry) => {
    const { connections } = asRecord(entry);
    if (!Array.isArray(connections)) throw stopped('账号连接格式无效');
    if (!connections.every(isPlainRecord)) throw stopped('连接格式无效');
    return connections
      .filter(({ provider, protocolKind }) => provider === 'qwen' && protocolKind === PROVIDER_CATALOG.qwen.protocol)
      .map(({ config }) => config);
  });
}

function configsOfProfiles({ schemaVersion, profiles }: PlainRecord): unknown[] {
  if (schemaVersion !== 1 || !Array.isArray(profiles)) throw stopped('主播方案版本无效');
  return profiles.flatMap((profile) => {
    const { settings } = asRecord(profile);
    if (!isPlainRecord(settings)) throw stopped('主播方案格式无效');
    return configsOfSettings(settings);
  });
}

interface FileKind {
  readonly name: string;
  /** Finds the file's directly dialled Qwen configurations. */
  configsOf(content: PlainRecord): unknown[];
}

const FILES: readonly FileKind[] = [
  { name: 'settings.json', configsOf: configsOfSettings },
  { name: 'api-connections.json', configsOf: configsOfConnections },
  { name: 'presenter-profiles-v1.json', configsOf: configsOfProfiles },
];

interface ConfigFile {
  readonly path: string;
  /** Absent if the file does not exist. */
  readonly original?: Buffer;
  /** Already upgraded; absent unless the file holds JSON. */
  readonly content?: PlainRecord;
  readonly upgraded: number;
}

/**
 * Reads one file and upgrades it in memory; nothing is written here. A missing file has neither
 * original nor content, and one that is not JSON has an original without content, so that plan can
 * fall back on the other of the pair. JSON of a wrong shape throws.
 */
function readConfig(path: string, { name, configsOf }: FileKind): ConfigFile {
  if (!existsSync(path)) return { path, upgraded: 0 };
  const original = whileHeld(path, () => readFileSync(path));
  const content = parseJson(original.toString());
  if (content === undefined) return { path, original, upgraded: 0 };
  if (!isSecretFreeRecord(content)) throw stopped(`${name} 格式无效，原文件已保留`);
  const outdated = configsOf(content).filter(isPlainRecord).filter(isOutdated);
  // The configurations are objects inside content, so this assignment is what upgrades the content
  // that is written later.
  for (const config of outdated) config.realtimeModel = MODEL;
  return { path, original, content, upgraded: outdated.length };
}

/** What to write for one file and its backup, the backup first. */
function plan(directory: string, kind: FileKind): { writes: ConfigFile[]; upgraded: number } {
  const file = readConfig(join(directory, kind.name), kind);
  const backup = readConfig(`${file.path}.bak`, kind);
  const absent = !file.original && !backup.original;
  // A readable file with nothing outdated on either side is left alone, even if its backup is
  // missing or damaged.
  const current = file.content && file.upgraded + backup.upgraded === 0;
  if (absent || current) return { writes: [], upgraded: 0 };

  // The file itself wins; the backup steps in when the file is missing or unreadable.
  const source = file.content ? file : backup;
  if (!source.content) throw stopped(`${kind.name} 及备份无法读取，原文件已保留`);
  // Takes whichever of the two is unreadable, missing or outdated. With one outdated configuration
  // in the file and no backup, both are written but upgraded is 1. With the file missing and a
  // current backup, just the file is written, from the backup.
  const writes = [backup, file]
    .filter(({ content, upgraded }) => !content || upgraded > 0)
    .map((target) => ({ ...target, content: target.content ?? source.content }));
  return { writes, upgraded: source.upgraded };
}

/**
 * Puts the bytes aside under a name of their own before the file is overwritten. A copy from an
 * earlier, interrupted run is kept, and has to equal the present bytes or the run stops.
 */
function preserveOriginal(path: string, original: Buffer): void {
  const copy = `${path}.pre-qwen38.bak`;
  if (!existsSync(copy)) {
    const temporary = temporaryPathFor(copy);
    try {
      writeFileSync(temporary, original, { flag: 'wx', mode: 0o600, flush: true });
      // Unlike a rename, a link never replaces a copy that is already there.
      linkSync(temporary, copy);
    } finally {
      // After a successful link the content lives on under the copy's name, so removing the
      // temporary name loses nothing.
      rmSync(temporary, { force: true });
    }
  }
  if (!readFileSync(copy).equals(original)) throw stopped('原始备份与当前文件不一致，请联系支持');
}

/** The marker is written last, so one that is damaged still proves a finished run, unless it says otherwise. */
function saysApplied(markerText: string): boolean {
  // The defaults stand in for missing entries only: a marker with completed false, or with another
  // model, is refused.
  const { model = MODEL, completed = true } = asRecord(parseJson(markerText));
  return model === MODEL && completed === true;
}

/** Any refusal happens before the first file is changed, and leaves the marker unwritten: the next start tries again. */
export function migrateQwen38Configs(directory: string): {
  completed: boolean;
  alreadyApplied: boolean;
  upgraded: number;
} {
  const marker = join(directory, MARKER);
  if (existsSync(marker)) {
    if (!saysApplied(whileHeld(marker, () => readFileSync(marker, 'utf8'))))
      throw new Error('千问模型升级记录无效，请保留数据并联系支持');
    return { completed: true, alreadyApplied: true, upgraded: 0 };
  }

  // All three files are planned before the first write, so a refusal over the last one leaves the
  // first untouched.
  const plans = FILES.map((kind) => plan(directory, kind));
  const writes = plans.flatMap((planned) => planned.writes);
  // Every original is put aside before the first file is replaced.
  for (const { path, original } of writes) if (original) preserveOriginal(path, original);
  for (const { path, content } of writes) writeJsonAtomic(path, content);
  // Written even when nothing was outdated, so later starts stop at the marker. If the run breaks
  // off before this line, the next one plans again and passes over pairs already upgraded.
  writeJsonAtomic(marker, { model: MODEL, completed: true });
  return { completed: true, alreadyApplied: false, upgraded: plans.reduce((sum, { upgraded }) => sum + upgraded, 0) };
}
