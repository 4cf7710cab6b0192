/**
 * Masks secret values in what a chat shows and saves. An agent can always read its variables, so this is a safety
 * net for a value that is echoed, not a wall: one that comes back encoded is not caught.
 */
import { REDACTED_MARK } from "./chats/redacted-mark.ts";
import { withinDepth } from "./loose-json.ts";

export const MASK = REDACTED_MARK;
/** Shorter values occur inside ordinary words, and masking them would riddle a chat with bullets. */
const MIN_REDACT_LENGTH = 6;

export interface Redactor {
  (text: string): string;
  /**
   * A copy with every text masked, and without what lies deeper than real data does. Texts in the fields named in `keep`
   * stay as they are: the app's own ids and kinds, which a secret that happens to be an ordinary word must not spoil.
   */
  deep<Value>(value: Value, keep?: ReadonlySet<string>): Value;
  /** For one text that arrives in pieces, which may cut a secret in two. */
  stream(): StreamMasker;
}

export interface StreamMasker {
  /** What can be shown now. An end that could be the beginning of a secret is held back. */
  push(piece: string): string;
  /** What was held back, once the text is over. */
  flush(): string;
}

/** Knows the values it was made from: make a new one when they may have changed. */
export function redactor(
  values: readonly string[],
  { mask = MASK, minLength = MIN_REDACT_LENGTH } = {},
): Redactor {
  // Longest first, so that a secret which holds another is masked whole.
  const secrets = [...new Set(values)]
    .filter((value) => value.length >= minLength)
    .sort((a, b) => b.length - a.length);

  const redact = (text: string) => secrets.reduce((masked, secret) => masked.replaceAll(secret, mask), text);

  function maskDeep(value: unknown, keep?: ReadonlySet<string>): unknown {
    if (typeof value === "string") return redact(value);
    if (Array.isArray(value)) return value.map((entry) => maskDeep(entry, keep));
    if (typeof value !== "object" || value === null || ArrayBuffer.isView(value)) return value;
    return Object.fromEntries(
      Object.entries(value).map(([field, entry]) => {
        const isKept = typeof entry === "string" && keep?.has(field);
        return [field, isKept ? entry : maskDeep(entry, keep)];
      }),
    );
  }

  function deep<Value>(value: Value, keep?: ReadonlySet<string>): Value {
    // An agent may give a tool an input of any depth.
    return secrets.length === 0 ? value : (maskDeep(withinDepth(value), keep) as Value);
  }

  function stream(): StreamMasker {
    let held = "";
    function release(length: number): string {
      const released = held.slice(0, length);
      held = held.slice(length);
      return redact(released);
    }
    return {
      push(piece) {
        held += piece;
        return release(safeLength(held, secrets));
      },
      flush: () => release(held.length),
    };
  }

  return Object.assign(redact, { deep, stream });
}

/** The last place at which the text can be cut without cutting a secret, whatever is still to come. */
function safeLength(text: string, secrets: string[]): number {
  let cut = text.length;
  for (;;) {
    const earlier = Math.min(cut, ...secrets.map((secret) => startAcross(text, cut, secret)));
    if (earlier === cut) return cut;
    cut = earlier;
  }
}

/** The index at which a secret begins that spans the cut. At the text's end, the secret's beginning is enough. */
function startAcross(text: string, cut: number, secret: string): number {
  for (let start = Math.max(0, cut - secret.length + 1); start < cut; start++) {
    if (text[start] === secret[0] && secret.startsWith(text.slice(start, start + secret.length)))
      return start;
  }
  return cut;
}
