// The script of the subtitle overlay: draws what the host sends, reports the caption's place, and confirms each draw.
import type { HostBridge } from '../src/shared/bridge/bridge-sides.ts';
import type { Rectangle } from '../src/shared/geometry.ts';
import { isCaptionRectangle, type OverlayPayload } from '../src/shared/host/overlay.ts';
import { STARTED_MARK } from '../src/shared/host/started-mark.ts';
import { CaptionReporter } from './caption/caption-reporter.ts';
import { captionView } from './caption/caption-view.ts';
import { elementById } from './dom/element-by-id.ts';
import { setForeignText } from './dom/text-script.ts';

declare const morvikHost: HostBridge;

const root = elementById('overlay-root');
const caption = elementById('overlay-caption');
const translationLine = elementById('overlay-translation');
const sourceLine = elementById('overlay-source');
let drawn: OverlayPayload | null = null;

function measureCaption(): Rectangle | null {
  if (root.matches('.empty:not(.idle)')) return null;
  const { x, y, width, height } = caption.getBoundingClientRect();
  const bounds = { x, y, width, height };
  return isCaptionRectangle(bounds) ? bounds : null;
}

const reporter = new CaptionReporter({
  measure: measureCaption,
  send: morvikHost.setOverlayInteractiveBounds,
  atNextFrame: (run) => requestAnimationFrame(run),
});

function draw(payload: OverlayPayload): void {
  const { itemId, states, fontSize, translation, source } = captionView(payload);
  root.dataset.itemId = itemId;
  for (const [state, holds] of Object.entries(states)) root.classList.toggle(state, holds);
  root.style.setProperty('--subtitle-size', `${fontSize}px`);
  setForeignText(translationLine, translation);
  setForeignText(sourceLine, source);
  sourceLine.hidden = !source;
}

function confirmAtNextFrame(payload: OverlayPayload): void {
  const { renderExpected, translation, requestId } = payload;
  if (!renderExpected || !translation || requestId === undefined) return;
  requestAnimationFrame(() => {
    // The confirmation only feeds a health figure, so a failure to send it can be ignored.
    if (payload === drawn && !document.hidden) morvikHost.confirmOverlayRendered(requestId).catch(() => {});
  });
}

/** On a display of another scale the window may keep its size in the page's pixels, which raises no `resize`. */
function reportAtEachScale(): void {
  const followScale = () => {
    reporter.reportEvenIfUnchanged();
    reportAtEachScale();
  };
  matchMedia(`(resolution: ${devicePixelRatio}dppx)`).addEventListener('change', followScale, { once: true });
}

morvikHost.onOverlayPayload((payload) => {
  // The host repeats its payload whenever it has forgotten the rectangle. A page that keeps its timers at full speed
  // while hidden gets no other sign that its window was hidden and shown again.
  const repeated = payload.requestId === drawn?.requestId;
  drawn = payload;
  draw(payload);
  if (repeated) reporter.reportEvenIfUnchanged();
  else reporter.report();
  confirmAtNextFrame(payload);
});
new ResizeObserver(() => reporter.report()).observe(caption);
addEventListener('resize', () => reporter.reportEvenIfUnchanged());
reportAtEachScale();
document.addEventListener('visibilitychange', () => reporter.reportEvenIfUnchanged());
performance.mark(STARTED_MARK);
