import { h } from "../../../../design/elements.ts";
import { here } from "../../../../shared/platform-words.ts";
import { flashNote } from "../../model/notes.ts";
import type { Pane } from "../../model/panes.ts";
import { addAttachments, attachmentAt, sameChatIn } from "../files/attaching.ts";
import { encode, openSheet, type Sheet, savePicture } from "./sheet.ts";

const COUNTDOWN = [5, 4, 3, 2, 1];

const BLOCKED: Record<string, string> = {
  darwin: "Allow the camera for Tamsel in System Settings, Privacy and Security, Camera.",
  win32:
    'Allow it in Windows Settings, Privacy & security, Camera, under "Let desktop apps access your camera".',
};

export async function takePhoto(pane: Pane): Promise<void> {
  const isSameChat = sameChatIn(pane);
  const video = h("video", { playsinline: true, "aria-label": "Camera" });
  const count = h("span", { class: "agent-capture__count" });
  const sheet = openSheet({
    title: "Take a photo",
    picture: h("div", { class: "agent-capture__camera" }, video, count),
  });
  sheet.hint.textContent = "Point the camera, the photo is taken after a five second countdown";
  shoot(sheet, video, count).then(sheet.finish, (error: Error) => {
    if (!sheet.closed.aborted) flashNote(error.message, "error");
    sheet.finish();
  });

  const path = await sheet.result;
  if (!path) return;
  const file = await attachmentAt(path);
  if (!isSameChat())
    return flashNote("The chat changed while the camera was open, so the photo was not added.");
  addAttachments(pane, [file]);
  flashNote("Photo added to the prompt.");
}

/** Rejects with a sentence for the user. */
async function shoot({ hint, closed }: Sheet, video: HTMLVideoElement, count: HTMLElement): Promise<string> {
  video.muted = true;
  video.srcObject = await openCamera(closed);
  await video.play().catch(() => {});
  hint.textContent = "Hold still";
  for (const left of COUNTDOWN) {
    count.textContent = String(left);
    await new Promise((resolve) => setTimeout(resolve, 1000));
    closed.throwIfAborted();
  }
  count.textContent = "";
  if (!video.videoWidth) throw new Error("The camera did not send a picture in time.");

  const canvas = h("canvas", { width: video.videoWidth, height: video.videoHeight });
  try {
    canvas.getContext("2d")!.drawImage(video, 0, 0);
    return await savePicture("photo.jpg", await encode(canvas, "image/jpeg", "the photo could not be taken"));
  } catch (error) {
    throw new Error(`Could not take the photo: ${(error as Error).message}`);
  }
}

/** The camera goes off when the sheet closes, also when it is granted only after that. */
async function openCamera(closed: AbortSignal): Promise<MediaStream> {
  if (!navigator.mediaDevices) throw new Error(here("This Mac has no camera support."));
  const stream = await navigator.mediaDevices
    .getUserMedia({ video: { facingMode: "user" } })
    .catch((error: Error) => {
      throw new Error(whyNoCamera(error));
    });
  const release = () => {
    for (const track of stream.getTracks()) track.stop();
  };
  closed.addEventListener("abort", release);
  if (closed.aborted) release();
  closed.throwIfAborted();
  return stream;
}

function whyNoCamera({ name, message }: Error): string {
  if (name === "NotFoundError") return here("No camera was found on this Mac.");
  if (name !== "NotAllowedError") return `The camera could not be opened: ${message || "unknown error"}`;
  return `Camera access was blocked. ${BLOCKED[window.zpDash.platform] ?? "Allow it in this computer's privacy settings."}`;
}
