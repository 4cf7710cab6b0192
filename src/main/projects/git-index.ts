/** Reads Git's index without starting git, because every message and every start of an agent asks it. */
import { statSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { join, relative, resolve, sep } from "node:path";
import { checkoutOf, gitFolderOf } from "./memory-branch.ts";

const PACKED = 4;
const HEADER_BYTES = 12;
/** An entry that isn't packed is as long as a few of these. */
const ENTRY_STEP = 8;
const STAT_BYTES = 40;
const MODE_AT = 24;
const OTHER_REPOSITORY = 0o160000;
const WHOLE_FOLDER = 0o040000;
const SHA1_BYTES = 20;
/**
 * The lengths of SHA-1 and SHA-256. The index doesn't say which it has, but only one of them makes its entries add up.
 */
const HASH_BYTES = [SHA1_BYTES, 32];
const MORE_FLAGS = 0x4000;
const NAME_LENGTH = 0xfff;

/** A large project's index has many megabytes, so an answer holds until the index is another. */
const answers = new Map<string, { stamp: string; answer: unknown }>();

/** Whether Git tracks the path or anything below it, as it does with all that came with a clone. */
export async function isTracked(path: string): Promise<boolean> {
  const checkout = checkoutOf(resolve(path));
  if (!checkout) return false;
  // Some disks take a name in any letter case.
  const name = Buffer.from(relative(checkout, path).replaceAll(sep, "/")).toString("latin1").toLowerCase();
  const tracked = await answerOf(path, gitFolderOf(checkout), (files) =>
    files.some((index) => HASH_BYTES.some((bytes) => lists(index, bytes, name))),
  );
  return tracked ?? false;
}

/**
 * Where a checkout knows repositories inside it, as paths in it. Undefined when only git can tell: there is no index, or it
 * is in two files, leaves out what lies in a folder, or isn't one with SHA-1.
 */
export function repositoriesInIndex(gitFolder: string): Promise<string[] | undefined> {
  return answerOf("", gitFolder, ([index, ...others]) => {
    const isPacked = index!.readUInt32BE(4) === PACKED;
    const inside: string[] = [];
    let isWhole = others.length === 0;
    // Most have few of them or none, and to look at each of a hundred thousand entries takes a while.
    const special = [OTHER_REPOSITORY, WHOLE_FOLDER].flatMap((mode) => entriesWith(mode, index!, isPacked));
    const places = isPacked && special.length > 0 ? [HEADER_BYTES] : special;
    const look = (path: string, mode: number) => {
      if (mode === OTHER_REPOSITORY) inside.push(Buffer.from(path, "latin1").toString());
      isWhole &&= mode !== WHOLE_FOLDER;
      return !isPacked || !isWhole;
    };
    const addsUp = places.every((at) => readEntries(index!, SHA1_BYTES, look, at));
    return isWhole && addsUp ? inside : undefined;
  });
}

/** Undefined without an index. */
async function answerOf<Answer>(question: string, gitFolder: string, read: (files: Buffer[]) => Answer) {
  try {
    const index = statSync(join(gitFolder, "index"));
    // It would never end.
    if (!index.isFile()) return undefined;
    const key = `${gitFolder}\0${question}`;
    const stamp = `${index.ino} ${index.size} ${index.ctimeMs}`;
    const known = answers.get(key);
    if (known?.stamp === stamp) return known.answer as Answer;
    const answer = read(await indexFiles(gitFolder));
    answers.set(key, { stamp, answer });
    return answer;
  } catch {
    return undefined;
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
  const below = `${name}/`;
  let isThere = false;
  readEntries(index, hashBytes, (path) => {
    isThere = `${path.toLowerCase()}/`.startsWith(below);
    return isThere || path >= below;
  });
  return isThere;
}

/**
 * From one on until `see` answers true. False when the entries don't add up with hashes of that length. A packed index is
 * read from its beginning.
 */
function readEntries(
  index: Buffer,
  hashBytes: number,
  see: (path: string, mode: number) => boolean,
  first = HEADER_BYTES,
): boolean {
  const isPacked = index.readUInt32BE(4) === PACKED;
  let path = "";
  for (let at = first, left = index.readUInt32BE(8); left > 0; left--) {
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
    if (see(path, index.readUInt32BE(at + MODE_AT))) return true;
    at = isPacked ? end + 1 : at + ((end - at + 8) & ~7);
  }
  return true;
}

/** Where those with the mode begin, and perhaps something that looks like one. */
function entriesWith(mode: number, index: Buffer, isPacked: boolean): number[] {
  const found: number[] = [];
  // The first two bytes are zeros, of which an index is full.
  const sign = Buffer.from([mode >> 8, mode & 0xff]);
  for (let end = index.indexOf(sign); end >= 0; end = index.indexOf(sign, end + 1)) {
    const at = end - 2 - MODE_AT;
    if (at < HEADER_BYTES || index.readUInt32BE(at + MODE_AT) !== mode) continue;
    if (isPacked || (at - HEADER_BYTES) % ENTRY_STEP === 0) found.push(at);
  }
  return found;
}
