/** Reads Git's index without starting git, because every message and every start of an agent asks it. */
import { statSync } from "node:fs";
import { open, readdir, readFile } from "node:fs/promises";
import { join, relative, resolve, sep } from "node:path";
import { gitFolderOf } from "../base/files/git-folder.ts";
import { checkoutOf } from "./memory-branch.ts";

const PACKED = 4;
const HEADER_BYTES = 12;
const STAT_BYTES = 40;
/** The byte of the mode that says what an entry is. Git heeds only these bits of it, whatever the others say. */
const TYPE_AT = 26;
const TYPE_BITS = 0xf0;
const OTHER_REPOSITORY = 0o160000;
const WHOLE_FOLDER = 0o040000;
const SHA1_BYTES = 20;
/**
 * The lengths of SHA-1 and SHA-256. The index doesn't say which it has, but only one of them makes its entries add up.
 */
const HASH_BYTES = [SHA1_BYTES, 32];
const MORE_FLAGS = 0x4000;
const ASSUMED_UNCHANGED = 0x8000;
const NAME_LENGTH = 0xfff;
/** The index is read in parts of this size, since it may have many megabytes, and new memory is slow. */
const PART_BYTES = 256 * 1024;
/** An entry with the longest path that a system allows fits into this. */
const LONGEST_ENTRY = 8192;

/** The answers so far. Each holds until the index changes. */
const answers = new Map<string, { stamp: string; answer: unknown }>();

/** Whether Git tracks the path or anything below it, as it does with all that came with a clone. */
export async function isTracked(path: string): Promise<boolean> {
  const checkout = checkoutOf(resolve(path));
  if (!checkout) return false;
  // Some disks take a name in any letter case.
  const name = Buffer.from(relative(checkout, path).replaceAll(sep, "/")).toString("latin1").toLowerCase();
  const tracked = await answerOf(path, gitFolderOf(checkout), async (files) => {
    for (const index of files)
      for (const bytes of HASH_BYTES) if (await lists(index, bytes, name)) return true;
    return false;
  });
  return tracked ?? false;
}

/**
 * The repositories inside a checkout that its index lists, as paths in it. Undefined when only git can tell:
 * there is no index, or it is in two files, has folders in place of their files, or isn't one with SHA-1.
 */
export function repositoriesInIndex(gitFolder: string): Promise<string[] | undefined> {
  return answerOf("", gitFolder, async ([index, ...others]) => {
    const inside: string[] = [];
    let isWhole = others.length === 0;
    const look = (path: string, type: number) => {
      if (type === OTHER_REPOSITORY) inside.push(Buffer.from(path, "latin1").toString());
      else isWhole = false;
      return !isWhole;
    };
    const isRepository = (type: number) => type === OTHER_REPOSITORY || type === WHOLE_FOLDER;
    const addsUp = await readEntries(index!, SHA1_BYTES, look, isRepository);
    // A name that isn't UTF-8 was not read correctly.
    return isWhole && addsUp && !inside.join().includes("\ufffd") ? inside : undefined;
  });
}

/** Whether a file may be marked so that git overlooks its changes. True where only git can tell. */
export async function mayAssumeUnchanged(checkout: string): Promise<boolean> {
  const isMarked = await answerOf("marked", gitFolderOf(checkout), async ([index, ...others]) => {
    let hasMark = others.length > 0;
    const see = () => (hasMark = true);
    const addsUp = await readEntries(
      index!,
      SHA1_BYTES,
      see,
      (_, flags) => (flags & ASSUMED_UNCHANGED) !== 0,
    );
    return hasMark || !addsUp;
  });
  return isMarked ?? true;
}

/** Reads the answer to a question from the index, unless it is known. Undefined without an index. */
async function answerOf<Answer>(
  question: string,
  gitFolder: string,
  read: (files: string[]) => Promise<Answer>,
) {
  try {
    const index = statSync(join(gitFolder, "index"));
    // A pipe or a device in its place would be read for ever.
    if (!index.isFile()) return undefined;
    const key = `${gitFolder}\0${question}`;
    const stamp = `${index.ino} ${index.size} ${index.ctimeMs}`;
    const known = answers.get(key);
    if (known?.stamp === stamp) return known.answer as Answer;
    const answer = await read(await indexFiles(gitFolder));
    answers.set(key, { stamp, answer });
    return answer;
  } catch {
    return undefined;
  }
}

/** A split index keeps most of its entries in a second file, which it names by its hash. */
async function indexFiles(folder: string): Promise<string[]> {
  const index = join(folder, "index");
  const shared = (await readdir(folder)).filter((name) => /^sharedindex\.[\da-f]+$/.test(name));
  if (shared.length === 0) return [index];
  // Second files of former indexes may still lie there.
  const bytes = await readFile(index);
  const named = shared.filter((name) => bytes.includes(name.slice(name.indexOf(".") + 1), 0, "hex"));
  return [index, ...named.map((name) => join(folder, name))];
}

/** The entries are sorted and small letters come last, so the search ends behind the place of `name`. */
async function lists(index: string, hashBytes: number, name: string): Promise<boolean> {
  const below = `${name}/`;
  let isThere = false;
  await readEntries(index, hashBytes, (path) => {
    isThere = `${path.toLowerCase()}/`.startsWith(below);
    return isThere || path >= below;
  });
  return isThere;
}

/**
 * Gives `see` each entry, or only those that are wanted, until it answers true. False when the entries don't
 * add up with hashes of that length.
 */
async function readEntries(
  file: string,
  hashBytes: number,
  see: (path: string, type: number) => boolean,
  isWanted: (type: number, flags: number) => boolean = () => true,
): Promise<boolean> {
  const index = await open(file);
  try {
    const part = Buffer.allocUnsafeSlow(PART_BYTES);
    let { bytesRead: length } = await index.read(part, 0, PART_BYTES, 0);
    const isPacked = part.readUInt32BE(4) === PACKED;
    let path = "";
    let from = 0;
    for (let at = HEADER_BYTES, left = part.readUInt32BE(8); left > 0; left--) {
      if (length === PART_BYTES && at + LONGEST_ENTRY > length) {
        from += at;
        at = 0;
        length = (await index.read(part, 0, PART_BYTES, from)).bytesRead;
      }
      let start = at + STAT_BYTES + hashBytes + 2;
      if (start >= length) return false;
      const type = (part[at + TYPE_AT]! & TYPE_BITS) << 8;
      const flags = (part[start - 2]! << 8) | part[start - 1]!;
      const nameLength = flags & NAME_LENGTH;
      if (flags & MORE_FLAGS) start += 2;

      // A packed entry says how much to take off the path before it, and then only what follows.
      let dropped = isPacked ? -1 : path.length;
      for (let byte = 0x80; isPacked && byte & 0x80; ) {
        byte = part[start++] ?? 0;
        dropped = (dropped + 1) * 0x80 + (byte & 0x7f);
      }
      const kept = path.length - dropped;
      const end = isPacked || nameLength === NAME_LENGTH ? part.indexOf(0, start) : start + nameLength;
      if (end >= length || part[end] !== 0 || Math.min(kept + end - start, NAME_LENGTH) !== nameLength)
        return false;
      const isSeen = isWanted(type, flags);
      if (isPacked || isSeen) path = path.slice(0, kept) + part.toString("latin1", start, end);
      if (isSeen && see(path, type)) return true;
      at = isPacked ? end + 1 : at + ((end - at + 8) & ~7);
    }
    return true;
  } finally {
    await index.close();
  }
}
