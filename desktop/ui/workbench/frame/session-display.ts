// Where a session's texts go: the status strip, the captions, the metrics and the level bar.
import { setText } from '../../dom/update.ts';
import type { SessionDisplay } from '../../session/session-ports.ts';
import type { UiElements } from '../../state/elements/ui-elements.ts';
import { writeMessage } from '../../state/message-line.ts';

/**
 * Three members of the session's display are taken out of this type, so whoever builds the full
 * display has to supply them from elsewhere.
 */
interface SessionTexts extends Omit<
  SessionDisplay,
  'showWorkbenchMessage' | 'setRuntimeState' | 'suggestCorrectionSource'
> {
  /** Leaves the session's summary as it is. */
  showSessionDetail(detail: string): void;
}

/**
 * Keeps no state of its own. In showServiceStatus, showMetric and showLine the name passed in is
 * itself the key of an element, so a new line or metric needs an element of the same name.
 */
export function createSessionDisplay(elements: UiElements): SessionTexts {
  return {
    showSessionStatus(summary, detail) {
      setText(elements.sessionSummary, summary);
      setText(elements.sessionDetail, detail);
    },
    showSessionDetail: (detail) => setText(elements.sessionDetail, detail),
    showServiceStatus: (line, text) => writeMessage(elements[line], text),
    showMicrophoneStatus(summary, detail) {
      setText(elements.micSummary, summary);
      setText(elements.micDetail, detail);
    },
    showMicrophoneLevel(percent) {
      elements.micLevel.style.width = `${percent}%`;
    },
    showMetric: (metric, text) => setText(elements[metric], text),
    showLine: (line, text) => setText(elements[line], text),
  };
}
