import { type RunPlainly, runProgram } from "../base/programs/run-program.ts";
import { createGit } from "./git.ts";

/** The app's git, for a user whose settings lie in `home`. */
export function gitOf(home: string, start: RunPlainly = runProgram) {
  return createGit(
    {
      os: "linux",
      home,
      warmLoginPath: async () => process.env.PATH ?? "",
      resolveExecutable: () => "git",
      runEnv: () => ({ ...process.env, HOME: home }),
      newScratch: () => home,
    },
    start,
  );
}
