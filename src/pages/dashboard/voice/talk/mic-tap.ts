/** Copies the sound of an open microphone. The copy stays in the page's memory, and is dropped by `close`. */
import type { Microphone, MicTap } from "./devices.ts";
import { RATE, SoundMemory } from "./sound-memory.ts";

const FIRST_SOUND_MS = 5000;

export const tamselVoiceTap = { createMicTap };

/** Resolves when the microphone gives sound. */
async function createMicTap({ stream }: Pick<Microphone, "stream">): Promise<MicTap> {
  // The browser converts the device's own sample rate to this one.
  const graph = new AudioContext({ sampleRate: RATE });
  const memory = new SoundMemory();
  const { promise: flows, resolve, reject } = Promise.withResolvers<void>();
  const late = setTimeout(() => reject(new Error("The microphone gave no sound.")), FIRST_SOUND_MS);
  try {
    await graph.audioWorklet.addModule("/worklets/mic-tap-worklet.js");
    const node = new AudioWorkletNode(graph, "mic-tap", { numberOfOutputs: 0, channelCount: 1 });
    node.port.onmessage = ({ data }: MessageEvent<Float32Array>) => {
      memory.add(data);
      resolve();
    };
    graph.createMediaStreamSource(stream).connect(node);
    await flows;
  } catch (error) {
    void graph.close();
    throw error;
  } finally {
    clearTimeout(late);
  }
  return {
    nowMs: memory.nowMs,
    level: memory.level,
    clip(fromMs, toMs) {
      const sound = memory.clip(fromMs, toMs);
      const bytes = new Uint8Array(sound.buffer, sound.byteOffset, sound.byteLength);
      return { pcm: bytes.toBase64(), seconds: sound.length / RATE };
    },
    close: () => void graph.close(),
  };
}
