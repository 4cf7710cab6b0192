/** The scripts without Windows: a test says what each one reports, and sees what it was sent. */
import type { Fields } from "../../../../common/rules/loose-json.ts";
import type { StartScript } from "./script-run.ts";

export interface PlayedScript {
  script: string;
  sent: Fields[];
  isStopped: boolean;
  say(record: Fields): void;
  end(reason?: string): void;
}

export function playScripts(): { start: StartScript; runs: PlayedScript[]; last(): PlayedScript } {
  const runs: PlayedScript[] = [];
  return {
    runs,
    // Call it only after a `start`, since the list is empty until then.
    last: () => runs.at(-1)!,
    start(script, { heard, ended }) {
      const run: PlayedScript = {
        script,
        sent: [],
        isStopped: false,
        // Once `stop` was called, a late record or end reaches nobody, as with a script that is
        // gone. What is sent after that is still noted in `sent`.
        say: (record) => void (run.isStopped || heard(record)),
        end: (reason = "") => void (run.isStopped || ended(reason)),
      };
      runs.push(run);
      return {
        send: (record) => void run.sent.push(record as Fields),
        stop() {
          run.isStopped = true;
        },
      };
    },
  };
}
