import { extension } from "../preview/file-kinds.ts";

/** The folder in the app's data that holds long pastes. */
export const PASTES_FOLDER = "agent-pastes";

const IMAGES = ["png", "jpg", "jpeg", "gif", "webp", "bmp", "svg", "avif", "ico"];
const SOUNDS = ["mp3", "wav", "m4a", "aac", "ogg", "flac", "aiff", "aif", "caf", "wma", "opus"];

export function isImageFile(path: string): boolean {
  return IMAGES.includes(extension(path));
}

export function isAudioFile(path: string): boolean {
  return SOUNDS.includes(extension(path));
}

export function isSavedPaste(path: string): boolean {
  return path.split(/[/\\]/).includes(PASTES_FOLDER);
}
