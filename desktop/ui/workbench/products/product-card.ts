// The product on the table. It can be switched during a session; the store behind it cannot be changed then.
import type { ProductKnowledgeSnapshotRecord } from '../../../src/shared/product-knowledge/product-maintenance.ts';
import { setDisabled } from '../../dom/busy.ts';
import { on } from '../../dom/listeners.ts';
import { setAttributes, setHidden, setOptions, setText, setValue } from '../../dom/update.ts';
import type { PanelPort } from '../panel-ports.ts';
import { createProductManagement, type ManagementPorts } from './product-management.ts';
import { productTitle } from './product-texts.ts';

/**
 * Includes what the management group needs, since the card creates that group and hands its own
 * ports on.
 */
type Ports = ManagementPorts &
  PanelPort<'messages', 'showWorkbenchMessage'> &
  PanelPort<'workbench', 'showSettingsSection' | 'showWorkspace'> & {
    readonly loadBusinessDashboard: () => Promise<void>;
  };

const NO_PRODUCT = '未使用商品参考';

/**
 * Snapshots come in through applyProductKnowledge, from outside or as the reply to an action here
 * or in the management group. It keeps the snapshot, draws it and then sets the locks; the caller
 * attaches the listeners and reports changes of the session's state through
 * renderProductKnowledge.
 */
export function createProductCard(ports: Ports) {
  const { host, elements, actions, messages, workbench } = ports;
  const { stores } = ports.state;
  const { productKnowledgeSelect: select, productKnowledgeSetCurrent: useButton } = elements;
  const controls = [useButton, elements.productKnowledgeClearCurrent];
  // applyChange is declared further down; this works because function declarations are hoisted.
  const management = createProductManagement(ports, applyChange);

  function drawChoice({ entries, context: { currentProduct } }: ProductKnowledgeSnapshotRecord): void {
    const approved = entries.filter(({ status }) => status === 'approved');
    const options = approved.map((entry) => ({ id: entry.id, label: productTitle(entry) }));
    // A current product keeps the panel in view even when no product is approved any more, so that
    // it can still be cleared.
    setHidden(elements.productKnowledgePanel, approved.length === 0 && !currentProduct);
    setText(elements.liveCurrentProduct, currentProduct?.name ?? NO_PRODUCT);
    setText(elements.liveProductCount, `${approved.length} 件`);
    setText(elements.productKnowledgeCurrentState, currentProduct ? `当前：${currentProduct.name}` : NO_PRODUCT);
    setAttributes(elements.productKnowledgeCurrentState, { 'data-state': currentProduct ? 'passed' : 'review' });
    setOptions(select, [{ id: '', label: approved.length > 0 ? '可选择已确认的商品参考' : NO_PRODUCT }, ...options]);
    setDisabled(elements.productKnowledgeClearCurrent, !currentProduct);
  }

  function renderUseButton(): void {
    setDisabled(useButton, select.value === '');
  }

  /** Runs at every change of the session's state, so it leaves the lists alone. */
  function renderProductKnowledge(): void {
    const current = stores.currentProductKnowledge?.context.currentProduct;
    // A current product that has lost its approval is not among the options, so the choice falls
    // back to the placeholder. Without a current product the seller's unfinished choice is left
    // alone.
    if (current) setValue(select, current.status === 'approved' ? current.id : '');
    // Has to follow setValue: setting a value from code fires no change event, so the listener
    // would not update the button.
    renderUseButton();
    management.lock();
  }

  function applyProductKnowledge(snapshot: ProductKnowledgeSnapshotRecord): void {
    // Compares by identity. A snapshot must be replaced, never altered in place, or the change
    // would not be drawn.
    if (snapshot !== stores.currentProductKnowledge) {
      // Keep it before drawing: the management group reads the current product and the import
      // batches from the store, not from its argument, and would otherwise show the old ones.
      stores.keepProductKnowledge(snapshot);
      drawChoice(snapshot);
      management.draw(snapshot);
    }
    // Runs for a known snapshot too, so the locks are brought up to date even when nothing is
    // redrawn.
    renderProductKnowledge();
  }

  // Every change made here ends in this function. The returned promise lets the action wait until
  // the dashboard has been loaded again.
  function applyChange(snapshot: ProductKnowledgeSnapshotRecord): Promise<void> {
    applyProductKnowledge(snapshot);
    return ports.loadBusinessDashboard();
  }

  const setCurrentProductFromSelect = () =>
    actions.runAction({ controls, failureText: '无法切换当前商品' }, async () => {
      // Looks the choice up in the kept snapshot, which also supplies the name for the message.
      // The placeholder matches no entry and leads to the hint.
      const entry = stores.currentProductKnowledge?.entries.find(({ id }) => id === select.value);
      if (!entry) return messages.showWorkbenchMessage('请先选择一项已审批商品。');
      await applyChange(await host.setCurrentProduct(entry.id));
      return `本场当前商品已切换为“${entry.name}”；后续指代会优先按这项资料判断。`;
    });

  const clearCurrentProductSelection = () =>
    actions.runAction({ controls, failureText: '无法清除当前商品' }, async () => {
      await applyChange(await host.clearCurrentProduct());
      return '已清除本场当前商品；商品指代未再次确认前不会生成商品话术。';
    });

  function openProductSettings(): void {
    workbench.showSettingsSection('products');
    workbench.showWorkspace('setup');
  }

  return {
    applyProductKnowledge,
    renderProductKnowledge,
    listeners: [
      on(select, 'change', renderUseButton),
      on(useButton, 'click', setCurrentProductFromSelect),
      on(elements.productKnowledgeClearCurrent, 'click', clearCurrentProductSelection),
      on(elements.liveProductSwitch, 'click', openProductSettings),
      ...management.listeners,
    ],
  };
}
