import nodeFs from "node:fs";
import { join } from "node:path";
import { attempt } from "../../base/thrown.ts";
import { BACKEND_LOG_MAX_BYTES, BACKEND_LOG_NAME } from "./log-paths.ts";

type LogFs = Pick<typeof nodeFs, "appendFileSync" | "chmodSync" | "mkdirSync" | "renameSync" | "statSync">;

const OWNER_ONLY = 0o600;

/**
 * The one writer of `backend.log`: the backend program's output and the main process's own events. The
 * returned function appends one line and never throws. Without a folder it does nothing.
 */
export function createBackendLog({
  dir,
  fs = nodeFs,
  now = () => new Date(),
}: {
  dir: string;
  fs?: LogFs;
  now?: () => Date;
}): (line: string) => void {
  if (!dir) return () => {};
  const file = join(dir, BACKEND_LOG_NAME);
  // Earlier versions let every user of the computer read it.
  attempt(() => fs.chmodSync(file, OWNER_ONLY));

  return (line) => {
    try {
      fs.mkdirSync(dir, { recursive: true, mode: 0o700 });
      // If a full log can't be moved it goes on growing, because the line is worth more than the limit.
      attempt(() => fs.statSync(file).size > BACKEND_LOG_MAX_BYTES && fs.renameSync(file, `${file}.1`));
      fs.appendFileSync(file, `${localTime(now())} ${onOneLine(line)}\n`, { mode: OWNER_ONLY });
    } catch {
      // Logging never breaks the app.
    }
  };
}

/** The backend program stamps `timing.log` the same way, so the lines of both files sort together. */
function localTime(date: Date): string {
  const two = (value: number) => String(value).padStart(2, "0");
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join("-");
  return `${day} ${[date.getHours(), date.getMinutes(), date.getSeconds()].map(two).join(":")}`;
}

/**
 * Error messages and program output can hold line breaks. A second line would have no time and no tag, could pass for
 * another source's, and would slip past the scrubbing of shared logs, which drops private text line by line.
 */
function onOneLine(text: string): string {
  return text.replace(/[\r\n\v\f\u0085\u2028\u2029]+/g, " ");
}
