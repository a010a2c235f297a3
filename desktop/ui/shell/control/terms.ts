// The seller's own terms, and the corrections that wait for a decision.
import { SCOPE_KEYS } from '../../../src/shared/host/settings.ts';
import type { MemoryEntryRequest, MemorySnapshot, MemoryTerm } from '../../../src/shared/memory/memory-types.ts';
import { termPhraseKey } from '../../../src/shared/memory/term-phrases.ts';
import { visibleText } from '../../../src/shared/text.ts';
import { readUnusedTerms } from '../../workbench/memory/term-use.ts';
import type { ControlPorts } from './control-ports.ts';
import type { ShellControl, TermDraft } from './shell-control.ts';

/**
 * For the two listings, which simply fail; the longer sentence below is for changes, after which
 * the seller has to look at the terms again.
 */
const ACCOUNT_GONE = '登录状态已变化。';
const ACCOUNT_CHANGED = '登录状态已变化，请重新查看专用词。';

/** Saving a term overwrites the one that has the same key. */
const keyOf = ({ targetLanguage, sourceText, scope }: MemoryTerm) =>
  JSON.stringify([targetLanguage, termPhraseKey(sourceText), ...SCOPE_KEYS.map((key) => scope[key])]);

export function termControl(ports: ControlPorts) {
  const { host, state, account, panels, messages } = ports;

  // Takes `ask` as a function so that no request goes out before the sign-in check has passed. The
  // panels get the snapshot only once `askForAccount` has resolved; when it rejects, they keep
  // what they had and the caller sees the rejection.
  async function applyMemory(ask: () => Promise<MemorySnapshot>, refusal = ACCOUNT_CHANGED): Promise<MemorySnapshot> {
    state.account.requireSignedIn();
    const memory = await state.account.askForAccount(ask, refusal);
    panels.applyMemorySnapshot(memory);
    return memory;
  }

  const loadMemory = () => applyMemory(() => host.getMemory(), ACCOUNT_GONE);

  /** The shell edits only the two texts. Everything else stays as the workbench may have set it. */
  function entryRequest({ id, sourceText, targetText }: TermDraft): MemoryEntryRequest {
    // Looked up in the memory already held, without asking the host. A new term has no id, so
    // nothing is found and the spread below adds nothing.
    const stored = state.stores.currentMemory?.entries.find((entry) => entry.id === id);
    const { targetLanguage, memoryScope: scope } = state.settings.loaded;
    // The order matters: defaults first, then the stored entry, then the draft. A stored priority
    // of 80 replaces the 50 here, while the draft's texts replace the stored ones.
    return {
      category: 'term',
      targetLanguage,
      priority: 50,
      scope,
      highRisk: false,
      ...stored,
      id,
      sourceText: visibleText(sourceText),
      targetText,
    };
  }

  return {
    async listTerms() {
      const memory = await loadMemory();
      // This is a second wait, during which the account may change too, so it goes through
      // `askForAccount` again.
      const whyUnused = await state.account.askForAccount(() => readUnusedTerms(ports, memory), ACCOUNT_GONE);
      return memory.entries.map((entry) => {
        const { id, sourceText, targetText, targetLanguage, enabled } = entry;
        return { id, sourceText, targetText, targetLanguage, enabled, whyUnused: whyUnused(entry) };
      });
    },
    async listPendingTerms() {
      const { candidates, entries } = await loadMemory();
      const saved = new Map(entries.map((entry) => [keyOf(entry), entry.targetText]));
      return candidates.map((candidate) => {
        const { id, sourceText, targetText, targetLanguage, highRisk } = candidate;
        // With no saved term under the same key, the candidate's own text stands in, so `replaced`
        // comes out empty. If "A" is saved as "x", a candidate "y" gives "x" and a candidate "x"
        // gives an empty string.
        const present = saved.get(keyOf(candidate)) ?? targetText;
        const replaced = present === targetText ? '' : present;
        return { id, sourceText, targetText, targetLanguage, highRisk, replaced };
      });
    },
    resolvePendingTerm(id, action, confirmedHighRisk = false) {
      const resolve = async () => (await host.resolveMemoryCandidate(id, action, { confirmedHighRisk })).snapshot;
      return account.runSettingsMutation(async () => {
        const { candidates } = await applyMemory(resolve);
        // Counts what the host's answer still holds, so the notice stays until the last candidate
        // is decided.
        if (candidates.length === 0) messages.withdrawNotice('corrections');
      });
    },
    async saveTerm(term) {
      // The request is built inside the callback, thus after the sign-in check and from the
      // settings and memory held at that moment.
      await applyMemory(async () => (await host.upsertMemory(entryRequest(term))).snapshot);
    },
    async removeTerm(id) {
      await applyMemory(() => host.removeMemory(id));
    },
  } satisfies Partial<ShellControl>;
}
