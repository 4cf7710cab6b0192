/**
 * Many models on a user's own computer write their thoughts into the text, between tags at the head of a message. Takes a
 * message piece by piece, and gives its thoughts and its words as records. A piece may end within a tag.
 */
import type { Fields } from "../../../common/rules/loose-json.ts";

const CLOSING = "</think>";

export function thoughtsApart() {
  let place: "head" | "thoughts" | "gap" | "words" = "head";
  let held = "";

  return (piece: string, { isLast = false } = {}): Fields[] => {
    const records: Fields[] = [];
    const give = (type: "thought" | "text", length = held.length) => {
      if (length > 0) records.push({ type, data: held.slice(0, length) });
      held = held.slice(length);
    };
    held += piece;
    if (place === "head" && (isLast || !/^\s*(<[a-z]*)?$/.test(held))) {
      const [opening] = /^\s*<think>\s*/.exec(held) ?? [""];
      held = held.slice(opening.length);
      place = opening ? "thoughts" : "words";
    }
    if (place === "thoughts") {
      const end = held.indexOf(CLOSING);
      give("thought", end >= 0 ? end : isLast ? held.length : held.search(/(<[/a-z]*)?$/));
      if (end >= 0) {
        held = held.slice(CLOSING.length);
        place = "gap";
      }
    }
    if (place === "gap") {
      held = held.trimStart();
      if (held) place = "words";
    }
    if (place === "words") give("text");
    return records;
  };
}
