// Stands in for the translation materials, which are not built yet: there are none.
import type { PreparedMaterials } from '../../memory/session-context.ts';
import { unbuilt } from './requests.ts';

export function createMaterialTermImport() {
  return Object.freeze({ async clear() {} });
}

export const noPreparedMaterials = (): PreparedMaterials => ({
  revision: 0,
  preparedCount: 0,
  mergeInto: (context) => ({
    ...context,
    translationMaterials: { revision: 0, preparedCount: 0, includedCount: 0, excludedCount: 0 },
  }),
});

export const unbuiltMaterialsRequests = unbuilt(
  'getTranslationMaterials',
  'addTranslationMaterial',
  'cancelTranslationMaterial',
  'removeTranslationMaterial',
);
