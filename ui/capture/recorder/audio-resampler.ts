/*
 * Averages blocks of sound down to the capture rate, one block after another.
 */
import { CAPTURE_SAMPLE_RATE } from "../../../common/capture/capture-wire.ts";
import { joinSamples } from "../speech/samples.ts";

/** Brings sound down to 16 kHz, each sample the average of those that it stands for. */
export class AudioResampler {
  private readonly ratio: number;
  private carried: Float32Array = new Float32Array();

  constructor(inputRate: number) {
    // Written as a negation so that NaN is refused too.
    if (!(inputRate >= CAPTURE_SAMPLE_RATE)) throw new RangeError("the sound must be at least 16 kHz");
    this.ratio = inputRate / CAPTURE_SAMPLE_RATE;
  }

  push(samples: Float32Array): Float32Array {
    const input = joinSamples([this.carried, samples]);
    // At 44.1 kHz the ratio is 2.75625: output 0 averages inputs 0–1, output 1 inputs 2–4.
    const output = new Float32Array(Math.floor(input.length / this.ratio)).map((_, index) => {
      const from = Math.floor(index * this.ratio);
      const to = Math.max(from + 1, Math.floor((index + 1) * this.ratio));
      let sum = 0;
      for (let at = from; at < to; at += 1) sum += input[at] ?? 0;
      return sum / (to - from);
    });
    // At 48 kHz, 100 samples give 33 and leave one for the next push.
    this.carried = input.slice(Math.floor(output.length * this.ratio));
    return output;
  }
}
