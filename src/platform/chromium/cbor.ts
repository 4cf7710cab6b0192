/**
 * The DevTools protocol's binary form, a part of CBOR. In JSON, pictures and files would travel as base64, and each
 * copy of such a text costs the browser and the app more than all the rest of the message.
 */

/** The length of a message's head, which holds the length of what follows. */
export const HEAD_BYTES = 7;

/** The length of a whole message, from its first bytes. */
export const lengthOf = (head: Buffer) => HEAD_BYTES + head.readUInt32BE(3);

const [NUMBER, NEGATIVE, BYTES, TEXT] = [0, 1, 2, 3];
const [LIST, RECORD, END] = [0x9f, 0xbf, 0xff];
const [FALSE, TRUE, NULL, DOUBLE] = [0xf4, 0xf5, 0xf6, 0xfb];
/** Stands before bytes that are no text: those in JSON are base64. */
const BINARY = 0xd6;
/** Stands before each list and record, with the length of the whole. */
const [ENVELOPE, ENVELOPE_TAG, LONG_BYTES] = [0xd8, 0x18, 0x5a];
const LARGEST_INTEGER = 2 ** 31 - 1;

// -------------------------------------------------------------------------------------------------------- writing

const FIRST_ROOM = 64 * 1024;
let room = Buffer.allocUnsafeSlow(FIRST_ROOM);
let end = 0;

export function writeMessage(message: object): Buffer {
  end = 0;
  write(message);
  const written = Buffer.from(room.subarray(0, end));
  if (room.length > FIRST_ROOM) room = Buffer.allocUnsafeSlow(FIRST_ROOM);
  return written;
}

/** Room for so many more bytes. */
function need(bytes: number): void {
  if (end + bytes <= room.length) return;
  const larger = Buffer.allocUnsafeSlow(Math.max(end + bytes, 2 * room.length));
  room.copy(larger, 0, 0, end);
  room = larger;
}

function write(value: unknown): void {
  need(9);
  if (typeof value === "string") writeText(value);
  else if (typeof value === "number") writeNumber(value);
  else if (typeof value === "boolean") room[end++] = value ? TRUE : FALSE;
  else if (typeof value !== "object" || value === null) room[end++] = NULL;
  else if (value instanceof Uint8Array) {
    room[end++] = BINARY;
    writeHead(BYTES, value.length);
    need(value.length);
    room.set(value, end);
    end += value.length;
  } else writeHolder(value);
}

function writeHolder(holder: object): void {
  room.set([ENVELOPE, ENVELOPE_TAG, LONG_BYTES], end);
  const start = end + HEAD_BYTES;
  end = start;
  need(1);
  room[end++] = Array.isArray(holder) ? LIST : RECORD;
  if (Array.isArray(holder)) for (const entry of holder) write(entry);
  else
    for (const [name, entry] of Object.entries(holder)) {
      if (entry === undefined) continue;
      writeText(name);
      write(entry);
    }
  need(1);
  room[end++] = END;
  room.writeUInt32BE(end - start, start - 4);
}

function writeText(text: string): void {
  // A text that was cut within a sign can't be UTF-8 without losing its half.
  const isWhole = text.isWellFormed();
  const length = isWhole ? Buffer.byteLength(text) : 2 * text.length;
  writeHead(isWhole ? TEXT : BYTES, length);
  need(length);
  end += room.write(text, end, isWhole ? "utf8" : "utf16le");
}

function writeNumber(number: number): void {
  if (!Number.isInteger(number) || Math.abs(number) > LARGEST_INTEGER) {
    room[end++] = DOUBLE;
    end = room.writeDoubleBE(number, end);
  } else if (number < 0) writeHead(NEGATIVE, -1 - number);
  else writeHead(NUMBER, number);
}

function writeHead(type: number, value: number): void {
  need(5);
  const kind = type << 5;
  if (value < 24) room[end++] = kind | value;
  else if (value < 2 ** 16) {
    room[end++] = kind | 25;
    end = room.writeUInt16BE(value, end);
  } else {
    room[end++] = kind | 26;
    end = room.writeUInt32BE(value, end);
  }
}

// -------------------------------------------------------------------------------------------------------- reading

let source: Buffer = room;
let at = 0;

/** Bytes in it are parts of the message itself, not copies. */
export function readMessage(message: Buffer): unknown {
  source = message;
  at = 0;
  const value = read();
  source = room;
  return value;
}

function read(): unknown {
  const first = source[at++]!;
  switch (first) {
    case ENVELOPE:
      at += HEAD_BYTES - 1;
      return read();
    case RECORD: {
      const record: Record<string, unknown> = {};
      while (source[at] !== END) {
        const name = read() as string;
        const value = read();
        // A page can name a field so, and it must not become the record's prototype.
        if (name === "__proto__")
          Object.defineProperty(record, name, { value, enumerable: true, configurable: true });
        else record[name] = value;
      }
      at++;
      return record;
    }
    case LIST: {
      const list: unknown[] = [];
      while (source[at] !== END) list.push(read());
      at++;
      return list;
    }
    case BINARY: {
      const length = readSize(source[at++]!);
      at += length;
      return source.subarray(at - length, at);
    }
    case DOUBLE:
      at += 8;
      return source.readDoubleBE(at - 8);
    case TRUE:
      return true;
    case FALSE:
      return false;
    case NULL:
      return null;
  }
  const size = readSize(first);
  switch (first >> 5) {
    case NUMBER:
      return size;
    case NEGATIVE:
      return -1 - size;
    case BYTES:
      at += size;
      return source.toString("utf16le", at - size, at);
    case TEXT:
      at += size;
      return source.toString("utf8", at - size, at);
    default:
      throw new Error(`The browser sent a message with an unknown part: ${first}.`);
  }
}

function readSize(first: number): number {
  const size = first & 31;
  if (size < 24) return size;
  const bytes = 2 ** (size - 24);
  at += bytes;
  return bytes === 8 ? Number(source.readBigUInt64BE(at - 8)) : source.readUIntBE(at - bytes, bytes);
}
