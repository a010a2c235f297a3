// What the shell's control, snapshot, legacy surface and tour are handed. The screens get none of it.
import type { HostBridge } from '../../src/shared/bridge/bridge-sides.ts';
import type { AccountPanels } from '../account/account-panel-types.ts';
import type { LiveControls } from '../session/control/create-live-controls.ts';
import type { UiElements } from '../state/elements/ui-elements.ts';
import type { MessageLine } from '../state/message-line.ts';
import type { RendererState } from '../state/renderer-state.ts';
import type { Panels } from '../workbench/create-panels.ts';
import type { Workbench } from '../workbench/create-workbench.ts';

/**
 * Bundles the host, the window's state and the workbench parts that the shell's inner modules work
 * with. The references are readonly, but what they point to is live and can change. The snapshot
 * builder takes a subset of them through SnapshotSources.
 */
export interface ShellPorts {
  readonly host: HostBridge;
  readonly elements: UiElements;
  readonly state: RendererState;
  readonly messages: MessageLine;
  /**
   * Narrowed with Pick, as panels is, so that using a further method means widening the port here
   * first.
   */
  readonly session: Pick<LiveControls, 'startLiveTranslation' | 'toggleTranslationPause' | 'submitLiveCorrection'>;
  readonly account: AccountPanels;
  readonly workbench: Workbench;
  readonly panels: Pick<
    Panels,
    'applyMemorySnapshot' | 'forgetTypedChatKeys' | 'publicChatItems' | 'submitSupportReportFromWorkbench'
  >;
}
