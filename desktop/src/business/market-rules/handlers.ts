// The bridge's members that list, import, approve, roll back and export market rules. Their rows refuse changes while live.
import { readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import { jsonText } from '../../base/durable-json.ts';
import type { FileDialogs } from '../../base/file-dialogs.ts';
import type { Log } from '../../base/log.ts';
import { replaceFile } from '../../base/replace-file.ts';
import type { PushEvent } from '../../shared/bridge/bridge-events.ts';
import type { BridgeHandlers } from '../../shared/bridge/bridge-sides.ts';
import {
  DISCLAIMER,
  type MarketComplianceEvent,
  type MarketRuleImportPreflightReply,
} from '../../shared/business/market-rules.ts';
import { createPendingConfirmation } from '../../shared/pending-confirmation.ts';
import { fieldsOf } from '../../shared/unchecked.ts';
import { decodeStrictUtf8 } from '../../shared/utf8.ts';
import { parseJson } from '../../shared/values.ts';
import { isDamaged } from './library-file.ts';
import type { MarketComplianceRuleStore } from './market-compliance-rules.ts';
import { MAX_IMPORT_BYTES, type MarketRuleImportPlan } from './rule-package.ts';
import { marketComplianceSnapshot } from './snapshot.ts';

/**
 * The clock can be passed in, because a checked import waits for confirmation and can expire.
 */
interface MarketRulePorts {
  readonly store: MarketComplianceRuleStore;
  readonly dialogs: FileDialogs;
  readonly push: PushEvent;
  readonly log: Log;
  readonly now?: () => number;
}

/**
 * Reported as the only issue of a package that is otherwise valid but holds approved rules.
 */
const REAPPROVAL_REQUIRED = {
  code: 'local-reapproval-required',
  message: '导入包中不能直接携带已审批状态；请把规则改为草稿，导入后由本机负责人逐项审批。',
} as const;

async function readPackageFile(path: string): Promise<unknown> {
  // The size is asked of the file system first, so an oversized file is refused before its content
  // is loaded into memory.
  if ((await stat(path)).size > MAX_IMPORT_BYTES) throw new Error(`市场规则包不能超过 ${MAX_IMPORT_BYTES} 字节`);
  // Read leniently, a file in another encoding would be imported with terms that never match.
  const content = parseJson(decodeStrictUtf8(await readFile(path)) ?? '');
  if (content === undefined) throw new Error('市场规则包不是有效 JSON');
  return content;
}

export function createMarketRuleHandlers({ store, dialogs, push, log, now = Date.now }: MarketRulePorts) {
  // Keeps the checked plan on this side between preflight and commit. The caller confirms with a
  // token and does not send the rules back, so what is imported is the plan that was checked.
  const pendingImport = createPendingConfirmation<MarketRuleImportPlan>(now, {
    missing: '市场规则预检结果不存在，请重新选择文件',
    expired: '市场规则预检结果已过期，请重新选择文件',
  });

  // Call this after the store has changed, since the snapshot is taken here. The same snapshot is
  // pushed to listeners and returned for the caller's reply, so both show one state.
  function publishMarketCompliance(kind: MarketComplianceEvent['kind']) {
    const snapshot = marketComplianceSnapshot(store);
    push('onMarketComplianceEvent', { kind, snapshot });
    return snapshot;
  }

  /** An approval must be given on this machine, so a package that brings its own is refused. */
  function offerImport(plan: MarketRuleImportPlan, filename: string): MarketRuleImportPreflightReply {
    const { valid, summary, issues, warnings, baseRevision } = plan;
    const findings = { canceled: false, filename, summary, issues, warnings } as const;
    // Both conditions are needed: a package can be valid in form and still hold approved rules.
    if (valid && summary.approved === 0) {
      const confirmation = pendingImport.hold(plan);
      log('market_compliance.import_preflight_passed', {
        ruleCount: summary.total,
        approvedCount: summary.approved,
        baseRevision,
      });
      return { ...findings, valid, ...confirmation, disclaimer: DISCLAIMER };
    }
    // A refused file also discards the plan held from an earlier one. Otherwise its token could
    // still import a package that is no longer the one last shown.
    pendingImport.drop();
    // A valid plan gets here only because of its approved rules and has no issue to match, so the
    // count is set to 1, in step with the single issue returned below.
    const detail = valid ? { issueCount: 1, reason: REAPPROVAL_REQUIRED.code } : { issueCount: issues.length };
    log('market_compliance.import_preflight_failed', detail);
    return { ...findings, valid: false, issues: valid ? [REAPPROVAL_REQUIRED] : issues };
  }

  return {
    getMarketCompliance: () => marketComplianceSnapshot(store),

    async preflightMarketComplianceImport() {
      const path = await dialogs.chooseFileToOpen({
        title: '选择市场文化与直播合规规则包 JSON',
        filters: [{ name: '市场规则包', extensions: ['json'] }],
      });
      // Cancelling returns before the pending plan is touched, so a package checked earlier can
      // still be confirmed.
      if (!path) return { canceled: true };
      return offerImport(store.preflightImport(await readPackageFile(path)), basename(path));
    },

    commitMarketComplianceImport(request) {
      const { confirmed, token, actor } = fieldsOf(request);
      // Only the value true counts as consent. A text such as "true" or the number 1 is refused.
      if (confirmed !== true) throw new Error('必须明确确认预检结果后才能导入市场规则');
      // The plan is dropped only after the store has accepted it. If commitImport throws, it stays
      // held and can be tried again until it expires. After success the drop stops the same token
      // from importing twice.
      const { importRecord } = store.commitImport(pendingImport.find(token), { actor });
      pendingImport.drop();
      const snapshot = publishMarketCompliance('import-committed');
      const { importId, packageId, changes } = importRecord;
      log('market_compliance.import_committed', { importId, packageId, ruleCount: changes.length });
      return { importRecord, snapshot };
    },

    setMarketComplianceRuleStatus(request) {
      const { confirmed, id, status, actor, expectedRevision, reviewer, approvedAt, reviewReference } =
        fieldsOf(request);
      if (confirmed !== true) throw new Error('必须由操作人明确确认后才能变更市场规则状态');
      // Anything but the two named states becomes "draft", so a misspelt or missing status can
      // never approve a rule.
      const wanted = status === 'approved' || status === 'disabled' ? status : 'draft';
      const approval = { reviewer, approvedAt, reviewReference };
      // The event and the log entry follow the store's change, so a refused change throws before
      // either is sent. Both the reply and the log use the rule that the store returns, not the
      // requested values.
      const { rule } = store.setRuleStatus(id, wanted, { actor, expectedRevision, approval });
      const snapshot = publishMarketCompliance('rule-status-changed');
      log('market_compliance.rule_status_changed', { ruleId: rule.id, version: rule.version, status: rule.status });
      return { rule, snapshot };
    },

    rollbackMarketComplianceImport(request) {
      const { confirmed, importId, actor, expectedRevision } = fieldsOf(request);
      if (confirmed !== true) throw new Error('必须明确确认后才能回滚规则包');
      // The caller's revision goes along with the request, and listeners are told only once the
      // rollback has returned.
      const { importRecord } = store.rollbackImport(importId, { actor, expectedRevision });
      const snapshot = publishMarketCompliance('import-rolled-back');
      log('market_compliance.import_rolled_back', {
        importId: importRecord.importId,
        packageId: importRecord.packageId,
      });
      return { importRecord, snapshot };
    },

    async exportMarketCompliance() {
      const filePath = await dialogs.chooseFileToSave({
        title: '导出市场文化与直播合规规则',
        filters: [{ name: '市场规则', extensions: ['json'] }],
        fileName: (date) => `汀帆同传-市场规则-${date}.json`,
      });
      if (!filePath) return { canceled: true };
      // Reading waits until the path is chosen, so a change made while the dialog was open is part
      // of the copy.
      const read = store.readAfresh();
      // A damaged library reads as empty, and that must never replace the seller's last good copy.
      if (isDamaged(read)) throw new Error(read.recovery.warnings[0]);
      // The count and the log entry come after the write, so a failed write reports no export.
      await replaceFile(filePath, jsonText(read.state));
      const ruleCount = read.state.rules.length;
      log('market_compliance.exported', { ruleCount, includesSecrets: false });
      return { canceled: false, filePath, ruleCount };
    },
  } satisfies Partial<BridgeHandlers>;
}
