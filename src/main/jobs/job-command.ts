/** `tamsel-job`, with which an agent starts, reads and stops the jobs of its chat. */
import { cancelJob, listJobs, markAll, readJob, tailJob } from "./records/job-folder.ts";
import { isActive, type Job } from "./records/job-record.ts";
import { jobSummary } from "./records/job-report.ts";
import { type JobRequest, type JobRuntime, startJob } from "./records/job-start.ts";
import { checkCommands } from "./refused-commands.ts";

const USAGE = `tamsel-job: run a command expected to take longer than one minute, with Tamsel watching it
Run commands expected to finish within one minute directly in your tool call and wait for the result.
This includes checks, cleanup, installs, builds and corrected retries. Keep servers in background tasks.

  tamsel-job start --key <stable-key> --label '<short name>' --command '<shell command>' --verify '<check command>'
  tamsel-job list                 every job of this chat, with status
  tamsel-job status <key>         one job
  tamsel-job tail <key>           the last lines of its output
  tamsel-job cancel <key>         stop it

start options:
  --key <stable-key>        required; the same key reattaches to its job and never reruns it
  --retry-of <key>          a rerun after you fixed why that job failed; give it a new --key. Tamsel
                            allows one: a failed retry is reported, not rerun
  --label <short name>      shown to the user, at most 80 characters on one line
  --command '<shell>'       required; make it print progress lines, Tamsel shows the latest. Keep its output
                            on stdout and stderr; redirected to a file, nobody sees it fail
  --verify '<shell>'        required unless --background; must check the requested result and exit 0
  --timeout-seconds <n>     deadline, default and maximum 24 hours
  --stall-minutes <n>       stop it as stuck after this long with no output and almost no CPU (default 5;
                            0 never, for a command that must wait quietly, such as a sign-in)
  --background              a task the chat does not wait on (a dev server, a watcher); --verify is optional
  --url <http://...>        the address a background server answers on
  --keep-running            a server that never exits (implied by --background)

Example:
  tamsel-job start --key build-app --label 'Build app' --command 'npm run build 2>&1' --verify 'test -d dist'

After starting a job, end your turn with a short note: Tamsel waits without model calls and resumes
you with the result. Do not poll, sleep or read this command's source; this help is complete.`;

const OPTIONS = new Map<string, (value: string) => Partial<JobRequest>>([
  ["--key", (key) => ({ key })],
  ["--label", (label) => ({ label })],
  ["--command", (command) => ({ command })],
  ["--verify", (verify) => ({ verify })],
  ["--timeout-seconds", (seconds) => ({ timeoutMs: Number(seconds) * 1000 })],
  ["--stall-minutes", (minutes) => ({ stallMs: Number(minutes) * 60_000 })],
  ["--url", (url) => ({ url })],
  ["--retry-of", (retryOf) => ({ retryOf })],
]);

/** Answers what to print. The message of what it throws is for the agent. */
export async function runJobCommand(
  [verb, ...args]: string[],
  cwd: string,
  runtime: JobRuntime,
): Promise<string> {
  const isHelp = (word = "") => ["help", "--help", "-h"].includes(word);
  if (!verb || isHelp(verb) || (verb === "start" && args.length === 1 && isHelp(args[0])))
    return `${USAGE}\n`;
  const root = runtime.env.TAMSEL_JOB_ROOT;
  if (!root) throw new Error("This command needs a Tamsel chat job directory.");
  const [key = ""] = args;
  const line = (value: unknown) => `${JSON.stringify(value)}\n`;

  switch (verb) {
    case "start": {
      const request = requestOf(args, cwd);
      checkCommands(request, runtime.env);
      return line(await startJob(root, request, runtime));
    }
    case "list":
      return line(readByAgent(root, listJobs(root)));
    case "status":
      return line(readByAgent(root, [readJob(root, key)])[0]);
    case "tail":
      return tailJob(root, readJob(root, key).key);
    case "cancel":
      return line(cancelJob(root, key));
    default:
      throw new Error(`Unknown action ${verb}.\n\n${USAGE}`);
  }
}

/** An agent that has read how a job ended is not resumed to hear it again. */
function readByAgent(root: string, jobs: Job[]) {
  markAll(
    root,
    jobs.filter((job) => !isActive(job)),
    "seen",
  );
  return jobs.map(jobSummary);
}

function requestOf(args: string[], cwd: string): JobRequest {
  const request: JobRequest = { cwd };
  for (let at = 0; at < args.length; at++) {
    const name = args[at]!;
    const option = OPTIONS.get(name);
    if (name === "--background") request.background = true;
    else if (name === "--keep-running") request.keepRunning = true;
    else if (option && ++at < args.length) Object.assign(request, option(args[at]!));
    else throw new Error(`Unknown or incomplete job option ${name}.\n\n${USAGE}`);
  }
  return request;
}
