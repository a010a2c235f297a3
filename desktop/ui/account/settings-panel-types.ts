// What the panels of the settings form, the services and the devices offer, and what they need.
import type { BridgeEvents } from '../../src/shared/bridge/bridge-events.ts';
import type { HostBridge, ReplyOf } from '../../src/shared/bridge/bridge-sides.ts';
import type { PresenterProfileSnapshot, Settings } from '../../src/shared/host/settings.ts';
import type { PriceItem } from '../../src/shared/membership/bean-pricing.ts';
import type { HostedCatalog, RoutePrice } from '../../src/shared/membership/membership-platform-types.ts';
import type {
  ApiConnectionSnapshot,
  ApiConnectionView,
  CredentialStatuses,
  ProviderId,
  ProviderLanguage,
} from '../../src/shared/providers/provider-types.ts';
import type { Listener } from '../dom/listeners.ts';
import type { UiElements } from '../state/elements/ui-elements.ts';
import type { MessageLine } from '../state/message-line.ts';
import type { PageContext } from '../state/records/account-record.ts';
import type { ConnectionPlan } from '../state/records/live-record.ts';
import type { RendererState } from '../state/renderer-state.ts';
import type { PanelsForAccount, ShellForAccount, WorkbenchForAccount } from './upward-calls.ts';

export interface SettingsPanelPorts {
  readonly host: HostBridge;
  readonly elements: UiElements;
  readonly state: RendererState;
  readonly messages: MessageLine;
  readonly workbench: WorkbenchForAccount;
  readonly panels: PanelsForAccount;
  readonly shell: ShellForAccount;
  /** The compliance center's. */
  ensureVodIvezi(): Promise<boolean>;
  renderPaymentHeader(): void;
  /** The membership hub's. */
  refreshStartReadiness(): void;
}

export interface ServiceReaders {
  resolvedApiConnections(): ConnectionPlan;
  selectedHostedRoute(): HostedCatalog['routes'][number] | null;
  /** The language defaults to the one chosen in the form. */
  isProviderVoiceRoute(route: RoutePrice | null, language?: string): boolean;
  isPlatformSource(): boolean;
  findApiConnection(id: string | null): ApiConnectionView | null;
  currentPriceItems(): readonly PriceItem[] | null;
  usesProviderNativeVoice(): boolean;
  isTranslationServiceReady(settings: Settings): boolean;
}

export interface ServiceCalls {
  /** Never rejects. */
  refreshHostedCatalog(): Promise<void>;
  renderServiceSource(): void;
  renderActiveService(): void;
  /** Never rejects. */
  runServiceAction(action: () => Promise<unknown>, toSetupStatus?: boolean): Promise<void>;
  /** May reject: call it through `runServiceAction`. */
  openServiceSetup(provider?: ProviderId): Promise<void>;
  applyApiConnections(snapshot: ApiConnectionSnapshot): void;
  applyCredentialStatuses(statuses: Partial<CredentialStatuses>): void;
  selectUnifiedConnection(id: string): Promise<void>;
  /** With null, the inputs show the provider settings of the saved record. */
  fillConnectionEditor(connection: ApiConnectionView | null): void;
  /** Null unless the editor shows a saved connection. */
  editedConnectionId(): string | null;
  hasUnsavedConnectionEdits(): boolean;
  /** Also draws the other locks of these panels: the preview button and the context memory. */
  lockConnectionControls(): void;
  /** After a change of account: empties the editor and its secrets, and draws what the state still holds. */
  resetServicePanels(): void;
}

