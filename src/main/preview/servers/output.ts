/** What a dev server prints: its last lines, and the address that it names. */
import type { Readable } from "node:stream";
import { stripVTControlCharacters } from "node:util";

const KEPT_LINES = 20;
/** A progress bar redraws one line without end. */
const LONGEST_LINE = 4000;
const LOCAL_ADDRESS =
  /\bhttps?:\/\/(?:localhost|127\.0\.0\.1|0\.0\.0\.0|\[::1?\])(?::\d{2,5})?(?:\/[^\s"'<>)]*)?/i;
/** Many Node servers print no more than this. */
const PORT_IN_WORDS = /\b(?:listening|running|started) (?:on|at) port:? ?(\d{2,5})\b/i;

/**
 * How servers say that their port is taken and that they end. One that only says "in use" goes on with
 * another port.
 */
const TAKEN_PORT =
  /EADDRINUSE.{0,200}?(?::|port: )(\d{2,5})\b|\bport (\d{2,5}) is (?:already in use|in use by another)|already running on port (\d{2,5})/is;
/** Many say it without naming the port. */
const IS_TAKEN = /\baddress already in use|\bport is already in use|\bonly one usage of each socket address/i;
const PORT_IN_COMMAND = /(?:port|\s-p|\bhttp\.server|\brunserver)[ =]?(\d{2,5})\b|:(\d{2,5})\b/i;

export interface ServerOutput {
  /** The first local address so far. It is meant to be asked again and again, with pauses. */
  address(): { url: string; port: number } | null;
  /** A port that is named without an address. */
  port(): number | undefined;
  /** The last lines, the unfinished ones too. */
  tail(): string;
  /**
   * The port that another program has, according to the last lines. If they don't name it, the server's
   * command may.
   */
  takenPort(command: string): number | undefined;
}

export function readOutput(streams: Readable[]): ServerOutput {
  let lines: string[] = [];
  let found: URL | null = null;
  const unfinished = streams.map(() => "");
  let isQuiet = false;

  streams.forEach((stream, index) => {
    stream.setEncoding("utf8").on("data", (chunk: string) => {
      const pieces = (unfinished[index] + chunk).split(/\r?\n/);
      unfinished[index] = pieces.pop()!.slice(-LONGEST_LINE);
      const whole = readable(pieces);
      found ??= addressIn(whole);
      lines = [...lines, ...whole].slice(-KEPT_LINES);
      isQuiet = false;
    });
  });

  const tail = () => [...lines, ...readable(unfinished)].slice(-KEPT_LINES).join("\n");

  return {
    address() {
      // An unfinished line may end in half a port. It counts once nothing has followed it since the last look.
      if (isQuiet) found ??= addressIn(readable(unfinished));
      isQuiet = true;
      return (
        found && { url: found.href, port: Number(found.port) || (found.protocol === "https:" ? 443 : 80) }
      );
    },
    port: () => Number(PORT_IN_WORDS.exec(tail())?.[1]) || undefined,
    tail,
    takenPort(command) {
      const said = tail();
      const found = TAKEN_PORT.exec(said) ?? (IS_TAKEN.test(said) ? PORT_IN_COMMAND.exec(command) : null);
      return Number(found?.slice(1).find(Boolean)) || undefined;
    },
  };
}

function readable(lines: string[]): string[] {
  return lines
    .map((line) => stripVTControlCharacters(line).slice(0, LONGEST_LINE))
    .filter((line) => line.trim());
}

function addressIn(lines: string[]): URL | null {
  const url = URL.parse(LOCAL_ADDRESS.exec(lines.join("\n"))?.[0].replace(/[.,;:]+$/, "") ?? "");
  if (url) url.hostname = "localhost";
  return url;
}
