// The bridge's members for the translation materials, and the file dialog through which one is added.
import type { FileDialogs } from '../../base/file-dialogs.ts';
import type { BridgeHandlers, RequestOf } from '../../shared/bridge/bridge-sides.ts';
import { Generation, markValue } from '../../shared/generation.ts';
import { isForeignLanguage } from './header-languages.ts';
import type { MaterialTermImportOptions, TranslationMaterials } from './material-term-import.ts';

export interface MaterialPorts extends Pick<MaterialTermImportOptions, 'getOwner' | 'isRuntimeBusy'> {
  readonly materials: TranslationMaterials;
  readonly dialogs: FileDialogs;
  readonly documentExtensions: readonly string[];
  /** The folder of the local image recognition. */
  readonly runtimeDir: string;
}

export function createMaterialRequests(ports: MaterialPorts) {
  const { materials, getOwner } = ports;
  // Each advance makes the earlier selections stale, which is how a cancel reaches a dialog that
  // is still open.
  const selections = new Generation();
  // Covers the time in which the dialog is open and the materials have no file to prepare yet.
  let adding = false;

  const materialsBusy = () => adding || materials.busy;

  async function chooseAndPrepare(targetLanguage: string) {
    const selection = selections.advance();
    // Marked before the dialog opens, so that a file picked under one account is not prepared for
    // another.
    const owner = markValue(getOwner);
    const path = await ports.dialogs.chooseFileToOpen({
      title: '添加商品资料',
      filters: [{ name: '商品资料（PDF、Word、Excel、图片）', extensions: ports.documentExtensions }],
    });
    // A dialog closed without a choice is no error and changes nothing.
    if (!path) return materials.snapshot({ targetLanguage });
    // Stands between the dialog and the read, so a stale choice is never opened.
    if (!selection.isCurrent() || !owner.isCurrent()) throw new Error('账号或资料操作已变化，请重新添加');
    return materials.prepare(path, { targetLanguage, runtimeDir: ports.runtimeDir });
  }

  async function addTranslationMaterial(request: RequestOf<'addTranslationMaterial'>) {
    const targetLanguage = request?.targetLanguage;
    if (!getOwner()) throw new Error('请先登录会员账号');
    if (ports.isRuntimeBusy()) throw new Error('请先停止翻译，再添加资料');
    if (materialsBusy()) throw new Error('请先完成或取消当前资料处理');
    if (!isForeignLanguage(targetLanguage)) throw new Error('请先选择有效的目标语言');
    // No await lies between the checks and this line, so two requests cannot both pass them.
    adding = true;
    try {
      // Without the await, the finally block would clear the flag while the dialog is still open.
      return await chooseAndPrepare(targetLanguage);
    } finally {
      adding = false;
    }
  }

  const handlers = {
    getTranslationMaterials(request) {
      const targetLanguage = request?.targetLanguage;
      // Chinese is no foreign language, so its list is shown empty while the rest of the snapshot
      // stays.
      if (targetLanguage === 'zh') return { ...materials.snapshot(), files: [], termCount: 0 };
      return materials.snapshot({ targetLanguage });
    },
    addTranslationMaterial,
    async cancelTranslationMaterial() {
      // Comes before the await, so a file picked while the cancel is still running is stale
      // already.
      selections.advance();
      await materials.cancel();
      return materials.snapshot();
    },
    removeTranslationMaterial(request) {
      materials.remove(request?.id);
      return materials.snapshot({ targetLanguage: request?.targetLanguage });
    },
  } satisfies Partial<BridgeHandlers>;

  return Object.freeze({ handlers, materialsBusy });
}

export type MaterialRequests = ReturnType<typeof createMaterialRequests>;
