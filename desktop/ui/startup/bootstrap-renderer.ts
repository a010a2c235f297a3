// The start-up of the main window: it fetches the host's record, fills every panel from it and mounts the shell.
import { waitAtMost } from '../../src/shared/async.ts';
import type { BootstrapReply } from '../../src/shared/bridge/bootstrap.ts';
import { subtitleLookOf } from '../../src/shared/host/overlay.ts';
import { STARTED_MARK } from '../../src/shared/host/started-mark.ts';
import { setHidden, setOptions, setText } from '../dom/update.ts';
import { initialReadiness } from './initial-readiness.ts';
import type { MainWindow } from './main-window.ts';
import { showStartupFailure } from './startup-failure.ts';

/** The system's sound service can hang, and the device list then never comes. */
const DEVICE_LIST_WAIT_MS = 10_000;

/** Never rejects: a step that fails ends the start-up, and the failure is shown. */
export async function bootstrapRenderer(parts: MainWindow): Promise<void> {
  const { host, state, release, panels } = parts;
  try {
    // Every panel is filled from this one reply. If it fails, none of the steps below runs.
    const reply = await host.getBootstrap();
    state.startup.keepBootstrapReply(reply);
    // A true result ends the start-up here: no panel is filled, no shell is mounted and the mark
    // is not set.
    if (await release.runCandidateSoak(reply)) return;
    await release.runCuePlannerSmoke(reply);
    // Fills the option lists before the settings are applied, since a select cannot take a value
    // it has no option for.
    showIdentity(parts, reply);
    applySettingsAndMemory(parts, reply);
    panels.startMaterialsPanel();
    applyRemainingPanels(parts, reply);
    // Needs the settings and the membership applied above, because it asks the account for both.
    chooseFirstView(parts, reply);
    showVersionAndNotices(parts, reply);
    showIdleState(parts, reply);
    mountShellOrTour(parts);
    // Set once the shell or the tour had its turn. The overlay and the devices are not waited for,
    // so the mark says nothing about them.
    performance.mark(STARTED_MARK);
    // Has its own catch, as it is not awaited: a rejection here becomes a message and cannot turn
    // a finished start-up into a failed one.
    resetOverlay(parts).catch(parts.messages.showFailure);
    void readDevices(parts);
  } catch (error) {
    // Takes a rejection as well as a plain throw from any step above. What earlier steps have
    // drawn is not undone here.
    showStartupFailure(error, parts);
  }
}

function showIdentity({ elements, workbench }: MainWindow, reply: BootstrapReply): void {
  document.title = reply.appName;
  setText(elements.appName, reply.appName);
  setText(elements.productDescription, '低延迟直播同传');
  workbench.showLivePanel('translation');
  elements.stylePanel.classList.remove('hidden');
  setOptions(elements.presenterStyle, reply.styleCatalog.presenterStyles);
  const languages = reply.publicChatLanguages.map(({ code, label }) => ({ id: code, label }));
  // The entry with the empty id stands for no choice, and asks the seller to make one.
  setOptions(elements.publicChatReplyLanguage, [{ id: '', label: '请选择回复语言' }, ...languages]);
}

function applySettingsAndMemory({ state, account, workbench, panels }: MainWindow, reply: BootstrapReply): void {
  // Kept first, so that applying it below is no change of account, which would empty the connections.
  state.account.keepSnapshot(reply.membership);
  account.applySettings(reply.settings);
  workbench.renderClickThrough();
  state.probe.keepDirectStatuses(reply.directStatuses);
  account.applyApiConnections(reply.apiConnections);
  account.applyPresenterProfiles(reply.presenterProfiles);
  panels.applyMemorySnapshot(reply.memory);
}

/** The loads are not awaited: none of them rejects, and the window must not wait for the network. */
function applyRemainingPanels({ account, panels }: MainWindow, reply: BootstrapReply): void {
  const signedIn = reply.membership.authenticated;
  panels.applyProductKnowledge(reply.productKnowledge);
  panels.applyMarketCompliance(reply.marketCompliance);
  void panels.loadMemoryUsage();
  account.applyCredentialStatuses(reply.credentialStatuses);
  account.applyMembershipState(reply.membership);
  // The hosted catalog belongs to the platform's service, so it is fetched for a signed-in member
  // whose source is the platform. With an own key the start-up does not ask for it.
  if (signedIn && reply.settings.apiSource === 'platform') void account.refreshHostedCatalog();
  account.applyContextMemoryConfiguration(reply.contextMemory);
  if (signedIn) void account.loadMembershipPlans();
  panels.applyPublicChatStatus(reply.publicChatStatus);
  panels.applyBusinessDashboard(reply.businessAssistant);
  panels.applyLiveAcceptance(reply.liveAcceptance);
  panels.renderChatFeed();
  panels.renderReplyComposer();
}

