/**
 * An app with an agent that runs each command in a group of its own, as some CLIs do, and ends none. It prints the ids of
 * the agent, of a server that a finished command has left, and of the command that still runs. Told "talks", the agent
 * goes on talking.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { guardAgent } from "./orphan-guard.ts";

if (process.argv[2] === "agent") {
  const run = (line: string) =>
    spawn("sh", ["-c", line], { detached: true, stdio: ["ignore", "inherit", "ignore"] });
  console.log(process.pid);
  await once(run("sleep 600 >/dev/null & echo $!"), "exit");
  run("echo $$; sleep 600; true");
  setInterval(() => process.argv[3] === "talks" && console.log("word"), 100);
} else {
  const agent = spawn(process.execPath, [import.meta.filename, "agent", process.argv[2] ?? ""], {
    detached: true,
  });
  guardAgent(agent);
  agent.stdout.pipe(process.stdout);
  setInterval(() => {}, 60_000);
}
