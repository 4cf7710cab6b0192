import { runMeetingsCommand } from "./meetings-command.ts";

const { ok, text } = await runMeetingsCommand(process.argv.slice(2), process.env);
(ok ? process.stdout : process.stderr).write(`${text}\n`);
process.exitCode = ok ? 0 : 1;
