import { runChecksCommand } from "./checks-command.ts";

try {
  process.exitCode = await runChecksCommand(process.argv.slice(2));
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}
