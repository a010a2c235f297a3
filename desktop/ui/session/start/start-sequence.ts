// The order of a start: the microphone first, then the translation and the voice side by side.

export interface StartSteps {
  /** Opens the microphone. */
  readonly startLocalPreflight: () => Promise<unknown>;
  readonly connectProvider?: () => Promise<unknown>;
  readonly connectIndependentTts?: () => Promise<unknown>;
  readonly markReady: () => void;
  readonly assertCanContinue: () => void;
}

export async function runStartSequence(steps: StartSteps): Promise<void> {
  await steps.startLocalPreflight();
  steps.assertCanContinue();
  if (steps.connectProvider) {
    // Both must have ended before a failure is raised, or the other would go on unwatched.
    const outcomes = await Promise.allSettled([steps.connectProvider(), steps.connectIndependentTts?.()]);
    for (const outcome of outcomes) if (outcome.status === 'rejected') throw outcome.reason;
    steps.assertCanContinue();
  }
  steps.markReady();
}
