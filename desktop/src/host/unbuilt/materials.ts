// Stands in for the translation materials, which are not built yet: there are none.
import { unbuilt } from './requests.ts';

export function createMaterialTermImport() {
  return Object.freeze({ async clear() {} });
}

export const unbuiltMaterialsRequests = unbuilt(
  'getTranslationMaterials',
  'addTranslationMaterial',
  'cancelTranslationMaterial',
  'removeTranslationMaterial',
);
