import { codeOf } from "../base/files/whole-file.ts";
import { runJobCommand } from "./job-command.ts";
import { IN_SANDBOX } from "./records/job-start.ts";
import { runWorker } from "./worker/run-job.ts";

const { env, execPath } = process;
const args = process.argv.slice(2);
try {
  if (args[0] === "worker") await runWorker(args[1] ?? "", env);
  else
    process.stdout.write(
      await runJobCommand(args, process.cwd(), { execPath, workerPath: import.meta.filename, env }),
    );
} catch (error) {
  const isKept = ["EPERM", "EACCES", "EROFS"].includes(codeOf(error));
  console.error(isKept ? IN_SANDBOX : (error as Error).message);
  process.exitCode = 1;
}
