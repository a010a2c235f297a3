// What stands on the two lines of the current sentence before anything was said.

export const CAPTION_PLACEHOLDERS = { source: '正在听…', translation: '开始说话后显示译文' } as const;
