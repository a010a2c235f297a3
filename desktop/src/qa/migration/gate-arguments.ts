// The command line of an outside harness that installs an older version, upgrades it and rolls it back.
import { resolve } from 'node:path';
import { recordOf } from '../../shared/values.ts';
import { parseWhitelistedArguments, requireFields } from './arguments.ts';
import { versionParts } from './comparison.ts';

/**
 * Takes no value, so it is kept out of GATE_ARGUMENTS and must be removed before the shared
 * parser, which demands an equals sign.
 */
const CHECK_INPUTS = '--check-inputs';

export const GATE_ARGUMENTS = Object.freeze({
  '--old-installer': 'oldInstaller',
  '--old-executable': 'oldExecutable',
  '--candidate-installer': 'candidateInstaller',
  '--candidate-executable': 'candidateExecutable',
  '--frozen-source-root': 'frozenSourceRoot',
  '--old-release-manifest': 'oldReleaseManifest',
  '--old-build-receipt': 'oldBuildReceipt',
  '--old-candidate-gate': 'oldCandidateGate',
  '--old-asar': 'oldAsar',
  '--expected-old-version': 'expectedOldVersion',
} as const);

type GateField = (typeof GATE_ARGUMENTS)[keyof typeof GATE_ARGUMENTS];

/**
 * Needed in both modes. The two lists below are the alternatives for proving what the old version
 * is, and they cannot be mixed.
 */
const COMMON_FIELDS = [
  'oldInstaller',
  'oldExecutable',
  'candidateInstaller',
  'candidateExecutable',
  'expectedOldVersion',
] as const;
const SOURCE_MANIFEST_FIELDS = ['frozenSourceRoot', 'oldReleaseManifest'] as const;
const HISTORICAL_RECEIPT_FIELDS = ['oldBuildReceipt', 'oldCandidateGate', 'oldAsar'] as const;

/**
 * The fields of either mode stay optional, because the type does not tell which mode was chosen.
 */
export type MigrationGateArguments = Readonly<
  Record<(typeof COMMON_FIELDS)[number], string> & Partial<Record<GateField, string>> & { checkInputs?: true }
>;

export function parseMigrationGateArguments(argv: readonly string[], cwd: string): MigrationGateArguments {
  // The shared parser skips arguments without its prefix, so a stray word or an empty argument has
  // to be refused here or it would go unnoticed.
  if (!argv.every((given) => given.startsWith('--')))
    throw new Error('迁移门只接受 --名称=值 或 --check-inputs，不允许位置参数或空参数');
  const switches = argv.filter((given) => given !== CHECK_INPUTS);
  // Counts exact matches only. With a value attached, the flag stays among the switches and is
  // refused there as an unknown name.
  const flags = argv.length - switches.length;
  if (flags > 1) throw new Error(`迁移门参数重复：${CHECK_INPUTS}`);

  const found = parseWhitelistedArguments(switches, GATE_ARGUMENTS, '--');
  // A single historical switch selects that mode, so an incomplete set is reported by its own
  // missing field.
  const historical = HISTORICAL_RECEIPT_FIELDS.some((field) => found[field]);
  if (flags > 0 && !historical) throw new Error('--check-inputs 只支持历史回执模式');
  if (historical && SOURCE_MANIFEST_FIELDS.some((field) => found[field])) throw new Error('迁移旧版证据模式不能混用');
  const modeFields = historical ? HISTORICAL_RECEIPT_FIELDS : SOURCE_MANIFEST_FIELDS;
  const given = requireFields(found, [...COMMON_FIELDS, ...modeFields], '迁移回退门缺少参数：');

  // The colon is excluded along with both slashes, so a drive prefix such as C:old.exe is refused
  // too.
  for (const field of ['oldExecutable', 'candidateExecutable'] as const)
    if (!/^[^/\\:]+\.exe$/i.test(given[field])) throw new Error(`${field} 只能是 EXE 文件名，不能包含目录`);
  if (!versionParts(given.expectedOldVersion)) throw new Error('expectedOldVersion 必须是明确版本号');
  const paths = recordOf(['oldInstaller', 'candidateInstaller', ...modeFields], (field) => resolve(cwd, given[field]));
  // The resolved paths come after the raw texts and replace them; the executable names and the
  // version stay as given. Without the flag, false is spread and adds no key.
  return Object.freeze({ ...given, ...paths, ...(flags > 0 && { checkInputs: true as const }) });
}
