/**
 * Takes the sound of an input in the browser's audio thread, which never waits for the page. While the page is busy, the
 * blocks wait in line for it.
 */
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: new () => AudioWorkletProcessor): void;

export interface SoundBlock {
  samples: Float32Array<ArrayBuffer>;
  /** By the wall clock, which is the only one that this thread shares with the page. */
  heardAt: number;
}

const BLOCK_FRAMES = 4096;

class SoundWorklet extends AudioWorkletProcessor {
  private samples = new Float32Array(BLOCK_FRAMES);
  private filled = 0;

  process([input]: Float32Array[][]): boolean {
    const channel = input?.[0];
    if (!channel) return true;
    this.samples.set(channel, this.filled);
    this.filled += channel.length;
    if (this.filled === BLOCK_FRAMES) {
      const block: SoundBlock = { samples: this.samples, heardAt: Date.now() };
      this.port.postMessage(block, [block.samples.buffer]);
      this.samples = new Float32Array(BLOCK_FRAMES);
      this.filled = 0;
    }
    return true;
  }
}

registerProcessor("sound", SoundWorklet);
