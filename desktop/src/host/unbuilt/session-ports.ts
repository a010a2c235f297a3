// What a start and a stop are told by the features that are not built yet: nothing is busy, and nothing is kept.
import { NOT_BUILT } from './requests.ts';

const notBuilt = () => Promise.reject(new Error(NOT_BUILT));

export const unbuiltTermMemory = {
  getRecoveryStatus: () => ({ requiresAcknowledgement: false, acknowledged: false }),
  beginSession() {},
  transferSession: () => ({ transferred: false, active: true }),
  endSession: () => ({ cleared: false, correctionCount: 0 }),
};

export const unbuiltMaterials = { materialsBusy: () => false };

export const unbuiltLiveContext = {
  contextControlBusy: () => false,
  syncLiveContextProductSources() {},
  async activateContextMemory() {},
};

export const unbuiltHistory = { beginHistory: notBuilt };

export const unbuiltProducts = {
  importBusy: () => false,
  dropPendingImport() {},
  clearCurrentProduct() {},
  publishProductKnowledge() {},
};

export const unbuiltPublicChat = { start: notBuilt };
