// The bridge's request members for the translation materials.

export interface MaterialsCalls {
  getTranslationMaterials(request: unknown): unknown;
  addTranslationMaterial(request: unknown): unknown;
  cancelTranslationMaterial(): unknown;
  removeTranslationMaterial(request: unknown): unknown;
}
