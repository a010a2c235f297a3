// This session's sentences in the live translation card, and the card's detail view.
import { on } from '../../dom/listeners.ts';
import { setText } from '../../dom/update.ts';
import { UNKNOWN_SOURCE } from '../../messages/caption-placeholders.ts';
import { createDetailView } from '../lists/detail-view.ts';
import { postponerOf } from '../lists/hidden-list.ts';
import { createReadersPlace, markPlace } from '../lists/readers-place.ts';
import type { Port, WorkbenchPorts } from '../workbench-ports.ts';
import { createSentenceRows, emptyListNote, type ListedSentence, type SentenceRows } from './sentence-rows.ts';

/** A list this short costs nothing, so it is drawn even under the shell. A day's sale has thousands of rows. */
const SHORT_LIST_ROWS = 50;

export function createHistoryList({ elements, state }: Pick<WorkbenchPorts, 'elements'> & Port<'state', 'live'>) {
  const { translationHistoryList: list, translationDetailList: detailList } = elements;
  // Holds all of the session's sentences, drawn or not. Setting a known key keeps its place in a
  // Map, so a corrected sentence does not move to the end.
  const translationHistoryItems = new Map<string, ListedSentence>();
  // At most two keys: adding c to a and b leaves b and c. A correction of an older sentence does
  // not change them.
  let newestKeys: readonly string[] = [];
  const rows = createSentenceRows(list, elements.translationHistoryEmpty);
  const detailRows = createSentenceRows(detailList, emptyListNote('本场还没有完成的翻译'));
  const place = createReadersPlace(list, elements.translationHistoryNewItems, elements.translationHistoryNewItemsCount);
  const detail = createDetailView({
    card: elements.translationDetailView.parentElement!,
    view: elements.translationDetailView,
    back: elements.translationDetailBack,
    opener: elements.translationHistoryDetail,
    cover: place.leave,
  });

  // The late draw starts from the whole map, so sentences and corrections that were skipped
  // meanwhile all appear.
  const postponed = postponerOf(list, () => drawAll(rows));
  // With 50 sentences the list is drawn without asking; from 51 on, the postponer decides. The new
  // sentence is already in the map when this is asked, so it counts.
  const waits = () => translationHistoryItems.size > SHORT_LIST_ROWS && postponed();

  // Each new row goes on top, so drawing the oldest sentence first leaves the newest one at the
  // top.
  function drawAll(into: SentenceRows): void {
    into.clear();
    for (const sentence of translationHistoryItems.values()) into.draw(sentence);
  }

  function renderHistoryCount(): void {
    const text = `${translationHistoryItems.size} 句 · 仅保留本场`;
    setText(elements.translationHistoryCount, text);
    setText(elements.translationDetailCount, text);
  }

  function addSentence(sentence: ListedSentence): void {
    state.live.countRecap('sentences');
    newestKeys = [...newestKeys.slice(-1), sentence.key];
    if (!waits()) place.addRow(() => rows.draw(sentence));
    renderHistoryCount();
  }

  // The first call for a key adds a sentence, and later ones correct it. Only the first adds to
  // the recap and the count. A blank key or a blank translation is ignored, so a correction cannot
  // empty a row.
  function recordTranslationHistory(givenKey: string, source: string, translation: string): void {
    const key = givenKey.trim();
    if (!key || !translation.trim()) return;
    const known = translationHistoryItems.get(key);
    const sentence = {
      key,
      source: source.trim() || (known?.source ?? UNKNOWN_SOURCE),
      translation: translation.trim(),
    };
    translationHistoryItems.set(key, sentence);
    if (!known) addSentence(sentence);
    else if (!waits()) rows.draw(sentence);
    if (!detail.isOpen()) return;
    // A new sentence adds a row at the top and would shift what is being read, so the place is
    // marked before the draw and restored after it. A correction only changes the texts of a row
    // already there.
    const restorePlace = known ? null : markPlace(detailList);
    detailRows.draw(sentence);
    restorePlace?.();
  }

  // The map and the newest keys are emptied together, because newestSentences looks each key up
  // and relies on finding it.
  function clearTranslationHistory(): void {
    translationHistoryItems.clear();
    newestKeys = [];
    rows.clear();
    detailRows.clear();
    place.showNewest();
    renderHistoryCount();
  }

  // The detail rows are not kept up while the view is closed, so they are built from the map on
  // opening.
  function openTranslationDetail(): void {
    drawAll(detailRows);
    renderHistoryCount();
    detail.open();
  }

  // Drops the rows too, so a closed view does not hold a second copy of a long session.
  function closeTranslationDetail(): void {
    detail.close();
    detailRows.clear();
  }

  return {
    recordTranslationHistory,
    clearTranslationHistory,
    closeTranslationDetail,
    /** The oldest first. */
    sentences: (): ListedSentence[] => [...translationHistoryItems.values()],
    /** The two that were added last, the older one first. */
    newestSentences: (): ListedSentence[] => newestKeys.map((key) => translationHistoryItems.get(key)!),
    listeners: [
      on(elements.translationHistoryDetail, 'click', openTranslationDetail),
      on(elements.translationDetailBack, 'click', closeTranslationDetail),
      ...place.listeners,
    ],
  };
}
