import { runTranscribeCommand } from "./transcribe-command.ts";

// Ctrl+C ends the engine, and the command then says so.
process.on("SIGINT", () => {});
const place = { env: process.env, cwd: process.cwd(), toolsDir: import.meta.dirname };
const { ok, text } = await runTranscribeCommand(process.argv.slice(2), place);
(ok ? process.stdout : process.stderr).write(`${text}\n`);
process.exitCode = ok ? 0 : 1;
