/** Records the microphone for the main process, from the moment it asks until it asks no more. */

const SAMPLE_RATE = 16_000;
/** 32 ms of sound. */
const BLOCK = 512;
/** agy, which turns the speech into text, gets the sound unchanged. */
const PLAIN = { channelCount: 1, echoCancellation: false, noiseSuppression: false, autoGainControl: false };

export function followMicrophone(): void {
  let stop = () => {};
  window.zpMicrophone.onRecord((isOn) => {
    stop();
    stop = isOn ? record() : () => {};
  });
}

function record(): () => void {
  const { sound, failed } = window.zpMicrophone;
  let isOver = false;
  let release = () => {};

  async function start(): Promise<void> {
    const stream = await navigator.mediaDevices.getUserMedia({ audio: PLAIN });
    // The browser brings the device's own rate to this one.
    const graph = new AudioContext({ sampleRate: SAMPLE_RATE });
    release = () => {
      for (const track of stream.getTracks()) track.stop();
      void graph.close();
    };
    if (isOver) return release();
    const blocks = graph.createScriptProcessor(BLOCK, 1, 1);
    blocks.onaudioprocess = ({ inputBuffer }) => {
      if (!isOver) sound(new Uint8Array(inputBuffer.getChannelData(0).slice().buffer));
    };
    graph.createMediaStreamSource(stream).connect(blocks);
    // A script processor runs only while it is connected to an output. It plays silence there.
    blocks.connect(graph.destination);
  }

  start().catch(() => {
    release();
    if (!isOver) failed("");
  });
  return () => {
    isOver = true;
    release();
  };
}
