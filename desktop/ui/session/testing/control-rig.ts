// The live controls in Node, around real session objects. Any call that it waits for can be held back or made to fail.
import assert from 'node:assert/strict';
import type { BootstrapReply } from '../../../src/shared/bridge/bootstrap.ts';
import type { Settings } from '../../../src/shared/host/settings.ts';
import type { HostedCatalog } from '../../../src/shared/membership/membership-platform-types.ts';
import type { CorrectionReview, SessionCorrectionRequest } from '../../../src/shared/memory/session-memory-types.ts';
import type { StopReason } from '../../messages/session-stop.ts';
import { createRendererState } from '../../state/renderer-state.ts';
import { signedIn } from '../../state/testing/sample-membership.ts';
import type { CorrectionOutcome } from '../../workbench/workbench-ports.ts';
import type { LiveControlPorts } from '../control/control-ports.ts';
import { createLiveControls, type LiveControls } from '../control/create-live-controls.ts';
import { SessionRig } from './session-rig.ts';

/**
 * Parameters of type `never` let a function with any parameter list count as a `Call`, so members
 * of quite different ports can be looked up through one type.
 */
type Call = (...values: never[]) => unknown;

/**
 * The quote's price and the account's selected route are this one object, so the two cannot
 * differ. All rigs share it, so a test must not change it.
 */
const ROUTE = {
  route_id: 'route-1',
  components: [{ purpose: 'translation', region: 'beijing', model: 'quoted-model' }],
};
/**
 * Each rig copies this into its own quote, so a change to one quote's configuration does not reach
 * the next rig.
 */
const CONFIGURATION = {
  target_language: 'en',
  source_language: 'zh',
  translation_output_mode: 'audio',
  voice_clone: false,
  native_audio_with_opening_tts: false,
  speech_rate: 1,
};

export class ControlRig extends SessionRig {
  readonly state = createRendererState();
  /** Every call of the host, the microphone and the panels that the rig plays, with its arguments. */
  readonly calls: { name: string; values: unknown[] }[] = [];
  /**
   * `confirmHostedQuote` answers with this very object, so a change made before the call is what
   * the controls receive.
   */
  readonly quote = { id: 'quote-1', price: ROUTE, configuration: { ...CONFIGURATION }, funding_source: 'COMPANY_BETA' };
  readonly hosted = {
    sessionId: 'platform-1',
    urls: { translation: 'ws://127.0.0.1:9/platform/qwen' },
    translationOutputMode: 'audio',
    voiceClone: false,
  };
  /** What the list of outputs offers. */
  readonly outputs: { value: string; textContent: string }[] = [];
  /**
   * `correct` fills it, the controls read a copy through the workbench, and clearing the target
   * empties `targetText` here.
   */
  readonly correctionForm = { sourceText: '', targetText: '' };
  /** What the host tells of the corrections at each stop. */
  correctionReview: CorrectionReview = { saved: 0, highRiskSkipped: 0, waiting: 0, failed: 0 };
  readonly control: LiveControls;
  /** The id of the session that the host has open. */
  hostSession: string | null = null;
  /**
   * Holds at most one entry for each name. A second `hold` or `failNext` before the call replaces
   * the first, whose release function then no longer affects that call.
   */
  readonly #interceptions = new Map<string, () => Promise<void>>();
  /**
   * Grows with each correction and is itself returned as `phrases`, so an earlier reply also shows
   * the later phrases.
   */
  readonly #corrected: Record<string, string> = {};

