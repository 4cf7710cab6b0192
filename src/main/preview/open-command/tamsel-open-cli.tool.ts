import { hostOs } from "../../base/system.ts";
import { runOpenCommand } from "./open-command.ts";

const caller = { os: hostOs(), cwd: process.cwd(), env: process.env };
try {
  process.exitCode = await runOpenCommand(process.argv.slice(2), caller);
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}
