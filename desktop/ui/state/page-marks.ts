// The `data-*` marks on the page's body. The style rules read them to decide what is displayed.
import { isOneOf } from '../../src/shared/values.ts';
import { setAttributes } from '../dom/update.ts';
import { LIVE_PANELS, RUNTIME_STATES, SETTINGS_SECTIONS, WORKSPACE_VIEWS } from './view-states.ts';

/**
 * Lists the values that each mark may have, from which the types of both functions follow, so that
 * the compiler refuses to write an unlisted one and a reader treats it as absent.
 */
const PAGE_MARKS = {
  'runtime-state': RUNTIME_STATES,
  'workspace-view': WORKSPACE_VIEWS,
  'settings-section': SETTINGS_SECTIONS,
  'anchor-panel': LIVE_PANELS,
  'readiness-detail-open': ['true'],
  'public-chat-running': ['true'],
  'payment-features': ['visible', 'hidden'],
  'membership-features': ['visible', 'hidden'],
} as const;

type PageMark = keyof typeof PAGE_MARKS;
type MarkValue<Mark extends PageMark> = (typeof PAGE_MARKS)[Mark][number];

/** Null removes the mark. */
export function writePageMark<Mark extends PageMark>(mark: Mark, value: MarkValue<Mark> | null): void {
  setAttributes(document.body, { [`data-${mark}`]: value });
}

export function readPageMark<Mark extends PageMark>(mark: Mark): MarkValue<Mark> | null {
  const value = document.body.getAttribute(`data-${mark}`);
  // An unset attribute and an unlisted value both read as null, so a caller cannot tell them
  // apart.
  return isOneOf<MarkValue<Mark>>(value, PAGE_MARKS[mark]) ? value : null;
}
