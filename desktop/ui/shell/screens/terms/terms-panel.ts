// The seller's own terms: the saved ones, those that wait for a decision, and the built-in phrases.
import { LIVE_COMMERCE_PHRASES } from '../../../../src/shared/business/live-commerce-phrases.ts';
import { shellButton, shellInput } from '../../../dom/controls.ts';
import { withFocusKey } from '../../../dom/focus-key.ts';
import type { Row } from '../../../dom/keyed-list.ts';
import { LatestLifetime } from '../../../dom/lifetime.ts';
import { shellElement, shellTextElement } from '../../../dom/shell-element.ts';
import { setAttributes, setTextOrHide } from '../../../dom/update.ts';
import { SHELL_TEXT } from '../../../messages/shell-text.ts';
import type { PendingTerm, SavedTerm, TermDraft } from '../../control/shell-control.ts';
import type { Screen, ShellViewContext } from '../../frame/screen.ts';
import { createChangeAnnouncer } from '../../widgets/change-announcer.ts';
import { createEntryList } from '../../widgets/entry-list.ts';
import { matchesSearch } from '../../widgets/picker.ts';
import { note, rowCard } from '../../widgets/setting-rows.ts';
import { createSettingSwitch, type SwitchedSetting } from '../../widgets/setting-switch.ts';
import { openTermDialog } from './term-dialog.ts';
import { pendingTermRow, savedTermRow, type PendingDecisions } from './term-rows.ts';

const PHRASES_SETTING: SwitchedSetting = {
  key: 'live-commerce-phrases',
  read: ({ liveCommercePhrases }) => liveCommercePhrases,
  save: (facade, on) => facade.setLiveCommercePhrases(on),
};

/**
 * It belongs to the module and not to a panel. A dialog may outlive the panel that opened it, and
 * its change must still reach the panel that is shown by then.
 */
const changes = createChangeAnnouncer();

/**
 * The panel loads its own lists and has no update: readOnly goes into its buttons and rows as they
 * are built, so another value takes a new panel.
 */
export function renderTermsPanel(context: ShellViewContext, readOnly: boolean): Screen {
  const { facade, report, attempt } = context;
  const lifetime = new AbortController();
  // Each load gets a signal of its own, which ends with the next load or with the panel.
  const loads = new LatestLifetime(lifetime.signal);
  // The ids of the pending terms whose decision has been sent and not yet answered.
  const deciding = new Set<string>();
  const search = setAttributes(shellInput(SHELL_TEXT.termSearch), { 'aria-label': SHELL_TEXT.termSearch });
  const add = shellButton(
    SHELL_TEXT.addTerm,
    () => openTermDialog(context, undefined, false, changes.announce),
    'primary',
    readOnly,
  );

  const decisions: PendingDecisions = {
    mayDecide: ({ id }) => !readOnly && !deciding.has(id),
    async decide(term, ...decision) {
      // A second call for the same term, as from a double click, ends here and sends nothing.
      if (!decisions.mayDecide(term)) return false;
      deciding.add(term.id);
      // Drawing again lets the rows ask mayDecide now that the id is in the set.
      pending.draw();
      try {
        await attempt(() => facade.resolvePendingTerm(term.id, ...decision));
        // This is announced even if the panel has been disposed of meanwhile, as another one may
        // be showing the same terms.
        changes.announce();
        return true;
      } catch (error) {
        // Once the panel is gone its failure is no longer reported, but the caller still learns
        // that nothing was saved.
        if (!lifetime.signal.aborted) report(error);
        return false;
      } finally {
        // The id is released after a failure as well; otherwise the term could not be decided
        // again in this panel.
        deciding.delete(term.id);
        pending.draw();
      }
    },
  };
  const pending = searchedList<PendingTerm>(search, SHELL_TEXT.pendingTermsEmpty, (term) =>
    pendingTermRow(term, decisions),
  );
  const use = Object.assign(note(''), { hidden: true });
  const saved = searchedList<SavedTerm>(search, SHELL_TEXT.termsEmpty, (term) =>
    savedTermRow(context, term, readOnly, changes.announce),
  );

  // The two lists settle separately, so when one can't be read the other is still shown.
  async function load(): Promise<void> {
    const signal = loads.renew();
    const [savedResult, pendingResult] = await Promise.allSettled([facade.listTerms(), facade.listPendingTerms()]);
    // A slow answer must not overwrite that of a later load, nor be drawn or reported after the
    // panel is disposed of.
    if (signal.aborted) return;
    saved.receive(savedResult, report);
    setTextOrHide(use, savedResult.status === 'fulfilled' ? useText(savedResult.value) : '');
    pending.receive(pendingResult, report);
  }

  // The first load comes about through this call, too, as load is used nowhere else.
  changes.follow(load, lifetime.signal);
  const element = shellElement(
    'section',
    'tf-settings-section',
    shellElement('header', '', shellTextElement('h2', SHELL_TEXT.terms), withFocusKey(add, 'term-add')),
    note(SHELL_TEXT.termsNote),
    builtInPhrases(context, readOnly),
    withFocusKey(search, 'term-search'),
    shellTextElement('h3', SHELL_TEXT.pendingTerms),
    note(SHELL_TEXT.pendingTermsNote),
    pending.element,
    shellTextElement('h3', SHELL_TEXT.savedTerms),
    use,
    saved.element,
  );
  element.toggleAttribute('data-locked', readOnly);
  return { element, dispose: () => lifetime.abort() };
}

