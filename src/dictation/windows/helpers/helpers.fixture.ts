/** Helpers without Windows: a test says what each one reports, and sees what it was sent. */
import type { Fields } from "../../../rules/loose-json.ts";
import type { StartHelper } from "./helper-process.ts";

export interface PlayedHelper {
  script: string;
  sent: Fields[];
  isStopped: boolean;
  say(record: Fields): void;
  end(reason?: string): void;
}

export function playHelpers(): { start: StartHelper; helpers: PlayedHelper[]; last(): PlayedHelper } {
  const helpers: PlayedHelper[] = [];
  return {
    helpers,
    last: () => helpers.at(-1)!,
    start(script, { heard, ended }) {
      const helper: PlayedHelper = {
        script,
        sent: [],
        isStopped: false,
        say: (record) => void (helper.isStopped || heard(record)),
        end: (reason = "") => void (helper.isStopped || ended(reason)),
      };
      helpers.push(helper);
      return {
        send: (record) => void helper.sent.push(record as Fields),
        stop() {
          helper.isStopped = true;
        },
      };
    },
  };
}
