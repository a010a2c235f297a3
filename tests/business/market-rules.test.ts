// The market rules through the bridge: from the real main page with its dialogs, and in a host inside this process.
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { temporaryFolder } from '../../desktop/src/base/testing/temporary-folder.ts';
import {
  approval,
  approved,
  byWang,
  openLibrary,
  rule,
  rulePackage,
} from '../../desktop/src/business/testing/rules.ts';
import { startedHost } from '../../desktop/src/host/testing/started-host.ts';
import { startDesktop } from '../harness/desktop.ts';
import { killWhileWriting } from '../harness/kill-while-writing.ts';
import { launchAccepted } from '../harness/started-application.ts';

const confirmed = { ...byWang, confirmed: true };
/**
 * The difference applies to the first rule only; the second always stays as the helper makes it.
 */
const packageText = (difference = {}) => JSON.stringify(rulePackage('demo', [rule('aaa', difference), rule('bbb')]));

test('a seller imports, rolls back, imports again, approves and exports; a damaged library is left alone', async (t) => {
  const desktop = await startDesktop(t);
  const { ask, chooseFile, pressDialogButton } = await launchAccepted(desktop);
  /** Waits for the dialog to close even when the request is refused, so that the next one finds its own dialog. */
  async function withFile<Reply>(path: string, reply: Promise<Reply>): Promise<Reply> {
    // The request is already under way when the file is chosen, since its dialog waits for that
    // choice. A refusal is swallowed here and reaches the caller through the returned promise.
    await Promise.all([chooseFile(path), Promise.allSettled([reply])]);
    return reply;
  }
  const packageFile = join(desktop.folder, '规则包.json');
  const exportFile = join(desktop.folder, '导出.json');
  const library = join(desktop.userData, 'market-compliance-rules-v1.json');
  async function importPackage() {
    const passed = await withFile(packageFile, ask('preflightMarketComplianceImport'));
    // Only a passed preflight has a token. Otherwise the whole answer becomes the failure's
    // message.
    assert.ok('token' in passed, JSON.stringify(passed));
    return (await ask('commitMarketComplianceImport', { token: passed.token, ...confirmed })).importRecord.importId;
  }
  const approve = () =>
    ask('setMarketComplianceRuleStatus', { id: 'rule_aaa', status: 'approved', ...approval, ...confirmed });
  const rollBack = (importId: string) => ask('rollbackMarketComplianceImport', { importId, ...confirmed });

  writeFileSync(packageFile, packageText());
  assert.deepEqual((await rollBack(await importPackage())).snapshot.rules, []);
  const importId = await importPackage();
  // Revision 4 counts each change: import, rollback, second import and approval.
  assert.partialDeepStrictEqual((await approve()).snapshot, { revision: 4, approvedRuleCount: 1 });
  assert.partialDeepStrictEqual(await withFile(exportFile, ask('exportMarketCompliance')), { ruleCount: 2 });
  const good = readFileSync(library, 'utf8');
  // The export has the same text as the library, so this one copy serves for both comparisons
  // below.
  assert.equal(readFileSync(exportFile, 'utf8'), good);

  // Cuts the library off after 500 characters, which leaves broken JSON.
  writeFileSync(library, good.slice(0, 500));
  // The page can still start: the damage arrives as a warning and not as a failed request.
  assert.match((await ask('getBootstrap')).marketCompliance.recovery.warnings[0]!, /规则库格式无效/);
  // One after another, because each import needs the file dialog for itself.
  for (const change of [importPackage, approve, () => rollBack(importId)]) await assert.rejects(change(), /拒绝覆盖/);
  // The export file exists already, so the dialog asks whether to replace it. Both sides run
  // together, because the request can't end before its dialogs are answered.
  await Promise.all([
    assert.rejects(ask('exportMarketCompliance'), /规则库格式无效/),
    chooseFile(exportFile).then(() => pressDialogButton('替换')),
  ]);
  // Although the replacement was confirmed, the failed export has left the earlier file as it was.
  assert.equal(readFileSync(exportFile, 'utf8'), good);
  assert.equal(readFileSync(library, 'utf8'), good.slice(0, 500));
});

test('a pending import outlives an unreadable file, but not a refused package or ten minutes', async (t) => {
  // Only the date is mocked, so real timers still run and the host keeps working while the test
  // moves the clock.
  t.mock.timers.enable({ apis: ['Date'], now: Date.now() });
  const { ask, platform, pushed } = await startedHost(t);
  const file = (platform.dialogs.chosenFile = join(temporaryFolder(t), 'package.json'));
  function preflight(content: string | Buffer) {
    writeFileSync(file, content);
    return ask('preflightMarketComplianceImport');
  }
  // Returns the commit with its token bound, so a test can let something happen between the
  // preflight and the commit.
  async function pendingCommit() {
    const passed = await preflight(packageText());
    assert.ok('token' in passed);
    return (difference = {}) =>
      ask('commitMarketComplianceImport', { token: passed.token, ...confirmed, ...difference });
  }

  const voided = await pendingCommit();
  // A package whose rule arrives already approved is refused, and that refusal also voids the
  // earlier token.
  assert.partialDeepStrictEqual(await preflight(packageText(approved)), {
    valid: false,
    issues: [{ code: 'local-reapproval-required' }],
  });
  await assert.rejects(voided(), /预检结果不存在/);

  const late = await pendingCommit();
  // One millisecond more than ten minutes.
  t.mock.timers.tick(600_001);
  await assert.rejects(late(), /已过期/);

  const commit = await pendingCommit();
  // Each run of characters outside printable ASCII becomes the bytes B9 E6, written one byte per
  // character. B9 can't begin a character in UTF-8, so the file is not valid text.
  const inGbk = Buffer.from(packageText().replace(/[^ -~]+/g, '\xb9\xe6'), 'latin1');
  await assert.rejects(preflight(inGbk), /市场规则包不是有效 JSON/);
  // 512 KiB and one byte, just over the limit.
  await assert.rejects(preflight(' '.repeat(524_289)), /不能超过 524288 字节/);
  // Only the boolean counts as a confirmation, not the word.
  await assert.rejects(commit({ confirmed: 'true' }), /必须明确确认/);
  await assert.rejects(commit({ actor: '' }), /操作人不能为空/);
  // The token has survived two unreadable files and two refused commits.
  await commit();
  // One event in all: neither the refused packages nor the refused commits have told the page of a
  // change.
  assert.deepEqual(
    pushed('onMarketComplianceEvent').map(({ kind }) => kind),
    ['import-committed'],
  );
});

test('a writer that is killed leaves the old library or the new one', async (t) => {
  const { store, filePath } = openLibrary(t);
  for (let round = 0; round < 8; round++) {
    // The last line printed is the revision of the last change known to be finished.
    const answered = Number((await killWhileWriting('tests/business/rule-writer.ts', [filePath])).at(-1));
    const { state, recovery } = store.load();
    assert.equal(recovery.kind, 'current');
    // The kill may fall between saving and printing. After a printed 7, the library may hold 7 or
    // 8, but nothing older or newer.
    assert.ok([answered, answered + 1].includes(state.revision));
    // The writer gives the rule the number of the revision it is about to create, so a difference
    // would mean a mixture of two saves.
    assert.equal(state.rules[0]?.version, state.revision);
  }
});
