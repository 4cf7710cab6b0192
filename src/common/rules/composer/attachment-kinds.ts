import type { Attachment } from "../../contract/records/chat-message.ts";
import { extension } from "../preview/file-kinds.ts";

/** The folder in the app's data that holds long pastes. */
export const PASTES_FOLDER = "agent-pastes";

/** The same for pictures and other files that came without a path. */
export const FILES_FOLDER = "agent-files";

const IMAGES = ["png", "jpg", "jpeg", "gif", "webp", "bmp", "svg", "avif", "ico"];
const SOUNDS = ["mp3", "wav", "m4a", "aac", "ogg", "flac", "aiff", "aif", "caf", "wma", "opus"];

export function isImageFile(path: string): boolean {
  return IMAGES.includes(extension(path));
}

export function isAudioFile(path: string): boolean {
  return SOUNDS.includes(extension(path));
}

/** The names of the folders in the app's data whose files a text names. In JSON, a backslash stands twice. */
export function keptFilesIn(text: string): string[] {
  const folders = new RegExp(String.raw`(?:${PASTES_FOLDER}|${FILES_FOLDER})[/\\]+([\w-]+)`, "g");
  return [...new Set([...text.matchAll(folders)].map(([, name]) => name!))];
}

/** How an agent is told of a file. It gets an oddly named one under both names, since only the real one lasts. */
export function toldPath({ path, plainPath }: Attachment): string {
  return plainPath ? `${plainPath} (a link to ${path}, the user's own file)` : path;
}

export function isSavedPaste(path: string): boolean {
  return path.split(/[/\\]/).includes(PASTES_FOLDER);
}
