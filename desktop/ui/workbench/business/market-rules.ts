// The market rule library's panel. It draws the host's last snapshot, and is locked while a session runs.
import type { MarketComplianceSnapshot, MarketRule } from '../../../src/shared/business/market-rules.ts';
import { setDisabled } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { setAttributes, setText } from '../../dom/update.ts';
import { createRecordList } from '../lists/record-list.ts';
import type { PanelPort, PanelPorts } from '../panel-ports.ts';
import { ruleRow } from './business-rows.ts';
import { createMarketRuleActions, type RuleActionPorts } from './market-rule-actions.ts';

type Ports = RuleActionPorts & Pick<PanelPorts, 'elements'> & PanelPort<'state', 'live'>;

const NO_RULES = '软件没有内置权威规则。请导入负责人核对过的草稿规则包，再逐项审批；无命中不等于合规。';

export function createMarketRules(ports: Ports) {
  const { elements } = ports;
  const { stores, live } = ports.state;
  const {
    marketComplianceImport: importButton,
    marketComplianceExport: exportButton,
    marketComplianceRollback: rollbackButton,
  } = elements;
  // The function passed here is declared further down. Hoisting makes that work, and it lets each
  // action hand a new snapshot back to the panel.
  const ruleActions = createMarketRuleActions(ports, applyMarketCompliance);
  const list = createRecordList(elements.marketComplianceList, {
    keyOf: ({ id }: MarketRule) => id,
    view: ruleRow,
    actions: { approve: ruleActions.approveMarketRule, disable: ruleActions.disableMarketRule },
  });

  // Later imports with another status are passed over: if the last of three is not committed, the
  // second one's id is returned. Without a snapshot or a committed import the result is undefined,
  // which keeps the rollback button locked.
  const lastImportId = () =>
    stores.currentMarketCompliance?.imports.findLast(({ status }) => status === 'committed')?.importId;

  function draw({ approvedRuleCount, rules, disclaimer }: MarketComplianceSnapshot): void {
    const line = setAttributes(elements.marketComplianceState, {
      'data-state': approvedRuleCount ? 'passed' : 'review',
    });
    setText(line, approvedRuleCount ? `${approvedRuleCount} 条已审批规则` : '没有已审批规则');
    setText(elements.marketComplianceDisclaimer, disclaimer);
    // Export depends on the rules alone, so it stays usable while a session runs.
    setDisabled(exportButton, rules.length === 0);
    list.draw(rules, NO_RULES);
  }

  /** Runs at every change of the session's state, so it changes only the locks. */
  function renderMarketCompliance(): void {
    setDisabled(importButton, live.liveRunning);
    setDisabled(rollbackButton, live.liveRunning || !lastImportId());
    list.lock(live.liveRunning);
  }

  // Snapshots are compared by identity. The same object again costs no redraw, but the locks are
  // set in either case. The snapshot must be kept before that, because the rollback lock reads its
  // imports from the store.
  function applyMarketCompliance(snapshot: MarketComplianceSnapshot): void {
    if (snapshot !== stores.currentMarketCompliance) {
      stores.keepMarketCompliance(snapshot);
      draw(snapshot);
    }
    renderMarketCompliance();
  }

  // The rollback listener looks up the import id at the click, so it follows the snapshot held
  // then and not the one from when the panel was made.
  return {
    applyMarketCompliance,
    renderMarketCompliance,
    listeners: [
      on(importButton, 'click', () => ruleActions.importMarketComplianceRules(importButton)),
      on(exportButton, 'click', () => ruleActions.exportMarketRules(exportButton)),
      on(rollbackButton, 'click', () => ruleActions.rollbackMarketRuleImport(lastImportId(), rollbackButton)),
    ],
  };
}
