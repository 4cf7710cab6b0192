import { runMacCommand } from "./mac-command.ts";

process.exitCode = await runMacCommand(process.argv.slice(2));
