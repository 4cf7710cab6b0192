/** A folder that is opened inside Artifacts, and the pictures of the grid. */
import { createHash } from "node:crypto";
import { lstat, readdir, stat } from "node:fs/promises";
import { basename, isAbsolute, join, normalize } from "node:path";
import { pathToFileURL } from "node:url";
import type { Answer } from "../../../common/contract/answers.ts";
import type { ArtifactFolder } from "../../../common/contract/records/outputs.ts";
import { extension, kindForPath } from "../../../common/rules/preview/file-kinds.ts";
import { codeOf } from "../../base/files/whole-file.ts";
import type { Host } from "../../base/host.ts";
import { homePath } from "../changes/repositories.ts";
import { kindOf } from "./kinds.ts";

/** The page reads the whole file. */
const MAX_PICTURE_BYTES = 32 * 1024 * 1024;

type ThumbnailParts = Pick<Host, "env" | "home" | "desktop">;

/** Unlike the collection it shows every file, code included. */
export async function listFolder(given: string, home: string): Promise<Answer<{ folder: ArtifactFolder }>> {
  if (!isAbsolute(given)) return { ok: false, error: "That folder could not be found." };
  const path = normalize(given);
  try {
    const names = (await readdir(path)).filter((name) => !name.startsWith("."));
    const items = (await Promise.all(names.map((name) => entryOf(join(path, name))))).flat();
    items.sort((one, other) => other.kind.localeCompare(one.kind) || one.name.localeCompare(other.name));
    return { ok: true, folder: { path, name: basename(path), where: homePath(path, home), items } };
  } catch (error) {
    return {
      ok: false,
      error: codeOf(error) === "ENOENT" ? "That folder is gone." : "That folder could not be read.",
    };
  }
}

/**
 * The address of the picture that the desktop's file manager has made of the file, or of a picture itself; empty for none.
 * The page makes it small, since only a browser can read every kind.
 */
export async function thumbnail(path: string, { env, home, desktop }: ThumbnailParts): Promise<string> {
  const facts = isAbsolute(path) ? await stat(path).catch(() => null) : null;
  if (!facts?.isFile()) return "";
  const name = `${createHash("md5").update(pathToFileURL(path).href).digest("hex")}.png`;
  const made = ["large", "normal"].map((size) =>
    join(env.XDG_CACHE_HOME || join(home, ".cache"), "thumbnails", size, name),
  );
  for (const picture of [...made, ...(kindForPath(path) === "image" ? [path] : [])]) {
    const found = await stat(picture).catch(() => null);
    const isUsable = found && found.mtimeMs >= facts.mtimeMs && found.size <= MAX_PICTURE_BYTES;
    if (isUsable) return desktop.files.allow(picture);
  }
  return "";
}

async function entryOf(path: string): Promise<ArtifactFolder["items"]> {
  const facts = await lstat(path).catch(() => null);
  if (!facts || facts.isSymbolicLink()) return [];
  const common = { name: basename(path), path, at: Math.round(facts.mtimeMs) };
  if (facts.isDirectory())
    return [{ ...common, id: `folder:${path}`, kind: "folder", icon: "folder", type: "Folder", size: 0 }];
  const { icon = "file", type = extension(path).toUpperCase() || "File" } = kindOf(path) ?? {};
  return [{ ...common, id: `file:${path}`, kind: "file", icon, type, size: facts.size }];
}
