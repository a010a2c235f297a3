// Takes out what lies below a voice, with the coefficients of the browser's own filter.

const RESONANCE_DB = Math.SQRT1_2;

/** Changes the samples in place. It must see a channel's blocks one after another. */
export function createHighPass(cutoffHz: number, sampleRate: number): (samples: Float32Array) => void {
  const angle = (2 * Math.PI * cutoffHz) / sampleRate;
  const width = Math.sin(angle) / (2 * 10 ** (RESONANCE_DB / 20));
  const gain = (1 + Math.cos(angle)) / 2 / (1 + width);
  const feedback1 = (-2 * Math.cos(angle)) / (1 + width);
  const feedback2 = (1 - width) / (1 + width);
  let last = { input1: 0, input2: 0, output1: 0, output2: 0 };
  return (samples) => {
    // Copied for each block: a number that outlives the call is allocated anew at each change.
    let { input1, input2, output1, output2 } = last;
    for (let k = 0; k < samples.length; k++) {
      const input = samples[k]!;
      const output = gain * (input - 2 * input1 + input2) - feedback1 * output1 - feedback2 * output2;
      [input2, input1, output2, output1] = [input1, input, output1, output];
      samples[k] = output;
    }
    last = { input1, input2, output1, output2 };
  };
}
