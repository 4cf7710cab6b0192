import { runPlanCommand } from "./plan-command.ts";

const { ok, text } = runPlanCommand(process.argv.slice(2), process.env, Date.now());
(ok ? process.stdout : process.stderr).write(`${text}\n`);
process.exitCode = ok ? 0 : 1;
