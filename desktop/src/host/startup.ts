// The start-up: the agreement, then every service in dependency order, then the bridge, and the windows last.
import { systemNetwork, waitForSlowLines, type Network } from '../base/network.ts';
import type { TestModes } from '../qa/modes/test-modes.ts';
import { createSessionControl } from '../session-control/session-control.ts';
import { applicationIdentity, productMode } from './about-application.ts';
import { agreementTexts, ensureStartupPrivacy } from './agreement/startup-privacy.ts';
import type { HostState } from './host-state.ts';
import { registerIpc } from './requests/register.ts';
import { filesOfLastRun, noteFilesOfRun } from './run-state.ts';
import { initializeMembershipClient, startLocalMembershipService } from './service-wiring/membership.ts';
import { readProductsWhileWindowOpens } from './service-wiring/products.ts';
import { initializeDirectRuntime } from './service-wiring/providers.ts';
import { initializePublicChat } from './service-wiring/public-chat.ts';
import { initializeBlindTest } from './service-wiring/qa.ts';
import { initializeLogging, initializeStores, loadPersistentState } from './service-wiring/records.ts';
import { sessionControlPorts } from './service-wiring/session-control.ts';
import { testRunPorts } from './service-wiring/test-runs.ts';
import { createWindowControls, openWindows } from './service-wiring/windows.ts';
import type { HostServices } from './services.ts';
import { handleStartupFailure } from './startup-failure.ts';
import { lastingFiles, prepareFiles, reportDamage, setDamagedFilesAside } from './stored-files.ts';
import { waitForLoad } from './windows/secure-window.ts';

function askForAgreement(host: HostState) {
  return ensureStartupPrivacy({
    platform: host.platform,
    receiptPath: host.appDataPath('startup-privacy-consent.json'),
    documentsPath: agreementTexts(host.platform.lifecycle),
    setWindow: (window) => (host.startupPrivacyWindow = window),
  });
}

/** Returns null if a quit was requested meanwhile: the shutdown has begun, so no more services may be created. */
async function createServices(
  host: HostState,
  modes: TestModes,
  network: Network,
  dataIsMissing: boolean,
): Promise<HostServices | null> {
  // Puts each service on the host as soon as it exists, not all at the end, so that a shutdown at
  // any moment finds and closes what has been created so far. The typed result is handed back
  // because the later services take it as input.
  function add<Created extends Partial<HostServices>>(created: Created): Created {
    Object.assign(host.services, created);
    return created;
  }

  const logging = add(initializeLogging(host));
  // Probes and events go on speaking of a real provider; this record keeps such a run from passing for one.
  if (network !== systemNetwork) host.log('app.provider_dial_replaced');
  waitForSlowLines();
  // Found out in `handleAppReady`, before there were any services, and reported only now.
  if (dataIsMissing) reportDamage(host, 'files-missing');
  // Before the state is loaded, so that a damaged file is out of the way when its reader looks for
  // it.
  setDamagedFilesAside(host);
  const state = add(loadPersistentState(host));
  const stores = add(initializeStores(host, state, network));
  await startLocalMembershipService(host);
  // A quit can arrive during any `await`. The shutdown goes through its steps once, so a service
  // created after its step has passed would never be closed.
  if (host.quitting) return null;
  const membership = add(await initializeMembershipClient(host));
  if (host.quitting) return null;
  const earlier = { ...logging, ...state, ...stores, ...membership };
  const providers = add(await initializeDirectRuntime(host, earlier, network));
  // The last check that is needed: nothing below awaits, so no platform event can come in between.
  if (host.quitting) return null;
  const chat = add(initializePublicChat(host, { ...earlier, ...providers }, network));
  const blindTest = add(initializeBlindTest(host, { ...earlier, ...providers, ...chat }, modes.blindTestCommitments));
  const features = { ...earlier, ...providers, ...chat, ...blindTest };
  const session = add({ sessionControl: createSessionControl(sessionControlPorts(host, features)) });
  const windows = add(createWindowControls(host, { ...earlier, ...session }, modes.mainWindowHidden));
  return { ...features, ...session, ...windows };
}

/** Not awaited by the start-up, because a run can last two hours. */
async function dispatchTestRun(host: HostState, services: HostServices, modes: TestModes): Promise<void> {
  try {
    // The ports are passed as a function, so they are built only if a run asks for them.
    const exitCode = await modes.dispatch(() => testRunPorts(host, services));
    // Null leaves the application open. Any number, 0 included, becomes the exit code and ends it.
    if (exitCode === null) return;
    host.process.exitCode = exitCode;
    host.platform.lifecycle.quit();
  } catch (error) {
    await handleStartupFailure(host, modes, error);
  }
}

/** The window shows only once its page has loaded. Without it the host would run unseen and block the next launch. */
async function endIfMainPageFails(host: HostState, { mainWindow }: HostServices, modes: TestModes): Promise<void> {
  try {
    await waitForLoad(mainWindow.window());
  } catch (error) {
    // A quit can break off the load, which is then no failure to tell the seller of.
    if (host.quitting) return;
    const advice = '主界面未能打开，请重新打开软件；仍无法继续时，请重新安装或联系客服。';
    await handleStartupFailure(host, modes, error, advice);
  }
}

/**
 * The order of the steps matters throughout. An error in any of them rejects the returned promise,
 * while the two calls at the end that are not awaited handle their own failures.
 */
export async function handleAppReady(host: HostState, modes: TestModes, network = systemNetwork): Promise<void> {
  const { lifecycle } = host.platform;
  if (host.quitting) return;
  if (!lifecycle.packaged) modes.refuseUnpackaged();
  lifecycle.setIdentity(applicationIdentity);
  // Compares the folder with the list that the last run left. There is no log yet, so the result
  // is carried along until `createServices` can report it.
  const dataIsMissing = prepareFiles(host.appDataPath(), filesOfLastRun(host.appDataPath()));
  const agreement = await askForAgreement(host);
  // `businessInitialized` is still false here, so the shutdown returns at once and leaves no
  // marker of a run that never began.
  if (!agreement.accepted || host.quitting) {
    agreement.close();
    return lifecycle.quit();
  }
  // Set before the first service exists: from now on a quit must go through the shutdown steps,
  // even if it interrupts `createServices` halfway.
  host.businessInitialized = true;

  const services = await createServices(host, modes, network, dataIsMissing);
  // The quit that caused this is already under way and needs no second call.
  if (!services) return;
  // Before the windows open, because a page may send its first request as soon as it loads.
  registerIpc(host, services, modes);
  openWindows(host, services, !modes.mainWindowHidden);
  // The shutdown writes such a list too, but a run that is killed never gets there. This one lets
  // the next start notice missing files all the same.
  noteFilesOfRun(host.appDataPath(), lastingFiles(host.appDataPath()));
  readProductsWhileWindowOpens(host, services);
  // Not earlier, because closing the last window ends the application.
  agreement.close();
  services.updateChecker.scheduleAutomaticCheck();
  const { version, packaged } = lifecycle;
  host.log('app.ready', { version, packaged, productMode, previousRunUnclean: services.previousRunUnclean });
  // A test run reports a failed load itself.
  if (!modes.mainWindowHidden) void endIfMainPageFails(host, services, modes);
  void dispatchTestRun(host, services, modes);
}
