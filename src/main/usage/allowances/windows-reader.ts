/** How much of its allowances each login has used, as its CLI reports it. */
import { setImmediate } from "node:timers/promises";
import type { AgentProfile } from "../../../common/contract/records/clis.ts";
import type { LoginUsage } from "../../../common/contract/records/usage.ts";
import type { AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import type { Clock } from "../../base/clock.ts";
import { messageOf } from "../../base/page-registry.ts";
import type { Log } from "../../base/reporting.ts";
import type { AgentLogins } from "../../clis/index.ts";
import type { Sources } from "./sources.ts";
import { EMAIL_RE, nothingBut, type Reading } from "./usage-window.ts";

const CACHE_MS = 60_000;
/** An agent CLI takes hundreds of megabytes, and somebody may have a dozen logins. */
const MAX_RUNS_AT_ONCE = 3;

export interface WindowsParts {
  logins: Pick<AgentLogins, "list" | "envFor">;
  sources: Sources;
  clock: Clock;
  log: Log;
}

export function createUsageWindowsReader({ logins, sources, clock, log }: WindowsParts) {
  const cache = new Map<string, { row: LoginUsage; storedAt: number }>();
  const running = new Map<string, Promise<LoginUsage>>();
  const inTurn = createTurnstile(MAX_RUNS_AT_ONCE);

  /** One login is never read twice at once, forced or not. */
  function readOne(profile: AgentProfile, force: boolean): LoginUsage | Promise<LoginUsage> {
    const key = `${profile.cli}:${profile.id}`;
    const cached = cache.get(key);
    if (cached && !force && clock.steady() - cached.storedAt < CACHE_MS) return cached.row;
    const read =
      running.get(key) ??
      readAfresh(profile, cached?.row).then((row) => {
        running.delete(key);
        cache.set(key, { row, storedAt: clock.steady() });
        return row;
      });
    running.set(key, read);
    return read;
  }

  async function readAfresh(profile: AgentProfile, earlier: LoginUsage | undefined): Promise<LoginUsage> {
    const { cli, id, label } = profile;
    const { read, readsSaved } = sources[cli];
    const at = clock.now();
    const ask = async () => read(logins.envFor(cli, id));
    const reading: Reading = await (readsSaved ? ask() : inTurn(ask)).catch((error) => {
      log(`[usage] ${cli}: ${messageOf(error)}`);
      return nothingBut("Its usage could not be read.");
    });
    // An empty account keeps the earlier address, as when agy's newest runs have not signed in yet.
    const found = reading.account === undefined ? "" : reading.account || earlier?.account;
    const account = found || (EMAIL_RE.test(profile.account) ? profile.account : "");
    const row = { cli, id, label, plan: "", at, ...reading, account };
    if (!row.error || readsSaved || !earlier?.windows.length) return row;
    // The last good figures stay, with the reason beside them.
    return { ...row, windows: earlier.windows, at: earlier.at, plan: row.plan || earlier.plan };
  }

  return async function read(clis: readonly AgentCli[], force: boolean) {
    const profiles = clis.flatMap((cli) => logins.list(cli));
    const rows = await Promise.all(profiles.map((profile) => readOne(profile, force)));
    // A login may have been renamed since its row was read.
    return {
      accounts: rows.map((row, index) => ({ ...row, label: profiles[index]!.label })),
      at: clock.now(),
    };
  };
}

/** Lets `places` pieces of work run at once. The others wait in their order. */
function createTurnstile(places: number) {
  const waiting: (() => void)[] = [];
  let free = places;
  let lastStart = Promise.resolve();
  return async function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    if (free > 0) free -= 1;
    else await new Promise<void>((resolve) => waiting.push(resolve));
    // Starting a process blocks for some milliseconds, so each start gets a round of the event loop to itself.
    lastStart = lastStart.then(() => setImmediate());
    try {
      return await lastStart.then(work);
    } finally {
      const next = waiting.shift();
      if (next) next();
      else free += 1;
    }
  };
}