/**
 * Lets `initialReadiness` decide from the applied settings and membership, then puts its answer
 * into the workbench. The settings come from the account, but whether the chat is on comes from
 * the reply.
 */
function chooseFirstView({ elements, account, workbench }: MainWindow, reply: BootstrapReply): void {
  const settings = account.collectSettings();
  const { section, view, readiness, area, detail } = initialReadiness({
    settings,
    membershipAllowsStart: account.membershipAllowsStart(),
    serviceReady: account.isTranslationServiceReady(settings),
    chatReady: !reply.settings.publicChat.enabled || reply.publicChatConfiguration.ready,
  });
  elements.deliverySettings.open = view === 'setup';
  workbench.showSettingsSection(section);
  workbench.showWorkspace(view);
  const { problem } = reply.publicChatStatus;
  // The area is the public chat whenever translation itself could start, even if the chat is in
  // order, so the problem decides here. With the chat on but not configured, the detail from
  // `initialReadiness` is empty and the text of the problem fills the gap.
  if (area === 'public-chat' && problem) workbench.setReadiness(readiness, problem.text, problem.area);
  else workbench.setReadiness(readiness, detail, area);
}

function showVersionAndNotices({ elements, state, panels }: MainWindow, reply: BootstrapReply): void {
  const { settingsRecovery, loggingHealth, operationalWarnings } = reply;
  state.alerts.noteStartUp(reply);
  setText(elements.version, `v${reply.version} · ${reply.packaged ? '安装版' : '开发版'}`);
  setText(elements.logLocation, `本机脱敏日志：${reply.logPath}`);
  setHidden(elements.crash, !reply.previousRunUnclean);
  setHidden(elements.settingsRecovery, !settingsRecovery.performed);
  if (settingsRecovery.performed) {
    // An empty warning also falls back to the general sentence, which `??` would not do.
    const warning = settingsRecovery.warning || '设置已恢复到安全版本。';
    setText(elements.settingsRecoveryDetail, `${warning} 请在开播前重新核对接口、麦克风和声音输出。`);
  }
  // The last warning in the list wins, and the logging health is shown when there is none. With
  // two warnings and failed logging, the notice is the second warning.
  if (!loggingHealth.ok || operationalWarnings.length > 0)
    panels.showOperationsNotice(operationalWarnings.at(-1) ?? loggingHealth);
}

function showIdleState({ elements, state, workbench }: MainWindow, reply: BootstrapReply): void {
  // This also rates the setup guide and draws the correction panel.
  workbench.setRuntimeState('idle', '未运行');
  // Replaces the readiness that the choice of the first view has just set, so this step must come
  // after it. The view itself stays as chosen.
  if (reply.previousRunUnclean)
    workbench.setReadiness('error', '上一次程序没有正常结束；当前同传尚未启动，请重新检查设备和真实接口。');
  const direct = state.settings.loaded.connectionMode === 'direct';
  setText(elements.proxyDetail, direct ? '本机密钥加密保存；尚未执行真实鉴权检查' : '等待检查企业安全代理');
}

/**
 * A page without a root for the shell gets the onboarding tour instead, and the shell is then not
 * noted as mounted.
 */
function mountShellOrTour({ state, shell }: MainWindow): void {
  const root = document.getElementById('shell-root');
  if (!root) return shell.offerOnboardingTour();
  shell.mountShellControl(root);
  state.startup.noteShellMounted();
}

/** The window is of use without its devices, and the preflight reads them again. */
async function readDevices({ state, account, shell }: MainWindow): Promise<void> {
  // The catch sits inside the wait, so a failed read also ends it, and the two steps below still
  // follow.
  await waitAtMost(
    account.refreshAudioDevices(false).catch(() => {}),
    DEVICE_LIST_WAIT_MS,
  );
  // Noted before the shell is told, so that it finds the new state when it looks.
  state.startup.noteDevicesRead();
  shell.notifyShell();
}

async function resetOverlay({ host, account }: MainWindow): Promise<void> {
  const settings = account.collectSettings();
  // Puts the overlay into its idle state. The waiting text takes the place of the source, so it is
  // sent only if the source is displayed; with the translation alone both texts are empty.
  await host.updateOverlay({
    active: false,
    source: settings.subtitleDisplayMode === 'target-and-source' ? '等待真实接口输入…' : '',
    translation: '',
    provider: settings.provider,
    ...subtitleLookOf(settings),
  });
}
