/** Runs on the browser's audio thread, and hands the page the microphone's samples. Served as a file of its own. */

/** The audio thread's globals, which the page's types don't have. */
declare class AudioWorkletProcessor {
  readonly port: MessagePort;
}
declare function registerProcessor(name: string, processor: typeof AudioWorkletProcessor): void;

/** 64 ms of sound. A message for each of the browser's own blocks would make 125 messages a second. */
const BATCH = 1024;

class MicTapProcessor extends AudioWorkletProcessor {
  #batch = new Float32Array(BATCH);
  #filled = 0;

  process([input]: Float32Array[][]): boolean {
    const samples = input?.[0];
    if (samples) {
      this.#batch.set(samples, this.#filled);
      this.#filled += samples.length;
    }
    if (this.#filled === BATCH) {
      this.port.postMessage(this.#batch, [this.#batch.buffer]);
      this.#batch = new Float32Array(BATCH);
      this.#filled = 0;
    }
    return true;
  }
}

registerProcessor("mic-tap", MicTapProcessor);