  constructor(settings: Partial<Settings> = {}) {
    super({ provider: 'qwen', outputMode: 'voice', ...settings });
    const { state, facts } = this;
    const { directStatuses } = facts;
    state.settings.replace(this.plan.settings);
    state.keepMembership(signedIn());
    // `directStatuses` is spread last, so it wins over a field of the same name in the reply.
    state.startup.keepBootstrapReply({ ...facts.bootstrapReply, directStatuses } as unknown as BootstrapReply);
    state.service.keepHostedCatalog({ service_policy: { mode: 'PUBLIC_BETA' } } as HostedCatalog);
    // Comes last, so that the controls find the settings, the membership, the bootstrap reply and
    // the catalog already in the state.
    this.control = createLiveControls(this.#controlPorts());
  }

  /** The first argument of each call of that name. */
  sent(name: string): unknown[] {
    // Held and failed calls are included, and a call without arguments gives `undefined`, so the
    // length is the number of calls made.
    return this.calls.filter((call) => call.name === name).map(({ values }) => values[0]);
  }

  /** The next call of that name waits until the returned function is called: with an error it fails, else it goes on. */
  hold(name: string): (error?: Error) => void {
    // The promise exists before the call does. Released early without an error, it lets the call
    // go on without a wait; an error should be passed only once the call has come, since nothing
    // handles the rejection before that.
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    this.#interceptions.set(name, () => promise);
    return (error) => (error ? reject(error) : resolve());
  }

  failNext(name: string, message: string): void {
    // The rejection is made only when the call comes, so an unused failure causes no unhandled
    // rejection.
    this.#interceptions.set(name, () => Promise.reject(new Error(message)));
  }

  override async start(): Promise<this> {
    await this.until(this.control.startLiveTranslation());
    await this.wait(2000);
    return this;
  }

  /** As the workbench does. */
  requestStop(reason: StopReason = 'user'): Promise<void> {
    // Returns the promise without `until`, unlike `stop`, so a test can look at the state while a
    // call of the stop is still held.
    const { live } = this.state;
    live.noteStopRequested();
    return live.sessionStopGate.stop(() => this.control.stopLiveTranslation(reason));
  }

  override async stop(reason?: StopReason): Promise<void> {
    // An undefined reason becomes 'user' through the default of `requestStop`.
    await this.until(this.requestStop(reason));
    await this.assertAtRest();
  }

  correct(sourceText: string, targetText: string): Promise<CorrectionOutcome> {
    // The form must be filled first, because the controls take both texts from it and not from
    // arguments.
    Object.assign(this.correctionForm, { sourceText, targetText });
    return this.until(this.control.submitLiveCorrection());
  }

  async assertAtRest(): Promise<void> {
    await this.assertReleased();
    // Only `stopRuntime` sets this back to null. If that call is made to fail, its member never
    // runs and the session still counts as open.
    assert.equal(this.hostSession, null, "the host's session is left open");
    assert.equal(this.state.live.stoppable, false);
    assert.equal(this.state.live.runtimeSessionId, '');
    assert.equal(this.shown.runtime, '未运行');
  }

  /** Has every member that is asked for: the given ones, and for all others one that only takes its note. */
  #part<Part>(members: object): Part {
    // Members are called without their object, so they must not rely on `this`. The part itself
    // must not be awaited: `then` would also be answered with a function that does nothing, and
    // the wait would never end.
    const get = (_target: object, name: string) => {
      const member = (members as Record<string, Call | undefined>)[name] ?? (() => {});
      return (...values: never[]) => {
        // Noted before any interception, so a test can see a call that is still held.
        this.calls.push({ name, values });
        const interception = this.#interceptions.get(name);
        // Removed before it is used, so one interception meets one call and the next goes through.
        this.#interceptions.delete(name);
        // An intercepted call returns a promise even where its member is synchronous, so only
        // calls whose result is awaited should be held. Others run at once.
        return interception ? interception().then(() => member(...values)) : member(...values);
      };
    };
    return new Proxy({}, { get }) as Part;
  }

  #controlHost(): object {
    return {
      confirmHostedQuote: async () => this.quote,
      startRuntime: async () => {
        // The call is already noted here, so the first id is 'runtime-1'. Failed starts count too:
        // after one failure the next id is 'runtime-2'.
        this.hostSession = `runtime-${this.sent('startRuntime').length}`;
        const { hostSession: id, hosted } = this;
        return { id, hosted, historyAvailable: true, translationTuning: null, aiOpeningText: null };
      },
      stopRuntime: async () => {
        this.hostSession = null;
        return { correctionReview: this.correctionReview };
      },
      getMemory: async () => ({ candidates: [] }),
      getMemorySessionContext: async () => this.plan.memoryContext,
      freezeBlindTestSegment: async () => ({ enabled: false }),
      addSessionCorrection: async ({ sourceText, targetText }: SessionCorrectionRequest) => {
        // A digit in the translation makes it high risk: 'Item 5' gets one reason, 'on offer'
        // none.
        const riskReasons = /\d/.test(targetText) ? ['数字'] : [];
        const correction = { sourceText, targetText, riskReasons, highRisk: riskReasons.length > 0 };
        // Correcting the same source text again overwrites its earlier phrase.
        return { correction, phrases: Object.assign(this.#corrected, { [sourceText]: targetText }) };
      },
      completeSourceWitnessStop: async () => ({ accepted: false }),
      speechRiskReminder: async () => ({ shown: false }),
    };
  }

  #controlPorts(): LiveControlPorts {
    // Only what goes through `#part` is recorded and can be held; the messages, the timers and the
    // clock are handed over directly.
    const { host, window, media, timers, now } = this.ports;
    const select = { value: 'provider-default', selectedOptions: [] } as unknown as HTMLSelectElement;
    // The label is read once, when the rig is built. The options below are the live `outputs`
    // array, so entries added later are seen.
    const selectedOptions = [{ textContent: window.selectedOutputLabel() }];
    const output = { selectedOptions, options: this.outputs } as unknown as HTMLSelectElement;
    return {
      state: this.state,
      elements: { microphone: select, output, hostedVoice: select },
      host: this.#part({ ...host, ...this.#controlHost() }),
      media: this.#part(media),
      messages: { ...window, showProgress: (text) => window.showWorkbenchMessage(text, 'normal') },
      account: this.#part({
        selectedHostedRoute: () => ROUTE,
        resolvedApiConnections: () => this.plan.apiConnectionPlan,
      }),
      workbench: this.#part({
        ...window,
        runLivePreflight: async () => this.plan.settings,
        showStarting: () => (this.shown.runtime = '正在启动'),
        // Counts the rows at this moment, so a summary built after the history is cleared would
        // tell 0.
        buildSessionEndSummary: () => ({ translationCount: this.rows.size }),
        clearTranslationHistory: () => this.rows.clear(),
        // A copy, so clearing the target afterwards does not change what the controls have read.
        readLiveCorrection: () => ({ ...this.correctionForm }),
        clearCorrectionTarget: () => (this.correctionForm.targetText = ''),
        whileCorrecting: <Result>(work: () => Promise<Result>) => work(),
      }),
      panels: this.#part({}),
      shell: this.#part({}),
      timers,
      now,
      epochNow: now,
    };
  }
}
