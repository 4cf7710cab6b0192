/** The sound that the backend program keeps, for the pages' players. */
import { realpath } from "node:fs/promises";
import { sep } from "node:path";
import { zpDash } from "../../common/contract/app.ts";
import type { PageFiles } from "../../platform/desktop.ts";
import type { PageRegistry } from "../base/page-registry.ts";

export interface RecordingParts {
  files: Pick<PageFiles, "allow">;
  /** The signed-in account's own folder. Nothing else is a recording. */
  folder(): string;
}

export function registerRecordings(registry: PageRegistry, { files, folder }: RecordingParts): void {
  registry.handle(zpDash.members.recordingAddress, async (_sender, path) => {
    try {
      // A link in the folder must not lead out of it.
      const [file, own] = await Promise.all([realpath(path), realpath(folder())]);
      if (file.startsWith(own + sep)) return { ok: true, url: files.allow(file) };
    } catch {
      // The recording is gone.
    }
    return { ok: false, error: "This recording can't be played." };
  });
}
