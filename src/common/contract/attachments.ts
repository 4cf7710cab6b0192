import type { Answer, Cancelable, Done } from "./answers.ts";
import { given, request } from "./operations.ts";

/** Files that go with a message. */
export const attachmentOperations = {
  /** The local path of a file that was dropped, pasted or picked; "" for anything else. */
  filePath: given<(file: unknown) => string>(),
  saveDroppedFile: request<[payload: { name: string; bytes: Uint8Array }], Answer<{ path: string }>>(),
  savePastedText: request<[text: string], Answer<{ path: string; name: string }>>(),
  stageDroppedPath: request<[payload: { path: string }], Answer<{ path: string }>>(),
  /** The names of the folders in our data whose files wait in a message box or a queue. Others may be removed. */
  keepUnsentFiles: request<[names: string[]], Done>(),
  pickFile: request<[options: FileDialog], Cancelable<{ path: string; paths: string[] }>>(),
  captureScreenshot: request<[], Cancelable<{ path: string }>>(),
  /** Where a page can load a picture that lies on disk. */
  pictureAddress: request<[payload: { path: string }], Answer<{ url: string }>>(),
};

export interface FileDialog {
  title?: string;
  properties?: string[];
  filters?: { name: string; extensions: string[] }[];
}
