// What the materials panel shows, from its context and its own state.
import type {
  TranslationMaterialFile,
  TranslationMaterialsSnapshot,
} from '../../../src/shared/memory/translation-materials.ts';
import type { RowView } from '../lists/row-view.ts';

export interface MaterialsContext {
  readonly targetLanguage: string;
  /** "disabled" while only the original voice is sent out. */
  readonly provider: string;
  /**
   * While this is set, files can be neither added nor removed.
   */
  readonly locked: boolean;
  readonly authenticated: boolean;
  /** The term memory's global switch. */
  readonly enabled: boolean;
  /**
   * Only compared, never shown: a different key makes the panel drop its list and read a new one.
   */
  readonly accountKey: string;
  /** The running session's provider has got the materials. */
  readonly submitted: boolean;
  /**
   * Shown only once `submitted` is true. A count of 0 then reads as a session that used no
   * material.
   */
  readonly includedCount: number;
}

/** What the panel itself is waiting for. */
export type MaterialsActivity = 'idle' | 'working' | 'cancelling';

export interface MaterialsFacts extends MaterialsContext {
  readonly snapshot: TranslationMaterialsSnapshot;
  readonly activity: MaterialsActivity;
}

/**
 * The state becomes the status line's `data-state`, beside the text.
 */
type Status = readonly [text: string, state: 'empty' | 'busy' | 'submitted' | 'ready'];

const LANGUAGE_NAMES = new Intl.DisplayNames('zh-CN', { type: 'language' });

/**
 * Gives the Chinese name, such as 泰语 for `th`. A code that cannot be named is returned as it is,
 * so the sentences around it always have something to show.
 */
function languageName(code: string): string {
  try {
    return LANGUAGE_NAMES.of(code) ?? code;
  } catch {
    // It throws for a code that is not well formed.
    return code;
  }
}

/**
 * There are two sources of work: a request of this panel, and work that the host reported in its
 * last reply. Either one is enough, so the panel can be busy while its own activity is idle.
 */
export function isMaterialsBusy({ activity, snapshot }: Pick<MaterialsFacts, 'activity' | 'snapshot'>): boolean {
  return activity !== 'idle' || snapshot.busy;
}

/**
 * The first match wins, so the order matters. Cancelling also counts as busy and must be tested
 * before it, or its own text would never appear. With 3 terms and the switch off, the state is
 * still `ready`, but the text says that nothing will be submitted.
 */
function statusOf(facts: MaterialsFacts): Status {
  const { submitted, includedCount, snapshot } = facts;
  if (!facts.authenticated) return ['登录后添加资料（可选）', 'empty'];
  if (facts.activity === 'cancelling') return ['正在取消处理…', 'busy'];
  if (isMaterialsBusy(facts)) return ['正在整理资料里的名称与译法…', 'busy'];
  if (submitted && includedCount > 0) return [`已随本场提交 · ${includedCount} 条`, 'submitted'];
  if (submitted) return ['本场未使用资料译法', 'empty'];
  if (snapshot.termCount > 0 && facts.enabled) return [`已准备 · ${snapshot.termCount} 条译法`, 'ready'];
  if (snapshot.termCount > 0) return ['已准备，专用译法已关闭，本场不会提交', 'ready'];
  if (snapshot.files.length > 0) return [`未发现可用于${languageName(facts.targetLanguage)}的明确译法`, 'empty'];
  return ['尚未添加资料', 'empty'];
}

/**
 * Sign-in comes before the lock, because the window also sets `locked` while signed out. In the
 * other order, a signed-out reader would be told to end a translation.
 */
function hintOf({ authenticated, locked, enabled, provider, targetLanguage }: MaterialsContext): string {
  if (!authenticated) return '登录后可以添加本场资料。';
  if (locked) return '结束翻译后可以调整资料。';
  const language = `目标语言：${languageName(targetLanguage)}。`;
  if (!enabled) return `${language}开启上方“开播时使用专用译法”后，资料译法才会随本场提交。`;
  // The value `disabled` ends here as well, since it is neither of the two providers that get the
  // terms.
  if (provider !== 'qwen' && provider !== 'volcengine') return `${language}当前翻译服务暂不使用这些译法。`;
  return `${language}已准备的译法将在开始翻译时随本场提交给当前翻译服务。`;
}

export function materialsView(facts: MaterialsFacts) {
  const busy = isMaterialsBusy(facts);
  const cancelling = facts.activity === 'cancelling';
  const [statusText, statusState] = statusOf(facts);
  // Adding is stricter than removing. With the provider `disabled` and nothing else in the way,
  // `addDisabled` is true while `filesLocked` stays false, so files can still be removed.
  const filesLocked = busy || facts.locked || !facts.authenticated;
  return {
    busy,
    addText: facts.snapshot.files.length > 0 ? '继续添加' : '添加资料',
    addDisabled: filesLocked || facts.provider === 'disabled',
    cancelText: cancelling ? '正在取消…' : '取消处理',
    cancelDisabled: cancelling,
    statusText,
    statusState,
    hint: hintOf(facts),
    filesLocked,
  };
}

/**
 * Names the language of the file itself, not the one now selected. The button's `name` includes
 * the file name, since every row has the same label.
 */
export function materialFileRow({ name, termCount, targetLanguage }: TranslationMaterialFile): RowView<'remove'> {
  const text = termCount > 0 ? `找到 ${termCount} 条译法` : `未发现对应${languageName(targetLanguage)}的明确译法`;
  return { title: name, lines: [{ text }], buttons: [{ action: 'remove', label: '移除', name: `移除 ${name}` }] };
}
