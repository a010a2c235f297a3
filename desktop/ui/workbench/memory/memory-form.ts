// The form for one term. It makes a new entry, unless "修改" has loaded one into it.
import { markValue } from '../../../src/shared/generation.ts';
import { SCOPE_KEYS, type MemoryScope } from '../../../src/shared/host/settings.ts';
import { CATEGORIES, type MemoryEntry, type MemoryEntryRequest } from '../../../src/shared/memory/memory-types.ts';
import { visibleText } from '../../../src/shared/text.ts';
import { isOneOf, recordOf } from '../../../src/shared/values.ts';
import { setHidden, setText, setValue } from '../../dom/update.ts';
import type { PanelPort, PanelPorts } from '../panel-ports.ts';
import { toDateTimeLocalValue } from './date-time-value.ts';

export type MemoryFormPorts = Pick<PanelPorts, 'elements'> &
  PanelPort<'state', 'settings' | 'stores'> &
  PanelPort<'account', 'fillMemoryLanguageSelect' | 'languageLabelWithCode'>;

export type MemoryForm = ReturnType<typeof createMemoryForm>;

/**
 * The blank state of the form. Its keys also decide which fields of an entry fill() requires. The
 * language is missing because resetMemoryForm picks it anew each time from the current choice.
 */
const NEW_ENTRY = {
  id: '',
  category: 'term',
  sourceText: '',
  targetText: '',
  priority: 70,
  scope: { shop: '', product: '', presenter: '', activity: '' },
  validUntil: null,
  highRisk: false,
} as const;

/** An imported entry may hold a value that the select does not offer, and saving must not change it. */
function chooseOrAdd(select: HTMLSelectElement, value: string, label = value): void {
  // Giving a select a value without a matching option leaves it empty, and an empty priority would
  // be read back as Number('') = 0. So a missing value such as 90 first gets an option of its own.
  if (!Array.from(select.options).some((option) => option.value === value)) select.add(new Option(label, value));
  setValue(select, value);
}

export function createMemoryForm({ elements, state, account }: MemoryFormPorts) {
  // Typed by the keys of MemoryScope, so that a new scope field does not compile until it has an
  // input here.
  const scopeInputs: Record<keyof MemoryScope, HTMLInputElement> = {
    shop: elements.memoryEntryShop,
    product: elements.memoryEntryProduct,
    presenter: elements.memoryEntryPresenter,
    activity: elements.memoryEntryActivity,
  };
  // Empty means that the next save makes a new entry. Only fill() sets it, together with the
  // fields, the button's text and the cancel button, so these cannot disagree.
  let editingMemoryEntryId = '';

  function fill(entry: Pick<MemoryEntry, keyof typeof NEW_ENTRY>, language: string): void {
    editingMemoryEntryId = entry.id;
    setValue(elements.memoryCategory, entry.category);
    setValue(elements.memorySource, entry.sourceText);
    setValue(elements.memoryTarget, entry.targetText);
    for (const field of SCOPE_KEYS) setValue(scopeInputs[field], entry.scope[field]);
    chooseOrAdd(elements.memoryPriority, String(entry.priority));
    setValue(elements.memoryValidUntil, toDateTimeLocalValue(entry.validUntil));
    elements.memoryHighRisk.checked = entry.highRisk;
    account.fillMemoryLanguageSelect(language);
    setText(elements.memorySave, entry.id ? '保存修改' : '确认并记住');
    setHidden(elements.memoryCancel, !entry.id);
  }

  function typedEntry(): MemoryEntryRequest {
    const category = elements.memoryCategory.value;
    const validUntil = elements.memoryValidUntil.value;
    // For a new entry the spread of an empty string adds nothing, so the request has no id key at
    // all. The time input holds local time without a zone, which Date reads as local: in Berlin
    // 2027-07-16T01:30 is sent as 2027-07-15T23:30:00.000Z, the reverse of toDateTimeLocalValue.
    return {
      ...(editingMemoryEntryId && { id: editingMemoryEntryId }),
      category: isOneOf(category, CATEGORIES) ? category : NEW_ENTRY.category,
      sourceText: visibleText(elements.memorySource.value),
      targetText: elements.memoryTarget.value,
      targetLanguage: elements.memoryLanguage.value,
      priority: Number(elements.memoryPriority.value),
      scope: recordOf(SCOPE_KEYS, (field) => scopeInputs[field].value.trim()),
      validUntil: validUntil ? new Date(validUntil).toISOString() : null,
      highRisk: elements.memoryHighRisk.checked,
    };
  }

  return {
    /** Empty for a new entry. */
    editedId: () => editingMemoryEntryId,
    /** Current until something in the form is changed. */
    markTyped: () => markValue(() => JSON.stringify(typedEntry())),
    memoryEntryFromForm(): MemoryEntryRequest {
      // Nothing is found for a new entry, before the first snapshot, or once the entry has gone
      // from the memory; the request then consists of the typed fields alone.
      const edited = state.stores.currentMemory?.entries.find(({ id }) => id === editingMemoryEntryId);
      // The form has no field for these two. Without them the host would put the entry into the next broadcast.
      return { ...typedEntry(), ...(edited && { enabled: edited.enabled, validFrom: edited.validFrom }) };
    },
    editMemoryEntry(entry: MemoryEntry): void {
      fill(entry, entry.targetLanguage);
      // This must follow fill(), which fills the language select. A language missing there, such
      // as one from an import, is added with its label so that saving keeps it.
      chooseOrAdd(elements.memoryLanguage, entry.targetLanguage, account.languageLabelWithCode(entry.targetLanguage));
      elements.memorySource.focus();
    },
    resetMemoryForm(): void {
      // The first non-empty value wins: the language chosen on the page, then the stored setting,
      // then English. As the id of NEW_ENTRY is empty, this also ends an edit.
      fill(NEW_ENTRY, elements.language.value || state.settings.currentSettings?.targetLanguage || 'en');
    },
  };
}
