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
