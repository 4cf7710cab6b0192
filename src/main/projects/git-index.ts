/** Reads Git's index without starting git, because every message asks it. */
import { statSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { join, relative, resolve, sep } from "node:path";
import { checkoutOf, gitFolderOf } from "./memory-branch.ts";

const HEADER_BYTES = 12;
const STAT_BYTES = 40;
/**
 * The lengths of SHA-1 and SHA-256. The index doesn't say which it has, but only one of them makes its entries add up.
 */
const HASH_BYTES = [20, 32];
const MORE_FLAGS = 0x4000;
const NAME_LENGTH = 0xfff;

/** A large project's index has many megabytes, so an answer holds until the index is another. */
const answers = new Map<string, { stamp: string; tracked: boolean }>();

/** Whether Git tracks the path or anything below it, as it does with all that came with a clone. */
export async function isTracked(path: string): Promise<boolean> {
  const checkout = checkoutOf(resolve(path));
  if (!checkout) return false;
  try {
    const folder = gitFolderOf(checkout);
    const { ino, size, ctimeMs } = statSync(join(folder, "index"));
    const stamp = `${ino} ${size} ${ctimeMs}`;
    const known = answers.get(path);
    if (known?.stamp === stamp) return known.tracked;

    // Some disks take a name in any letter case.
    const name = Buffer.from(relative(checkout, path).replaceAll(sep, "/")).toString("latin1").toLowerCase();
    const tracked = (await indexFiles(folder)).some((index) =>
      HASH_BYTES.some((bytes) => lists(index, bytes, name)),
    );
    answers.set(path, { stamp, tracked });
    return tracked;
  } catch {
    return false;
  }
}

/** A split index keeps most of its entries in a second file, which it names by its hash. */
async function indexFiles(folder: string): Promise<Buffer[]> {
  const [index, names] = await Promise.all([readFile(join(folder, "index")), readdir(folder)]);
  const shared = names.filter((name) => {
    const hash = /^sharedindex\.([\da-f]+)$/.exec(name)?.[1];
    return hash && index.includes(hash, 0, "hex");
  });
  return [index, ...(await Promise.all(shared.map((name) => readFile(join(folder, name)))))];
}

/** The entries are sorted and small letters come last, so the search ends behind the place of `name`. */
function lists(index: Buffer, hashBytes: number, name: string): boolean {
  const isPacked = index.readUInt32BE(4) === 4;
  const below = `${name}/`;
  let path = "";
  for (let at = HEADER_BYTES, left = index.readUInt32BE(8); left > 0 && path < below; left--) {
    let start = at + STAT_BYTES + hashBytes + 2;
    if (start >= index.length) return false;
    const flags = index.readUInt16BE(start - 2);
    if (flags & MORE_FLAGS) start += 2;

    // A packed entry says how much to take off the path before it, and then only what follows.
    let dropped = isPacked ? -1 : path.length;
    for (let byte = 0x80; isPacked && byte & 0x80; ) {
      byte = index[start++] ?? 0;
      dropped = (dropped + 1) * 0x80 + (byte & 0x7f);
    }
    const end = index.indexOf(0, start);
    path = path.slice(0, path.length - dropped) + index.toString("latin1", start, end);
    if (end < 0 || Math.min(path.length, NAME_LENGTH) !== (flags & NAME_LENGTH)) return false;
    if (`${path.toLowerCase()}/`.startsWith(below)) return true;
    at = isPacked ? end + 1 : at + ((end - at + 8) & ~7);
  }
  return false;
}
