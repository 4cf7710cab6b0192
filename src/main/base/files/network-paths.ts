/**
 * On Windows a path can name another computer, and looking it up signs in there as the user. So a path that
 * came with a file or a chat is only looked up if `mayLookUp` says so.
 */

export const ON_OTHER_SHARE =
  "That file is on a network share that none of your projects is on, so it is not opened here.";

/** The folders whose network shares may be looked up. Null where every path stays on the computer. */
let ownFolders: (() => readonly string[]) | null = null;

/** From now on, `mayLookUp` allows only the network shares on which one of these folders lies. */
export function keepToSharesOf(folders: typeof ownFolders): void {
  ownFolders = folders;
}

export function mayLookUp(path: string): boolean {
  const share = ownFolders && shareOf(path);
  return !share || ownFolders!().some((folder) => shareOf(folder) === share);
}

/** The network share of a path, such as `\\server\share`. Empty only if it surely stays on the computer. */
function shareOf(path: string): string {
  const written = path.replaceAll("/", "\\").toLowerCase();
  if (!written.startsWith("\\\\")) return "";
  // In a long path, which begins with `\\?\`, this can lead from one share to another.
  if (written.includes("\\..")) return written;
  const short = written.replace(/^\\\\[?.]\\(?:unc(?=\\)|(?=[a-z]:\\))/, "\\");
  return /^\\\\[^\\]*\\?[^\\]*/.exec(short)?.[0] ?? "";
}
