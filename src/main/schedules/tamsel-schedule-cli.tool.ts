import { runScheduleCommand } from "./schedule-command.ts";

try {
  console.log(await runScheduleCommand(process.argv.slice(2)));
} catch (error) {
  console.error((error as Error).message);
  process.exitCode = 1;
}
