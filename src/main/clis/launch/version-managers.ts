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
import { realStartOf } from "./file-start.ts";
import { AGENT_BINARIES } from "./launch-rules.ts";
import { splitPath } from "./posix-path.ts";

const ANSWER_LIMIT_MS = 10_000;
/** As in `exec "/home/ada/.nodenv/libexec/nodenv" exec "$program" "$@"`. */
const HANDS_ON = /^exec "?([^"\n]+?)"? exec /m;
/** What the app starts by itself in a project's folder, and what that runs on. */
const STARTED = [...AGENT_BINARIES, "node", "git"];

/** Empty for a program that is the same in every folder. */
export function managerOf(file: string): string {
  const { path, text } = realStartOf(file);
  if (basename(path) === "mise") return path;
  if (basename(path) === "volta-shim") return join(dirname(path), "volta");
  return HANDS_ON.exec(text)?.[1] ?? "";
}

export interface VersionManagers {
  /** Asks about all that the app starts, as the PATH has it. */
  ask(env: Environment, signal: AbortSignal): Promise<void>;
  /** An update may take away a program that was in use. */
  readonly isOutdated: boolean;
  /** The first of that name which is the same in every folder. Empty when there is none. */
  find(name: string, pathValue: string): string;
}

export function createVersionManagers(home: string, clock: Clock): VersionManagers {
  const meant = new Map<string, string>();
  const placesOf = (name: string, pathValue: string) =>
    (name.includes("/") ? [name] : splitPath(pathValue).map((folder) => join(folder, name))).filter(
      isProgram,
    );

  return {
    async ask(env, signal) {
      const places = STARTED.flatMap((name) => placesOf(name, env.PATH ?? ""));
      await Promise.all(
        places.map(async (place) => {
          const command = managerOf(place);
          if (!command) return;
          const { ok, stdout } = await runProgram(
            { command, args: ["which", basename(place)], env, cwd: home },
            { timeoutMs: ANSWER_LIMIT_MS, clock, signal },
          );
          const program = stdout.trim();
          meant.set(place, ok && isProgram(program) && !managerOf(program) ? program : "");
        }),
      );
    },

    get isOutdated() {
      return [...meant.values()].some((program) => program && !isProgram(program));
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
