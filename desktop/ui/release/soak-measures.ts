// What a long trial run of the voice reads off the page: which of its cues is playing, and how full the heap is.

/** The number in "candidate-cue-12"; NaN for any other id. */
export function candidateCueIndex(id: string): number {
  return Number(/^candidate-cue-(\d+)$/.exec(id)?.[1]);
}

type HeapFigures = Record<'usedJSHeapSize' | 'totalJSHeapSize' | 'jsHeapSizeLimit', number | null>;

/** Only Chromium provides these figures. */
export function rendererHeapSnapshot(): HeapFigures & { readonly available: boolean } {
  const { memory } = performance as { memory?: HeapFigures };
  return {
    available: memory !== undefined,
    usedJSHeapSize: memory?.usedJSHeapSize ?? null,
    totalJSHeapSize: memory?.totalJSHeapSize ?? null,
    jsHeapSizeLimit: memory?.jsHeapSizeLimit ?? null,
  };
}
