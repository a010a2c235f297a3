// How a page says that its script has run to the end, for whoever watches it from outside.

/** The page's performance mark at the end of a start-up that succeeded. */
export const STARTED_MARK = 'window-started';
