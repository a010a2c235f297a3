// The seller's bilingual documents for the next session. The view belongs to one account, provider and language.
import { SingleFlight } from '../../../src/shared/async.ts';
import { Generation, markValue } from '../../../src/shared/generation.ts';
import type { TranslationMaterialsSnapshot } from '../../../src/shared/memory/translation-materials.ts';
import { userMessage } from '../../messages/user-message.ts';
import type { PanelPort } from '../panel-ports.ts';
import { buildMaterialsContent } from './materials-content.ts';
import { isMaterialsBusy, materialsView, type MaterialsActivity, type MaterialsContext } from './materials-view.ts';

interface MaterialsOptions extends PanelPort<
  'host',
  'getTranslationMaterials' | 'addTranslationMaterial' | 'removeTranslationMaterial' | 'cancelTranslationMaterial'
> {
  readonly root: HTMLElement;
  /**
   * Asked anew at every use, since the context can change while a request is under way.
   */
  readonly getContext: () => MaterialsContext;
}

export type TranslationMaterialsPanel = ReturnType<typeof createTranslationMaterialsPanel>;

const NO_MATERIALS: TranslationMaterialsSnapshot = { revision: 0, busy: false, files: [], termCount: 0 };

export function createTranslationMaterialsPanel({ root, host, getContext }: MaterialsOptions) {
  const content = buildMaterialsContent(root, { add, cancel, remove });
  const operations = new Generation();
  // Runs that cancel at the same time wait for one shared call to the host.
  const hostCancel = new SingleFlight<unknown>();
  // The account, provider and language that the present list belongs to. Only `refresh` moves it
  // on, and the difference from `contextKey()` is how it notices a change.
  let viewKey = contextKey();
  let snapshot = NO_MATERIALS;
  let activity: MaterialsActivity = 'idle';
  /** The host had finished its work when the list was read, so only this panel can change it. */
  let settled = false;
  let errorText = '';

  const facts = () => ({ ...getContext(), snapshot, activity });
  const forLanguage = () => ({ targetLanguage: getContext().targetLanguage });
  const renderMaterialsPanel = () => content.draw(facts(), errorText);

  function contextKey(): string {
    const { accountKey, provider, targetLanguage } = getContext();
    return `${accountKey}:${provider}:${targetLanguage}`;
  }

  function applyMaterialsSnapshot(reply: TranslationMaterialsSnapshot): void {
    const { targetLanguage } = getContext();
    // Files for other languages are left out, so the list holds only what suits the language now
    // selected.
    snapshot = { ...reply, files: reply.files.filter((file) => file.targetLanguage === targetLanguage) };
    // A busy reply leaves the list unsettled, and the next `refresh` reads it again.
    settled = !reply.busy;
    errorText = '';
    content.drawFiles(snapshot.files);
  }

  /** Takes the place of the operation before it, whose outcome is then dropped. Never rejects. */
  async function run(
    during: MaterialsActivity,
    request = () => host.getTranslationMaterials(forLanguage()),
  ): Promise<void> {
    // Two things can make a reply stale: a newer operation, or a context that has changed without
    // a `refresh` so far.
    const [operation, context] = [operations.advance(), markValue(contextKey)];
    const isWanted = () => operation.isCurrent() && context.isCurrent();
    activity = during;
    errorText = '';
    renderMaterialsPanel();
    try {
      // The request below waits for the cancel, so the list is read after the host has answered
      // it.
      if (during === 'cancelling') await hostCancel.run(() => host.cancelTranslationMaterial());
      // A run replaced during that wait sends no request. If the language changes twice during one
      // cancel, only the second run reads the list.
      if (!operation.isCurrent()) return;
      const reply = await request();
      if (isWanted()) applyMaterialsSnapshot(reply);
    } catch (error) {
      if (isWanted()) errorText = userMessage(error, '资料处理未完成，请重试。');
    }
    // Tests the operation alone. If only the context has changed, the reply is dropped, but the
    // activity must still return to idle or the panel would stay busy.
    if (!operation.isCurrent()) return;
    activity = 'idle';
    renderMaterialsPanel();
  }

  function add(): void {
    // The same condition that disables the button, taken from the facts at this moment and not
    // from the last drawing.
    if (!materialsView(facts()).addDisabled) void run('working', () => host.addTranslationMaterial(forLanguage()));
  }

  function remove({ id }: { readonly id: string }): void {
    if (materialsView(facts()).filesLocked) return;
    void run('working', () => host.removeTranslationMaterial({ id, ...forLanguage() }));
  }

  function cancel(): void {
    // Also works while the panel itself is idle but the host's last reply was busy.
    if (activity !== 'cancelling' && isMaterialsBusy(facts())) void run('cancelling');
  }

  /** For every change of the context; most of them leave the list as it is. Shows its own failure. */
  function refresh(): void {
    const sameView = contextKey() === viewKey;
    // Nothing to read: either this panel's own operation will bring the list, or the list is
    // settled. An idle panel with an unsettled list goes on and reads it, which is also how a
    // failed first reading is tried again.
    if (sameView && (activity !== 'idle' || settled)) return renderMaterialsPanel();
    // Worked out before the snapshot is emptied below, which would erase the host's busy mark.
    const mustCancel = !sameView && isMaterialsBusy(facts());
    viewKey = contextKey();
    // Clears the old view at once, so that the files of another account or language do not stand
    // there during the reading.
    if (!sameView) applyMaterialsSnapshot(NO_MATERIALS);
    // Applying the empty snapshot has just set this to true, though nothing has been read yet.
    settled = false;
    void run(mustCancel ? 'cancelling' : 'idle');
  }

  // Draws the empty panel without asking the host; the first reading comes with `refresh`.
  content.drawFiles([]);
  renderMaterialsPanel();
  return { refresh };
}
