import { oneLine } from "../one-line.ts";

const LABEL_CHARS = 60;

/** Empty for a name that is not worth saying: a longer one is a whole command line. */
export function taskLabel(name: string): string {
  const label = name.trim();
  return label.length <= LABEL_CHARS && !label.includes("\n") ? label : "";
}

/** For a helper that is known only by what it was asked. */
export function shortName(askedTo: string): string {
  const name = oneLine(askedTo);
  return name.length > LABEL_CHARS ? `${name.slice(0, LABEL_CHARS - 3)}...` : name || "helper";
}
