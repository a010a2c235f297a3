// The one place where the shell reads the hidden workbench's elements as data.
import { finiteBetween } from '../../../src/shared/values.ts';
import type { UiElements } from '../../state/elements/ui-elements.ts';
import { readSelectOptions, selectedOutputLabel } from '../../state/form-readers.ts';
import { readPageMark } from '../../state/page-marks.ts';

/**
 * Turns the current state of the page's controls into plain values, keeping nothing between calls.
 * The type is inferred from the factory, so a function added there belongs to it without a second
 * declaration.
 */
export type WorkbenchReader = ReturnType<typeof createWorkbenchReader>;

/** Each function reads the page anew. */
export function createWorkbenchReader(elements: UiElements) {
  return {
    apiSource: () => elements.apiSource.value,

    microphones: () => readSelectOptions(elements.microphone),
    chosenMicrophone: () => ({
      id: elements.microphone.value,
      label: elements.microphone.selectedOptions[0]?.textContent || '系统默认麦克风',
    }),
    // The level is taken from the inline width of the meter: "60%" parses to 60 and gives 0.6. An
    // empty width parses to NaN, so the raw quotient can't be passed on as it is.
    microphoneLevel: () => finiteBetween(Number.parseFloat(elements.micLevel.style.width) / 100, 0, 1, 0),
    outputs: () => readSelectOptions(elements.output),
    chosenOutputLabel: () => selectedOutputLabel(elements),

    hostedVoices: () => ({ chosenId: elements.hostedVoice.value, options: readSelectOptions(elements.hostedVoice) }),
    // The id and the options come from different elements, so the id may match none of the
    // options.
    ownVoices: () => ({
      chosenId: elements.voice.value,
      options: readSelectOptions(elements.voicePreset).filter(({ id }) => id),
    }),
    voicePreviewAllowed: () => !elements.voicePreview.disabled,

    runtimeFailed: () => readPageMark('runtime-state') === 'error',
    currentLine: () => ({ source: elements.source.textContent, translation: elements.translation.textContent }),
    correctionEnabled: () => !elements.liveCorrectionButton.disabled,

    paymentSuccess: () => elements.paymentSuccess.textContent,
  };
}