/**
 * With two terms of which one has a whyUnused, used is 1 and the text names one used and one
 * unused.
 */
function useText(terms: readonly SavedTerm[]): string {
  const used = terms.filter(({ whyUnused }) => !whyUnused).length;
  // On a new computer the same account would seem to have lost them.
  if (terms.length === 0) return SHELL_TEXT.termsElsewhere;
  // An empty list has been dealt with above. Here it would read as if there were terms and none of
  // them in use.
  if (used === 0) return SHELL_TEXT.termsNoneUsed;
  return used === terms.length ? SHELL_TEXT.termsAllUsed : SHELL_TEXT.termsUsed(used, terms.length - used);
}

/**
 * Ties one list to the search field that it shares with the other. It keeps the full result of the
 * last load and filters that at each draw, so a search needs no new request.
 */
function searchedList<Term extends TermDraft>(
  search: HTMLInputElement,
  emptyText: string,
  createRow: (term: Term) => Row<Term>,
) {
  const list = createEntryList(createRow);
  /** Null while they are loading and after a failure: a search must not turn either state into "no terms". */
  let terms: readonly Term[] | null = null;

  // The field is read at every draw, because the frame restores its text without an event.
  function draw(): void {
    if (!terms) return;
    const found = terms.filter((term) => matchesSearch(`${term.sourceText} ${term.targetText}`, search.value));
    // No terms at all and no matches are different answers: the second applies as soon as the
    // unfiltered list has an entry.
    list.draw(found, terms.length > 0 ? SHELL_TEXT.noResults : emptyText);
  }

  function receive(result: PromiseSettledResult<readonly Term[]>, report: (error: unknown) => void): void {
    // A failed reload drops the older terms, so that typing in the search field can't replace the
    // failure message with them.
    terms = result.status === 'fulfilled' ? result.value : null;
    if (result.status === 'fulfilled') return draw();
    list.showFailure(SHELL_TEXT.failed);
    report(result.reason);
  }

  search.addEventListener('input', draw);
  return { element: list.element, draw, receive };
}

/**
 * These phrases are a constant and are built once. The search doesn't filter them.
 */
function builtInPhrases(context: ShellViewContext, readOnly: boolean): HTMLElement {
  const pairs = LIVE_COMMERCE_PHRASES.map(({ source, target }) => shellTextElement('li', `${source} → ${target}`));
  const summary = shellTextElement('summary', SHELL_TEXT.liveCommercePhrasesList);
  return rowCard(
    createSettingSwitch(context, SHELL_TEXT.liveCommercePhrases, PHRASES_SETTING, readOnly).element,
    note(SHELL_TEXT.liveCommercePhrasesNote),
    shellElement('details', 'tf-built-in-phrases', summary, shellElement('ul', '', ...pairs)),
  );
}
