/*
 * Runs the two command-line parsers on argument lists made from plain objects of switches. Each
 * test takes a complete set, changes or removes a few entries and turns the result into argv text;
 * the tables of refusals give one test per row, matched on the whole message. The audit parser is
 * handed posix or win32 path rules, so its results do not depend on the machine. The gate parser
 * takes no such rules, so its expected paths go through resolve.
 */
import assert from 'node:assert/strict';
import { posix, resolve, win32 } from 'node:path';
import { test } from 'node:test';
import { parseMigrationAuditArguments } from './arguments.ts';
import { parseMigrationGateArguments } from './gate-arguments.ts';

type Switches = Record<string, string | undefined>;

/**
 * An undefined value drops its switch, so spreading changes over a full set can remove an entry as
 * well as replace one.
 */
const argvOf = (switches: Switches, prefix = '--') =>
  Object.entries(switches).flatMap(([name, value]) => (value === undefined ? [] : `${prefix}${name}=${value}`));

/**
 * The user-data value must lose its quotes, then the spaces inside them, then the detour through
 * "..", which leaves /r/data. The run id has eight characters, the fewest that isRunId takes.
 */
const AUDIT = { output: '/r/out.JSON', root: '/r', 'run-id': 'abcdefgh', 'user-data': '" /r/a/../data "' };
const auditArgv = (changes: Switches) => argvOf({ ...AUDIT, ...changes }, '--migration-audit-');

test('the audit reads its four switches, and no others', () => {
  // The second argument lacks the leading dashes, so nothing here starts with the audit's prefix
  // and the answer is null, not a refusal.
  assert.equal(parseMigrationAuditArguments(['--support', 'migration-audit-root=/r']), null);
  assert.deepEqual(parseMigrationAuditArguments(['--support', '--', ...auditArgv({})], posix), {
    rootPath: '/r',
    outputPath: '/r/out.JSON',
    userDataPath: '/r/data',
    runId: 'abcdefgh',
  });
});

const OUTPUT_OUTSIDE = '迁移审计输出必须是受控根目录内的 JSON 文件';
const DATA_OUTSIDE = '迁移审计 userData 必须位于受控根目录内';
/**
 * The rows follow the order of the parser's checks, and each passes the checks before its own. The
 * prefix has 18 characters, so 62 of the 90 x's fit into the 80 that are quoted. With two switches
 * gone, rootPath is named because it stands first in AUDIT_ARGUMENTS. A folder called "..data" is
 * refused although it lies below the root.
 */
const auditRefusals: [string[], string][] = [
  [['--migration-audit-root'], '参数必须使用 --名称=值：--migration-audit-root'],
  [auditArgv({ ['x'.repeat(90)]: '1' }), `不允许的迁移门参数：--migration-audit-${'x'.repeat(62)}`],
  [[...auditArgv({}), '--migration-audit-root=/r'], '迁移门参数重复：--migration-audit-root'],
  [auditArgv({ root: '" "' }), '迁移门参数不能为空：--migration-audit-root'],
  [auditArgv({ root: undefined, 'user-data': undefined }), '迁移审计缺少参数：rootPath'],
  [auditArgv({ 'user-data': 'data' }), '迁移审计根目录、输出文件和 userData 必须使用绝对路径'],
  [auditArgv({ output: '/r/../out.json' }), OUTPUT_OUTSIDE],
  [auditArgv({ output: '/r/out.txt' }), OUTPUT_OUTSIDE],
  [auditArgv({ 'user-data': '/r' }), DATA_OUTSIDE],
  [auditArgv({ 'user-data': '/r/..data' }), DATA_OUTSIDE],
  ...['abcdefg', '-bcdefgh', 'Abcdefgh', 'a'.repeat(65)].map((id): [string[], string] => [
    auditArgv({ 'run-id': id }),
    '迁移审计 runId 格式不正确',
  ]),
];
for (const [argv, message] of auditRefusals)
  test(`the audit refuses: ${message}`, () =>
    assert.throws(() => parseMigrationAuditArguments(argv, posix), { message }));

