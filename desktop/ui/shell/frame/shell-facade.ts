// The control as the screens get it: changes are refused during a session, and support mode needs its permission.
import type { ShellControl } from '../control/shell-control.ts';
import type { ShellSnapshot } from '../snapshot/shell-snapshot.ts';

/**
 * `subscribe` is left out of the inherited members because its listener differs here: it receives
 * the snapshot as its argument.
 */
export interface ShellFacade extends Omit<ShellControl, 'subscribe'> {
  /** Calls the listener at once, and then with a fresh snapshot at every notification. */
  subscribe(listener: (snapshot: ShellSnapshot) => void): () => void;
}

/**
 * One loose shape for all members of the control, so that a single table can wrap them. The cast
 * at the end of `createShellFacade` restores their real types.
 */
type Call = (...values: unknown[]) => unknown;

/**
 * Waits for the call but drops its result, so the caller learns only whether it succeeded. Because
 * the function is async, an exception that the call throws at once also arrives as a rejected
 * promise.
 */
const wrapped =
  (call: Call): Call =>
  async (...values) => {
    await call(...values);
  };

/** The refusal is decided on a fresh snapshot: the frame's copy may be one poll old. */
const refusedWhen =
  (refused: (snapshot: ShellSnapshot) => boolean, message: string) => (call: Call, control: ShellControl) =>
    wrapped((...values) => {
      // Thrown inside the async function of `wrapped`, so the caller gets a rejection with this
      // message, and the control's member is not called.
      if (refused(control.getSnapshot())) throw new Error(message);
      return call(...values);
    });

const KINDS = {
  // Hands on the result unchanged, for members whose answer the caller needs. An exception thrown
  // at once stays an exception.
  direct: (call: Call) => call,
  wrapped,
  guarded: refusedWhen(({ locked }) => locked, '请先停止本场，再修改设置。'),
  support: refusedWhen(({ supportAllowed }) => !supportAllowed, '此设备未启用支持模式。'),
  // Each notification reads its own snapshot from the control, and whatever the control passes
  // along is ignored.
  subscription: (subscribe: Call, control: ShellControl) => (listener: (snapshot: ShellSnapshot) => void) => {
    const deliver = () => listener(control.getSnapshot());
    // The listener runs before the caller holds the function that unsubscribes. `mountShell`
    // therefore draws its first screen while its `unsubscribe` is still unassigned.
    deliver();
    return subscribe(deliver);
  },
};

interface Member {
  /**
   * Names the entry of `KINDS` that turns the control's function into the facade's member.
   */
  readonly kind: keyof typeof KINDS;
  /** Answers in place of a member that the control lacks, or that returns nothing. */
  readonly whenMissing?: () => Promise<void>;
}

const doNothing = () => Promise.resolve();
const refusePrivacySettings = () => Promise.reject(new Error('隐私设置暂不可用，请稍后再试。'));
const refuseHistory = () => Promise.reject(new Error('翻译记录暂不可用，请更新软件。'));

/**
 * Typed by the keys of `ShellControl`, so a new member of the control does not compile until it
 * has a kind here. The facade gets exactly these members.
 */
const MEMBERS: Readonly<Record<keyof ShellControl, Member>> = {
  getSnapshot: { kind: 'direct' },
  openComplianceSettings: { kind: 'wrapped', whenMissing: doNothing },
  createComplianceSettingsView: { kind: 'direct', whenMissing: refusePrivacySettings },
  checkForUpdates: { kind: 'direct' },
  openUpdateDownload: { kind: 'wrapped' },
  confirmAlert: { kind: 'wrapped' },
  dismissUpdate: { kind: 'wrapped' },
  reviewAgreements: { kind: 'wrapped', whenMissing: doNothing },
  openAbout: { kind: 'wrapped', whenMissing: doNothing },
  openPricing: { kind: 'wrapped', whenMissing: doNothing },
  manageAutoRenew: { kind: 'wrapped', whenMissing: doNothing },
  openComplaint: { kind: 'wrapped', whenMissing: doNothing },
  openPrivacyRequest: { kind: 'wrapped', whenMissing: doNothing },
  openCancellationStatus: { kind: 'wrapped', whenMissing: doNothing },
  subscribe: { kind: 'subscription' },
  quote: { kind: 'direct' },
  start: { kind: 'guarded' },
  stop: { kind: 'wrapped' },
  setInputHeld: { kind: 'wrapped' },
  setService: { kind: 'guarded' },
  setServiceSource: { kind: 'guarded' },
  setLanguage: { kind: 'guarded' },
  setVoice: { kind: 'guarded' },
  previewVoice: { kind: 'guarded' },
  setMicrophone: { kind: 'guarded' },
  setOutput: { kind: 'guarded' },
  setSubtitleStyle: { kind: 'wrapped' },
  showOverlay: { kind: 'wrapped' },
  hideOverlay: { kind: 'wrapped' },
  listTerms: { kind: 'direct' },
  setLiveCommercePhrases: { kind: 'guarded' },
  listTranslationHistory: { kind: 'direct', whenMissing: refuseHistory },
  getTranslationHistory: { kind: 'direct', whenMissing: refuseHistory },
  removeTranslationHistory: { kind: 'direct', whenMissing: refuseHistory },
  exportTranslationHistory: { kind: 'direct', whenMissing: refuseHistory },
  listPendingTerms: { kind: 'direct' },
  resolvePendingTerm: { kind: 'guarded' },
  saveTerm: { kind: 'guarded' },
  removeTerm: { kind: 'guarded' },
  correctCurrent: { kind: 'wrapped' },
  recheckDevices: { kind: 'guarded' },
  runRouteTest: { kind: 'guarded' },
  confirmRoute: { kind: 'wrapped' },
  listFaq: { kind: 'direct' },
  saveFaq: { kind: 'wrapped' },
  installVirtualAudio: { kind: 'guarded' },
  continueWithSubtitles: { kind: 'guarded' },
  enableVoiceOutput: { kind: 'guarded' },
  setPublicChat: { kind: 'guarded' },
  // Only a signed-out seller gets to these three. If a session is still ending then, the sign-in sees to it.
  login: { kind: 'wrapped' },
  openRegistration: { kind: 'direct' },
  openPasswordReset: { kind: 'direct' },
  logout: { kind: 'guarded' },
  openTopup: { kind: 'wrapped' },
  readBalance: { kind: 'wrapped' },
  openMoreAccount: { kind: 'wrapped' },
  openConsumption: { kind: 'wrapped' },
  openHelp: { kind: 'wrapped' },
  sendReport: { kind: 'direct' },
  exportReport: { kind: 'direct' },
  setOnboarding: { kind: 'guarded' },
  enterSupportMode: { kind: 'support' },
  exitSupportMode: { kind: 'wrapped' },
};

export function createShellFacade(control: ShellControl): ShellFacade {
  const calls = control as unknown as Readonly<Record<string, Call | undefined>>;
  const members = Object.entries(MEMBERS).map(([member, { kind, whenMissing }]) => {
    // The member is looked up at every call, not when the facade is built. With `whenMissing`, an
    // absent `openAbout` gives undefined and `doNothing` answers instead, while a promise from a
    // present one is passed on. Without it, an absent member throws when it is called.
    const call: Call = (...values) =>
      whenMissing ? (calls[member]?.(...values) ?? whenMissing()) : calls[member]!(...values);
    return [member, KINDS[kind](call, control)];
  });
  // Frozen, since all screens share this one object and none may replace a member for the others.
  return Object.freeze(Object.fromEntries(members)) as ShellFacade;
}
