// The operator's buttons that only save a file: metrics, log, acceptance state and the A/B observation.
import type { SavedFile } from '../../../src/shared/bridge/saved-file.ts';
import { on, type Listener } from '../../dom/listeners.ts';
import type { PanelPort, PanelPorts } from '../panel-ports.ts';

export type ExportPorts = Pick<PanelPorts, 'elements' | 'actions'> &
  PanelPort<'state', 'live'> &
  PanelPort<
    'host',
    'exportSessionMetrics' | 'exportLogs' | 'exportLiveAcceptance' | 'writeAbExperimentTemplate' | 'analyzeAbExperiment'
  >;

/**
 * Each button is tied to one host call and its two texts, and saveToFile runs them on a click. The
 * button is passed along as the control of its own action.
 */
export function exportListeners({ host, elements, state, actions }: ExportPorts): Listener[] {
  // More stands for what an answer carries besides its path. It is inferred from the host call,
  // which is how the analysis can name pairCount and decision in its success text while the others
  // use filePath alone.
  const row = <More>(
    button: HTMLButtonElement,
    save: () => Promise<SavedFile<More>>,
    successText: (saved: { readonly filePath: string } & More) => string,
    failureText: string,
  ) => on(button, 'click', () => actions.saveToFile({ controls: button, failureText }, save, successText));

  // The request arguments sit inside the functions, so they are read at the click and not when the
  // list is built. A click during a live session asks for the "current" metrics, one outside it
  // for the "recent" ones, and the account box counts as it stands then.
  return [
    row(
      elements.exportMetrics,
      () => host.exportSessionMetrics(state.live.liveRunning ? 'current' : 'recent'),
      ({ filePath }) => `本场脱敏技术指标已导出：${filePath}`,
      '本场技术指标导出失败',
    ),
    row(
      elements.exportLogs,
      () => host.exportLogs(),
      ({ filePath }) => `脱敏日志已导出：${filePath}`,
      '日志导出失败',
    ),
    row(
      elements.acceptanceExport,
      () => host.exportLiveAcceptance({ tiktokAccountAvailable: elements.acceptanceAccountAvailable.checked }),
      ({ filePath }) => `现场验收状态已导出：${filePath}`,
      '无法导出现场验收状态',
    ),
    row(
      elements.abTemplate,
      () => host.writeAbExperimentTemplate(),
      ({ filePath }) => `A/B 真实场次模板已导出：${filePath}。文件只有表头，没有模拟数据。`,
      '无法导出 A/B 场次模板',
    ),
    row(
      elements.abAnalyze,
      () => host.analyzeAbExperiment(),
      ({ filePath, pairCount, decision }) =>
        `A/B 数据已按 ${pairCount} 对场次汇总：${filePath}。结论状态为 ${decision}。`,
      '无法汇总 A/B 场次数据',
    ),
  ];
}
