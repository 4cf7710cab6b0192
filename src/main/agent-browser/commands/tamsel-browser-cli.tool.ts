import { runBrowserCommand } from "./command-line.ts";

process.exitCode = await runBrowserCommand(process.argv.slice(2));
