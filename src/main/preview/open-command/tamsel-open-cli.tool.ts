import { hostOs } from "../../base/system.ts";
import { runOpenCommand } from "./open-command.ts";

const caller = { os: hostOs(), cwd: process.cwd(), env: process.env };
process.exitCode = await runOpenCommand(process.argv.slice(2), caller);
