// A row of the event tables: the fields that a sender gives, as a type, and the fields that never change, as values.

type FixedFields = Readonly<Record<string, string | number | boolean>>;

/** The detail of a report whose fields its sender defines. */
export type ReportFields = Readonly<Record<string, unknown>>;

export interface EventRow<Detail> {
  readonly fixed: FixedFields;
  readonly namesProvider: boolean;
  /** Never set: it only carries the type. */
  readonly detail?: Detail;
}

export const plain = <Detail = undefined>(fixed: FixedFields): EventRow<Detail> => ({ fixed, namesProvider: false });

/** The field `provider` is added when the event is sent. */
export const ofProvider = <Detail = undefined>(fixed: FixedFields): EventRow<Detail> => ({
  fixed,
  namesProvider: true,
});

/** The only detail that holds spoken text. A packaged build never sends it. */
export interface DevelopmentTranscript {
  readonly stage:
    | 'sentence-final'
    | 'provider-text'
    | 'provider-link'
    | 'subtitle-published'
    | 'split-tts-enqueued'
    | 'integrated-final-bound';
  readonly sourceText: string;
  readonly translationText: string;
  readonly connectionGeneration: number;
  readonly localUnitId?: string;
  readonly sourceProviderUnitId?: string;
  readonly translationProviderUnitId?: string;
}
