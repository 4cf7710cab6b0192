/*
 * Turns each record of a turn into events and shows them to one BackgroundWork, which the caller
 * gets beside the reader. The shortfall is asked of that same object, so its answer can rest on
 * what it has seen.
 */
import type { StreamReader } from "../turn-reader.ts";
import type { TurnSetup } from "../turn-setup.ts";
import { BackgroundWork } from "./background-end.ts";
import { readClaudeEvent } from "./claude-stream-reader.ts";

/** Claude exits with success after this line. */
const CLAUDE_BG_CUT = /Background tasks still running after \S+; terminating/;

/** Reads the records of one turn, and follows its background work meanwhile. */
export function claudeReader({
  choice,
  settings,
  services,
}: TurnSetup): StreamReader & { work: BackgroundWork } {
  const work = new BackgroundWork(services.userStops);
  const options = {
    cwd: settings.cwd,
    home: services.shell.home,
    model: choice.model,
    maskSecrets: settings.maskSecrets,
    now: () => services.clock.now(),
  };
  return {
    work,
    read(record) {
      const events = readClaudeEvent(record, options);
      // A record that yields no events never reaches the work.
      for (const event of events) work.see(event, record);
      return events;
    },
    shortfall: (stderr) => work.backgroundEnd("exited", { gaveUp: CLAUDE_BG_CUT.test(stderr) }),
  };
}
