// The bridge's request members for the translation materials.
import type { TranslationMaterialsSnapshot } from './translation-materials.ts';

export interface MaterialsCalls {
  /**
   * The language is optional only here; adding and removing both require one.
   */
  getTranslationMaterials(request?: { readonly targetLanguage?: string }): TranslationMaterialsSnapshot;
  addTranslationMaterial(request: { readonly targetLanguage: string }): TranslationMaterialsSnapshot;
  /**
   * Takes no id or language, so the caller cannot choose what is cancelled.
   */
  cancelTranslationMaterial(): TranslationMaterialsSnapshot;
  removeTranslationMaterial(request: {
    readonly id: string;
    readonly targetLanguage: string;
  }): TranslationMaterialsSnapshot;
}
