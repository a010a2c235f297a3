// Stand-ins for the panels that are not built yet. They draw nothing, but keep the snapshots that others read.
import type { ReplySafetyReview } from '../../src/shared/public-chat/public-chat-replies.ts';
import type { Listener } from '../dom/listeners.ts';
import type { PanelPort } from './panel-ports.ts';

type Ports = PanelPort<'state', 'stores'>;

const nothing = () => {};
const nothingAsync = () => Promise.resolve();
const listeners: readonly Listener[] = [];

/**
 * The store's method is bound because it is handed over on its own and would otherwise lose its
 * "this".
 */
export const unbuiltMemory = ({ state }: Ports) => ({
  applyMemorySnapshot: state.stores.keepMemory.bind(state.stores),
  lockMemoryPanel: nothing,
  // No entry can be edited here, so the answer is fixed.
  isEditingMemoryEntry: () => false,
  loadMemoryUsage: nothingAsync,
  scheduleMemoryUsageRefresh: nothing,
  showOperationsNotice: nothing,
  startMaterialsPanel: nothing,
  refreshMaterials: nothing,
  updateMaterialsContext: nothing,
  listeners,
});

/**
 * Product knowledge and market compliance still reach the stores, where others read them. Drawing
 * them, like the dashboard and the assistant's events, does nothing.
 */
export const unbuiltBusiness = ({ state }: Ports) => ({
  applyProductKnowledge: state.stores.keepProductKnowledge.bind(state.stores),
  renderProductKnowledge: nothing,
  applyMarketCompliance: state.stores.keepMarketCompliance.bind(state.stores),
  renderMarketCompliance: nothing,
  applyBusinessDashboard: nothing,
  loadBusinessDashboard: nothingAsync,
  applyBusinessAssistantEvent: nothing,
  // The parameter is declared, though unused, to keep the call's type.
  renderReplySafetyCheck: (_review: ReplySafetyReview) => {},
  listeners,
});
