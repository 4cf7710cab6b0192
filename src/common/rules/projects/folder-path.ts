/** Folder paths as text, for showing and comparing. A path's own form says which system it is of. */

/** Begins with a drive, or names a network share. */
export function isWindowsPath(value: string): boolean {
  return /^(?:[a-z]:[\\/]|\\\\[^\\])/i.test(value);
}

/** Only a Windows path is changed: elsewhere a backslash is a letter of a name like any other. */
export function slashPath(value?: string | null): string {
  return value && isWindowsPath(value) ? value.replaceAll("\\", "/") : (value ?? "");
}

/** The last name in a path. */
export function pathBase(value?: string | null): string {
  return slashPath(value).split("/").findLast(Boolean) ?? "";
}

/** What a project made from this folder is called at first. */
export function folderName(folderPath?: string | null): string {
  return pathBase(folderPath) || "project";
}

/** Compares the texts alone: links are not followed. An empty path is the same as none. */
export function samePath(one: string, other: string): boolean {
  return one !== "" && comparable(one) === comparable(other);
}

/** The folder itself counts. */
export function holdsPath(folder: string, path: string): boolean {
  return folder !== "" && path !== "" && `${comparable(path)}/`.startsWith(`${comparable(folder)}/`);
}

/** Where a path is once a folder has moved. One outside that folder stays as it is. */
export function movedPath(path: string, from: string, to: string): string {
  return holdsPath(from, path) ? to + path.slice(withoutEnd(from).length) : path;
}

/** The path from the folder on, as one speaks of a project's files. A path outside the folder stays whole. */
export function pathFrom(folder: string, path: string): string {
  return (holdsPath(folder, path) && movedPath(path, folder, "").slice(1)) || path;
}

function comparable(path: string): string {
  return isWindowsPath(path) ? withoutEnd(path).toLowerCase() : withoutEnd(path);
}

/** An agent may name a path of a hundred thousand slashes, so only the first of a run is looked at. */
function withoutEnd(path: string): string {
  return slashPath(path).replace(/(?<!\/)\/+$/, "");
}
