// What the manifest says about the two programs and the model: where their files lie, and each file's size and digest.
import shipped from './product-local-ai-manifest.json' with { type: 'json' };

/** Null until `npm run pin-local-ai` has measured the real file. */
export interface Pin {
  readonly bytes: number | null;
  readonly sha256: string | null;
}

export interface PinnedFile extends Pin {
  /** Relative to the runtime folder, with forward slashes. */
  readonly path: string;
}

interface Download extends Pin {
  readonly name: string;
  readonly license: string;
  readonly file: string;
  readonly source: string | null;
  readonly url: string | null;
}

export const DOWNLOADS = ['ocr', 'llama', 'model'] as const;
export const OCR_MODELS = ['det', 'cls', 'rec', 'keys'] as const;

export type OcrFiles = Readonly<Record<'exe' | (typeof OCR_MODELS)[number], string>>;

export interface LocalAiManifest extends Readonly<Record<(typeof DOWNLOADS)[number], Download>> {
  readonly schemaVersion: number;
  readonly runtimeVersion: string;
  readonly layout: { readonly model: string; readonly llama: { readonly exe: string }; readonly ocr: OcrFiles };
  readonly runtimeFiles: readonly (PinnedFile & { readonly component: string })[];
}

export const SHIPPED_MANIFEST: LocalAiManifest = shipped;

/** Without all its sizes and digests a manifest can verify nothing, so nothing may be downloaded or started. */
export function isPinned(manifest: LocalAiManifest): boolean {
  const pins = [...DOWNLOADS.map((download) => manifest[download]), ...manifest.runtimeFiles];
  return pins.every(({ bytes, sha256 }) => bytes !== null && sha256 !== null);
}