test('on Windows the letter case of the root does not count, and the drive does', () => {
  const parse = (data: string) =>
    parseMigrationAuditArguments(auditArgv({ root: 'C:\\Gate', output: 'c:\\gate\\a.json', 'user-data': data }), win32);
  // The result keeps the case that was given and only turns the slashes round. From another drive,
  // win32 has no relative way and returns an absolute path, which isPathInside refuses.
  assert.equal(parse('C:/GATE/data')?.userDataPath, 'C:\\GATE\\data');
  assert.throws(() => parse('D:\\Gate\\data'), { message: DATA_OUTSIDE });
});

const COMMON = {
  'old-installer': 'old.exe',
  'old-executable': 'Old.EXE',
  'candidate-installer': '/new/setup.exe',
  'candidate-executable': 'new.exe',
  'expected-old-version': '0.8.14-rc.1',
};
const HISTORICAL = { ...COMMON, 'old-build-receipt': 'r.json', 'old-candidate-gate': 'g.json', 'old-asar': 'app.asar' };
const MANIFEST = { ...COMMON, 'frozen-source-root': 'src', 'old-release-manifest': 'm.json' };

test('the gate resolves the files of its mode, and leaves the executables as names', () => {
  // This compares the whole object, so it also shows that checkInputs is absent, not false, when
  // the flag was not given.
  assert.deepEqual(parseMigrationGateArguments(['--', ...argvOf(MANIFEST)], '/cwd'), {
    oldInstaller: resolve('/cwd/old.exe'),
    oldExecutable: 'Old.EXE',
    candidateInstaller: resolve('/new/setup.exe'),
    candidateExecutable: 'new.exe',
    expectedOldVersion: '0.8.14-rc.1',
    frozenSourceRoot: resolve('/cwd/src'),
    oldReleaseManifest: resolve('/cwd/m.json'),
  });
  assert.partialDeepStrictEqual(parseMigrationGateArguments(['--check-inputs', ...argvOf(HISTORICAL)], '/cwd'), {
    oldAsar: resolve('/cwd/app.asar'),
    checkInputs: true,
  });
});

/**
 * With the common switches alone the gate expects the manifest mode, so frozenSourceRoot is the
 * first missing field. One historical switch is enough to choose the other mode, whose own missing
 * field is then named. The backslash in a file name is refused on every platform.
 */
const gateRefusals: [string[], string][] = [
  [[...argvOf(MANIFEST), ''], '迁移门只接受 --名称=值 或 --check-inputs，不允许位置参数或空参数'],
  [['--check-inputs', '--check-inputs'], '迁移门参数重复：--check-inputs'],
  [['--check-inputs', ...argvOf(MANIFEST)], '--check-inputs 只支持历史回执模式'],
  [argvOf({ ...MANIFEST, 'old-asar': 'app.asar' }), '迁移旧版证据模式不能混用'],
  [argvOf(COMMON), '迁移回退门缺少参数：frozenSourceRoot'],
  [argvOf({ ...HISTORICAL, 'old-candidate-gate': undefined }), '迁移回退门缺少参数：oldCandidateGate'],
  [argvOf({ ...MANIFEST, 'old-executable': '..\\old.exe' }), 'oldExecutable 只能是 EXE 文件名，不能包含目录'],
  [argvOf({ ...MANIFEST, 'candidate-executable': 'new.cmd' }), 'candidateExecutable 只能是 EXE 文件名，不能包含目录'],
  [argvOf({ ...MANIFEST, 'expected-old-version': '0.8' }), 'expectedOldVersion 必须是明确版本号'],
];
for (const [argv, message] of gateRefusals)
  test(`the gate refuses: ${message}`, () =>
    assert.throws(() => parseMigrationGateArguments(argv, '/cwd'), { message }));