export interface SettingsCalls {
  /** Fills the whole form, and drops what was edited in it. */
  applySettings(settings: Settings): void;
  /** For a record that changed elsewhere: unsaved edits stay. */
  followSettings(settings: Settings): void;
  collectSettings(): Settings;
  /** What the next session would use: the service at hand may not be able to do all that the seller has chosen. */
  choiceForService(): Pick<Settings, 'targetLanguage' | 'outputMode'>;
  saveSettingsFromForm(showMessages?: boolean): Promise<Settings>;
  saveSettingsAndProvider(): Promise<void>;
  fillMemoryLanguageSelect(code: string): void;
  languageLabelWithCode(code: string): string;
  /** The target languages that the present voice can speak. */
  spokenLanguages(): readonly ProviderLanguage[];
  /** Also tells its outcome in a line of its own. Resolves with why it failed, or with the empty text. */
  runVoicePreview(voiceId?: string): Promise<string>;
  stopVoicePreview(text?: string): void;

  applyContextMemoryConfiguration(record: ReplyOf<'getContextMemoryConfiguration'>): void;
  /** For the host's event; ignored while signed out. */
  applyContextMemoryStatus(status: BridgeEvents['onContextMemoryStatus']): void;
  /** Never rejects. */
  loadContextMemoryConfiguration(): Promise<void>;
  renderContextMemoryControls(): void;
  resetContextMemoryPanel(): void;
  applyPresenterProfiles(snapshot: PresenterProfileSnapshot): void;
  /** Draws the last snapshot again, with the locks of a running session. */
  renderPresenterProfiles(): void;
}

/** Changes of the settings. Each that is "chained" waits for the one before it, so never call one from inside another. */
export interface SettingsMutations {
  /** Chained. */
  runSettingsMutation(change: () => Promise<unknown>): Promise<void>;
  /** The last chained change; it stays rejected until the next one, or until the account changes. */
  settingsMutationChain(): Promise<void>;
  /** Chained. */
  saveSettingsPatch(patch: Partial<Settings>): Promise<void>;
  saveSettingsPatchInContext(patch: Partial<Settings>, context: PageContext): Promise<Settings>;
  switchServiceSource(source: Settings['apiSource'], context: PageContext): Promise<void>;
  /** For a seller without saved connections, who has one key for each provider. */
  switchProvider(provider: ProviderId, context: PageContext): Promise<void>;
}

export interface DeviceRead {
  readonly microphoneCount: number;
  readonly outputCount: number;
  readonly outputDeviceIds: readonly string[];
  /** The system's default stands for another device than at the last read. */
  readonly systemOutputChanged: boolean;
  /** The voice plays on the device that was the system's default until now. */
  readonly systemOutputLeftVoice: boolean;
  readonly microphoneLabel: string;
  readonly outputLabel: string;
}

export interface AudioRoutingWizard {
  open(): void;
  close(): void;
  /** The present output was confirmed. */
  completed(): boolean;
  /** Some output was confirmed. */
  confirmedBefore(): boolean;
  confirm(): void;
}

export interface DeviceCalls {
  refreshAudioDevices(askPermission: boolean): Promise<DeviceRead>;
  /** Never rejects. */
  readAudioDevicesFromButton(): Promise<void>;
  watchOutputDevice(read: DeviceRead): void;
  stopMicrophoneLevelMeter(): void;
  levelMeterRuns(): boolean;
  microphoneCount(): number;
  /** Null until something was heard. The default microphone has the empty id. */
  heardMicrophoneId(): string | null;
  clearHeardMicrophone(): void;
  selectLocalPlaybackDevice(context: PageContext): Promise<void>;
  /** Chained, as in `SettingsMutations`. */
  applyApplicationOutput(): Promise<void>;
  /** Chained. Also switches the live mix off, unless the device is a virtual one. */
  saveOutputDevice(outputDeviceId: string): Promise<void>;
  /** Chained, unless `save` is given. */
  selectPhysicalMicrophone(save?: (microphoneId: string) => Promise<unknown>): Promise<void>;
  readonly audioRoutingWizard: AudioRoutingWizard;
}

export interface SettingsPanels extends ServiceReaders, ServiceCalls, SettingsCalls, SettingsMutations, DeviceCalls {
  /** Those of every control of these panels. The save and cancel buttons belong to the workbench's frame. */
  readonly listeners: readonly Listener[];
}
