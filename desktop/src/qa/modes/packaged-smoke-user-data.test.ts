/*
 * Checks which folders the controlled user-data switches accept, and that the gate, cue-planner
 * and soak parsers refuse a record that is not properly isolated. Tests that depend on the disk
 * build real folders, files and links, because the parser looks at the entry itself and at its
 * real path. The shape and letter-case tests pass `win32` instead, so Windows paths are judged
 * alike on every system and need not exist.
 */
import assert from 'node:assert/strict';
import { symlinkSync, writeFileSync } from 'node:fs';
import { dirname, join, win32 } from 'node:path';
import { test } from 'node:test';
import {
  CONTROLLED_CUE_PLANNER_SMOKE_FLAG,
  parseControlledCuePlannerSmoke,
} from '../cue-planner/packaged-cue-planner-smoke.ts';
import { CONTROLLED_SECURITY_GATE_FLAG, parseControlledSecurityGate } from '../security/packaged-security-gate.ts';
import { CONTROLLED_SOAK_FLAG, parseControlledCandidateSoak } from '../soak/candidate-soak-runtime.ts';
import { isolatedFolder } from '../testing/mode-hosts.ts';
import {
  ENABLE_FLAG,
  isSameOrInside,
  isSamePath,
  parseControlledPackagedSmokeUserData as parse,
  PATH_PREFIX,
  validateSmokeProfileShape,
  type IsolatedUserData,
} from './packaged-smoke-user-data.ts';

/**
 * The smallest valid pair of switches; the refusals below repeat, drop or spoil one part of it.
 */
const naming = (path: string) => [ENABLE_FLAG, `${PATH_PREFIX}${path}`];

test('takes a quoted folder of the right shape, and nothing without its switches', (t) => {
  const { path } = isolatedFolder(t, 'candidate-soak-1/profile');
  // The quotes are stripped first and the trailing slash goes when the path is resolved. The
  // protected folder shares the text prefix, but the relative way to `path` starts with `..`, so
  // it does not count as a parent.
  assert.equal(parse(naming(`"${path}/"`), `${path}-beside`)?.userDataPath, path);
  assert.equal(parse(['--support'], path), null);
});

test('refuses every other way to name a folder', (t) => {
  const { path } = isolatedFolder(t, 'packaged-ui-matrix-1/profiles/a');
  const suite = dirname(dirname(path));
  writeFileSync(`${path}-file`, '');
  // The checks run in a fixed order, so a folder must pass the earlier ones to reach the refusal
  // it is meant for. An empty value still counts as one given switch, and so fails as not absolute
  // rather than as missing.
  const cases: [string[], RegExp][] = [
    [[`${PATH_PREFIX}${path}`], /同时且仅一次/],
    [[ENABLE_FLAG], /同时且仅一次/],
    [[ENABLE_FLAG, ...naming(path)], /同时且仅一次/],
    [[`${PATH_PREFIX}${path}`, ...naming(path)], /同时且仅一次/],
    [naming(''), /绝对路径/],
    [naming('test-results/candidate-soak-1/profile'), /绝对路径/],
    [naming(`${path}/../a`), /路径逃逸段/],
    [naming(`${path}\\..\\a`), /路径逃逸段/],
    [naming('/'), /磁盘根目录/],
    [naming(`${path}-missing`), /预先创建/],
    [naming(`${path}-file`), /非符号链接目录/],
    [naming(dirname(dirname(suite))), /test-results 下/],
    [naming(suite), /不属于允许的/],
  ];
  for (const [argv, refusal] of cases) assert.throws(() => parse(argv), refusal, argv.join(' '));
  // Covers both the protected folder itself and a folder further down inside it.
  for (const protectedFolder of [path, suite])
    assert.throws(() => parse(naming(path), protectedFolder), /真实默认用户目录/);
});

test('no mode takes a record that is switched off, or names no folder, for a folder of its own', () => {
  const profile = '/test-results/packaged-security-gates-1/profile';
  for (const record of [{ enabled: false, userDataPath: profile }, { enabled: true }]) {
    const given = record as unknown as IsolatedUserData;
    assert.throws(() => parseControlledSecurityGate([CONTROLLED_SECURITY_GATE_FLAG], given), /只能在受控/);
    assert.throws(
      () => parseControlledCuePlannerSmoke([CONTROLLED_CUE_PLANNER_SMOKE_FLAG], given),
      /受控.* userData 中/,
    );
    assert.throws(() => parseControlledCandidateSoak([CONTROLLED_SOAK_FLAG], given), /受控隔离/);
  }
});

test('refuses a folder behind a link', (t) => {
  const { path } = isolatedFolder(t, 'packaged-ui-matrix-1/profiles/a');
  const suite = dirname(dirname(path));
  // Windows creates a junction without the special right that a symbolic link may need; other
  // systems ignore this argument.
  symlinkSync(path, `${path}-link`, 'junction');
  symlinkSync(suite, `${suite}-link`, 'junction');
  // A link as the last part is seen by `lstat` itself. With a link higher up, `lstat` finds an
  // ordinary directory, and only the comparison with the real path reveals it.
  assert.throws(() => parse(naming(`${path}-link`)), /非符号链接目录/);
  assert.throws(() => parse(naming(join(`${suite}-link`, 'profiles/a'))), /实际路径与声明路径不一致/);
});

/**
 * The row with a second `test-results` passes because the last one counts. `my-candidate-soak-1`
 * fails because the patterns are anchored at the start.
 */
const shapes = [
  ['packaged-ui-matrix-1\\profiles\\dark', true],
  ['packaged-credential-vault-1\\profile', true],
  ['packaged-crash-recovery-1\\profile', true],
  ['packaged-security-gates-1\\profile', true],
  ['other\\test-results\\candidate-soak-1\\profile', true],
  ['packaged-ui-matrix-1\\profile', false],
  ['packaged-ui-matrix-1\\profiles', false],
  ['candidate-soak-1\\profile\\more', false],
  ['my-candidate-soak-1\\profile', false],
] as const;
for (const [shape, allowed] of shapes)
  test(`${allowed ? 'allows' : 'refuses'} the shape ${shape}`, () => {
    const validate = () => validateSmokeProfileShape(`D:\\work\\test-results\\${shape}`, win32);
    if (allowed) validate();
    else assert.throws(validate, /不属于允许的/);
  });

test("follows Windows' rules for letter case and drives", () => {
  // `..x` is an ordinary name, since just a first part equal to `..` leads outside. Another drive
  // has no relative way, so `relative` returns an absolute path, which is refused too.
  const inside = (target: string) => isSameOrInside('C:\\Users\\Li\\AppData', target, win32);
  for (const target of ['c:\\users\\li\\appdata\\', 'C:/USERS/Li/AppData/x', 'C:\\Users\\Li\\AppData\\..x'])
    assert.ok(inside(target), target);
  for (const target of ['D:\\Users\\Li\\AppData\\x', 'C:\\Users\\Li', 'C:\\Users\\Li\\AppData2'])
    assert.ok(!inside(target), target);
  assert.ok(isSamePath('C:\\Work\\Profile', 'c:\\work\\profile\\', win32));
});
