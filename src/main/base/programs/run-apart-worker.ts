import type { RunAnswer, RunRequest } from "./run-apart.ts";
import { runProgram } from "./run-program.ts";

process.on("message", async ({ id, program, limits }: RunRequest) => {
  const answer: RunAnswer = { id, result: await runProgram(program, limits) };
  // The app may have ended meanwhile.
  if (process.connected) process.send?.(answer);
});
