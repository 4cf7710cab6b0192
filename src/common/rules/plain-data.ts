/**
 * What may cross between a page and the main process: text, numbers, booleans, null, lists, plain records and bytes.
 * It travels as JSON text; the few values JSON can't hold are written as marked records.
 */

export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

const MARK = "$tamsel";

export function writePlainData(value: unknown, base64: Base64): string {
  return JSON.stringify(marked(value, base64, new Set()));
}

export function readPlainData(text: string, base64: Base64): unknown {
  // Most messages have no marked values, and searching every value of a long chat for them would take long.
  if (!text.includes(`"${MARK}"`)) return JSON.parse(text);
  return unmarked(JSON.parse(text), base64);
}

/** The value itself when JSON can hold it as it is, else a copy in which what it can't hold is marked. */
function marked(value: unknown, base64: Base64, above: Set<object>): unknown {
  switch (typeof value) {
    case "string":
    case "boolean":
      return value;
    case "number":
      return Number.isFinite(value) ? value : { [MARK]: "number", value: String(value) };
    case "undefined":
      return { [MARK]: "undefined" };
    case "object":
      break;
    default:
      throw new TypeError(`A ${typeof value} can't be sent between a page and the app.`);
  }
  if (value === null) return null;
  if (value instanceof Uint8Array) return { [MARK]: "bytes", value: base64.encode(value) };
  if (value instanceof ArrayBuffer) {
    return { [MARK]: "buffer", value: base64.encode(new Uint8Array(value)) };
  }
  if (above.has(value)) throw new TypeError("A record that holds itself can't be sent.");
  above.add(value);
  const copy = Array.isArray(value) ? markedList(value, base64, above) : markedRecord(value, base64, above);
  above.delete(value);
  return copy;
}

function markedList(list: unknown[], base64: Base64, above: Set<object>): unknown[] {
  let copy: unknown[] | null = null;
  for (let index = 0; index < list.length; index++) {
    const entry = marked(list[index], base64, above);
    if (copy) copy.push(entry);
    else if (entry !== list[index] || !(index in list)) copy = [...list.slice(0, index), entry];
  }
  return copy ?? list;
}

function markedRecord(record: object, base64: Base64, above: Set<object>): object {
  const kind = Object.prototype.toString.call(record);
  if (kind !== "[object Object]")
    throw new TypeError(`${kind.slice(8, -1)} can't be sent between a page and the app.`);
  let changed = false;
  const entries = Object.entries(record).map(([key, held]) => {
    // A field that is there but undefined reads the same as one that isn't, so it stays behind.
    const entry = held === undefined ? undefined : marked(held, base64, above);
    changed ||= entry !== held;
    return [key, entry];
  });
  if (MARK in record) return { [MARK]: "record", value: entries };
  return changed ? Object.fromEntries(entries) : record;
}

function unmarked(value: unknown, base64: Base64): unknown {
  if (typeof value !== "object" || value === null) return value;
  if (Array.isArray(value)) return value.map((entry) => unmarked(entry, base64));
  const record = value as Record<string, unknown>;
  switch (record[MARK]) {
    case undefined:
      return Object.fromEntries(Object.entries(record).map(([key, entry]) => [key, unmarked(entry, base64)]));
    case "undefined":
      return undefined;
    case "number":
      return Number(record.value);
    case "bytes":
      return base64.decode(record.value as string);
    case "buffer":
      return base64.decode(record.value as string).slice().buffer;
    default:
      return Object.fromEntries(
        (record.value as [string, unknown][]).map(([key, entry]) => [key, unmarked(entry, base64)]),
      );
  }
}
