/** What the two commands share: how their arguments are read, and how they end. */

export interface Printed {
  ok: boolean;
  text: string;
}

/** Says in a sentence for the agent why a command can't do what was asked. */
export class Refusal extends Error {}

export interface Arguments {
  words: string[];
  /** The options that were given, without their hyphens. */
  options: Set<string>;
  /** As it was typed. */
  limit: string | undefined;
}

/** `--limit` takes the next argument whatever it is. An option that `known` doesn't name is refused. */
export function readArguments(args: readonly string[], known: readonly string[], usage: string): Arguments {
  const read: Arguments = { words: [], options: new Set(), limit: undefined };
  const rest = [...args];
  while (rest.length > 0) {
    const argument = rest.shift()!;
    if (argument === "--limit") read.limit = rest.shift() ?? "";
    else if (argument.startsWith("--limit=")) read.limit = argument.slice("--limit=".length);
    else if (!argument.startsWith("--")) read.words.push(argument);
    else if (known.includes(argument)) read.options.add(argument.slice(2));
    else throw new Refusal(`Unknown option ${argument}.\n\n${usage}`);
  }
  return read;
}

export function limitOf({ limit }: Arguments, byDefault: number, refusal: string): number {
  if (limit === undefined) return byDefault;
  const count = Number.parseInt(limit, 10);
  if (!(count >= 1)) throw new Refusal(refusal);
  return count;
}

/** Runs a command to its end. Nothing of a text that was begun is printed when it fails. */
export async function printed(command: string, run: () => string | Promise<string>): Promise<Printed> {
  try {
    return { ok: true, text: await run() };
  } catch (error) {
    const message = error instanceof Error ? error.message : String(error);
    return { ok: false, text: error instanceof Refusal ? message : `${command} failed: ${message}` };
  }
}
