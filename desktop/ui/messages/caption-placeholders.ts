// Fixed texts that stand in for a sentence or its translation.

/** On the two lines of the current sentence before anything was said. */
export const CAPTION_PLACEHOLDERS = { source: '正在听…', translation: '开始说话后显示译文' } as const;

/** Below a sentence whose translation has not come yet. */
export const TRANSLATING = '正在翻译…';

/** Above a translation, until it is known what was said. */
export const UNKNOWN_SOURCE = '原话暂未关联';
