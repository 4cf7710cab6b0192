/**
 * A version manager such as mise, asdf, Volta or nodenv puts a small program in the place of each tool. That
 * runs whichever version the present folder asks for, and a stranger's folder may name a program of its own.
 * So no agent is started through it. Instead the manager is asked, in the home folder, which program it would
 * run.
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
/** The line that hands on to the manager: `exec "/home/ada/.nodenv/libexec/nodenv" exec "$program" "$@"`. */
const HANDS_ON = /^exec (\S+|"[^"\n]+") exec /m;
/** The managers that write such lines. A user's own wrapper may have one too, as with `direnv exec`. */
const WRITE_SUCH_LINES = new Set(["asdf", "nodenv", "pyenv", "rbenv", "goenv"]);
/** What the app starts by itself in a project's folder, and what that runs on. */
const STARTED = [...AGENT_BINARIES, "node", "git"];

/** The version manager that a file belongs to. Empty for a program that is the same in every folder. */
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
  /** Whether to ask again: an update may have taken a program away, or the user has mended a doubtful one. */
  readonly isOutdated: boolean;
  /** Call this when a program couldn't be started because its manager had given no answer. */
  doubt(): void;
  /** The first program of that name which is the same in every folder. Empty when there is none. */
  find(name: string, pathValue: string): string;
}

export function createVersionManagers(home: string, clock: Clock): VersionManagers {
  /** The program behind each of a manager's places on the PATH. If a manager fails, its last answer stays. */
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
          // A manager that was busy, or slow after the computer's start, answers the second time.
          const program =
            (await programBehind(place, env, signal)) || (await programBehind(place, env, signal));
          if (program) meant.set(place, program);
        }),
      );
      // Also those whose place on the PATH is gone. Otherwise the managers would be asked again and again.
      for (const [place, program] of meant) if (!isProgram(program)) meant.delete(place);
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
