// What the workbench is handed. Each of its parts narrows these to what it uses.
import type { HostBridge, ReplyOf } from '../../src/shared/bridge/bridge-sides.ts';
import type { PublicChatPreflightResult } from '../../src/shared/public-chat/public-chat-status.ts';
import type { AccountPanels } from '../account/account-panel-types.ts';
import type { StopReason } from '../messages/session-stop.ts';
import type { UiElements } from '../state/elements/ui-elements.ts';
import type { MessageLine } from '../state/message-line.ts';
import type { RendererState } from '../state/renderer-state.ts';
import type { ChatRecord } from './chat/chat-grouping.ts';

/** Whoever asked for the correction shows the message. It is empty when a stop came first, which has the last word. */
export interface CorrectionOutcome {
  readonly applied: boolean;
  readonly message: string;
}

/** The live controls lie above the workbench. */
export interface SessionForWorkbench {
  /** Shows its own failure. */
  startLiveTranslation(): Promise<void>;
  /** Only for `requestStop`, which runs it inside the stop gate. */
  stopLiveTranslation(reason: StopReason): Promise<void>;
  toggleTranslationPause(): Promise<void>;
  submitLiveCorrection(): Promise<CorrectionOutcome>;
}

/** The business panels. Each draw also works before the panel has a snapshot, as after a failed start-up. */
export interface PanelsForWorkbench {
  lockMemoryPanel(): void;
  applyPublicChatStatus(chatStatus: ReplyOf<'getPublicChatStatus'>): void;
  renderProductKnowledge(): void;
  renderMarketCompliance(): void;
  lockPublicChatConfig(): void;
  showPublicChatPreflightResult(result: PublicChatPreflightResult): void;
  /** Saves the chat's keys if any were typed. */
  saveTypedChatKeys(): Promise<void>;
  /** Every item of this session, the oldest first. */
  sessionChatItems(): readonly ChatRecord[];
}

export interface WorkbenchPorts {
  readonly host: HostBridge;
  readonly elements: UiElements;
  readonly state: RendererState;
  readonly messages: MessageLine;
  readonly session: SessionForWorkbench;
  readonly account: AccountPanels;
  readonly panels: PanelsForWorkbench;
}

/** `Port<'host', 'showOverlay'>` is `{ host: Pick<HostBridge, 'showOverlay'> }`. */
export type Port<Name extends keyof WorkbenchPorts, Members extends keyof WorkbenchPorts[Name]> = {
  readonly [Key in Name]: Pick<WorkbenchPorts[Name], Members>;
};
