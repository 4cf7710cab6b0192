/**
 * A version manager such as mise, asdf, Volta or nodenv puts a small program in the place of each tool. It looks which one
 * the folder wants in which it starts, and a stranger's folder may name a program of its own. So nobody starts an agent
 * through it: the manager is asked in the home folder what it stands for.
 */
import { basename, dirname, join } from "node:path";
import { isProgram } from "../../../platform/is-program.ts";
import type { Clock } from "../../base/clock.ts";
import { runProgram } from "../../base/programs/run-program.ts";
import type { Environment } from "../../base/system.ts";
import { AGENT_BINARIES } from "./agent-binaries.ts";
import { realStartOf } from "./file-start.ts";
import { splitPath } from "./posix-path.ts";

const ANSWER_LIMIT_MS = 10_000;
/** As in `exec "/home/ada/.nodenv/libexec/nodenv" exec "$program" "$@"`. */
const HANDS_ON = /^exec (\S+|"[^"\n]+") exec /m;
/** The user's own wrappers may have such a line too, as with `direnv exec`. */
const WRITE_SUCH_LINES = new Set(["asdf", "nodenv", "pyenv", "rbenv", "goenv"]);
/** What the app starts by itself in a project's folder, and what that runs on. */
const STARTED = [...AGENT_BINARIES, "node", "git"];

/** Empty for a program that is the same in every folder. */
export function managerOf(file: string): string {
  const { path, text } = realStartOf(file);
  if (basename(path) === "mise") return path;
  if (basename(path) === "volta-shim") return join(dirname(path), "volta");
  const command = HANDS_ON.exec(text)?.[1]?.replaceAll('"', "") ?? "";
  return WRITE_SUCH_LINES.has(basename(command)) ? command : "";
}

export interface VersionManagers {
  /** Asks about all that the app starts, as the PATH has it. */
  ask(env: Environment, signal: AbortSignal): Promise<void>;
  /** An update may take away a program that was in use, and the user may have mended what `doubt` was about. */
  readonly isOutdated: boolean;
  /** Somebody was refused a program for want of an answer. */
  doubt(): void;
  /** The first of that name which is the same in every folder. Empty when there is none. */
  find(name: string, pathValue: string): string;
}

export function createVersionManagers(home: string, clock: Clock): VersionManagers {
  /** Only real programs: a manager that failed has said nothing. */
  const meant = new Map<string, string>();
  let isInDoubt = false;
  const placesOf = (name: string, pathValue: string) =>
    (name.includes("/") ? [name] : splitPath(pathValue).map((folder) => join(folder, name))).filter(
      isProgram,
    );

  async function programBehind(place: string, env: Environment, signal: AbortSignal): Promise<string> {
    const { ok, stdout } = await runProgram(
      { command: managerOf(place), args: ["which", basename(place)], env, cwd: home },
      { timeoutMs: ANSWER_LIMIT_MS, clock, signal },
    );
    const program = stdout.trim();
    return ok && isProgram(program) && !managerOf(program) ? program : "";
  }

  return {
    async ask(env, signal) {
      isInDoubt = false;
      const places = STARTED.flatMap((name) => placesOf(name, env.PATH ?? ""));
      await Promise.all(
        places.map(async (place) => {
          if (!managerOf(place)) return;
          // One that was busy, or slow after the computer's start, answers the second time.
          const program =
            (await programBehind(place, env, signal)) || (await programBehind(place, env, signal));
          if (program) meant.set(place, program);
          else if (!isProgram(meant.get(place) ?? "")) meant.delete(place);
        }),
      );
    },

    get isOutdated() {
      return isInDoubt || ![...meant.values()].every(isProgram);
    },

    doubt() {
      isInDoubt = true;
    },

    find(name, pathValue) {
      for (const place of placesOf(name, pathValue)) {
        const program = managerOf(place) ? (meant.get(place) ?? "") : place;
        if (program) return program;
      }
      return "";
    },
  };
}
