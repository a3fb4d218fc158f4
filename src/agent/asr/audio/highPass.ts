/** Together, two filters of the second order with these make one of the fourth that is flat. */
const FILTER_QS = [0.541, 1.307];

/** Returns the samples without what is below the cutoff, which is given in Hz like the rate. */
export function highPass(samples: Int16Array, sampleRate: number, cutoff: number): Int16Array {
  const k = Math.tan((Math.PI * cutoff) / sampleRate);
  return FILTER_QS.reduce((input, q) => filter(input, k, q), samples);
}

function filter(samples: Int16Array, k: number, q: number): Int16Array {
  const scale = 1 / (1 + k / q + k * k);
  const back1 = 2 * (k * k - 1) * scale;
  const back2 = (1 - k / q + k * k) * scale;
  let [in1, in2, out1, out2] = [0, 0, 0, 0];
  return samples.map((sample) => {
    const out = (sample - 2 * in1 + in2) * scale - back1 * out1 - back2 * out2;
    in2 = in1;
    in1 = sample;
    out2 = out1;
    out1 = out;
    return out;
  });
}
