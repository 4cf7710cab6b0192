import { runMemoryCommand } from "./memory-command.ts";

const { ok, text } = await runMemoryCommand(process.argv.slice(2), process.env, process.cwd());
(ok ? process.stdout : process.stderr).write(`${text}\n`);
process.exitCode = ok ? 0 : 1;
