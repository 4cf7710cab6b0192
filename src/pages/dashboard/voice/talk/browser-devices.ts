/** The browser's microphone, speaker and link, as a talk uses them. */
import { parseJson } from "../../../../common/rules/loose-json.ts";
import type { Link, LinkEvents, Microphone } from "./devices.ts";

/** The browser removes Wren's own voice from the sound, as far as it can. */
const SOUND = { audio: { echoCancellation: true, noiseSuppression: true } };

export async function openMicrophone(lost = () => {}): Promise<Microphone> {
  const stream = await navigator.mediaDevices.getUserMedia(SOUND);
  const tracks = stream.getAudioTracks();
  // `onended` isn't called for a track that the app itself stops.
  for (const track of tracks) track.onended = lost;
  return {
    stream,
    label: tracks[0]?.label ?? "",
    setOn(on) {
      for (const track of tracks) track.enabled = on;
    },
    close() {
      for (const track of tracks) track.stop();
    },
  };
}

export function openLink({ stream }: Microphone, { opened, heard, lost }: LinkEvents): Link {
  const connection = new RTCPeerConnection();
  const speaker = new Audio();
  speaker.autoplay = true;
  connection.ontrack = ({ streams }) => {
    speaker.srcObject = streams[0] ?? null;
  };
  const [track] = stream.getAudioTracks();
  if (track) connection.addTrack(track, stream);
  const channel = connection.createDataChannel("oai-events");
  channel.onopen = opened;
  channel.onmessage = ({ data }) => heard(parseJson(String(data)));
  connection.onconnectionstatechange = () => {
    if (connection.connectionState === "failed" || connection.connectionState === "disconnected") lost();
  };

  return {
    async offer() {
      const offer = await connection.createOffer();
      await connection.setLocalDescription(offer);
      return offer.sdp ?? "";
    },
    accept: (sdp) => connection.setRemoteDescription({ type: "answer", sdp }),
    send(event) {
      if (channel.readyState === "open") channel.send(JSON.stringify(event));
    },
    setVolume(level) {
      speaker.volume = level;
    },
    close() {
      // The end of the connection is wanted here, so nobody needs to hear of it.
      connection.onconnectionstatechange = null;
      channel.close();
      connection.close();
      speaker.srcObject = null;
    },
  };
}
