/** Where the usage windows of each CLI come from. None of these causes a model call or opens a credential file. */

import type { AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import type { Fields } from "../../../common/rules/loose-json.ts";
import { codexSessionsDir } from "../../base/cli-logs/session-logs.ts";
import type { Environment } from "../../base/system.ts";
import type { AgentLogins, Variables } from "../../clis/index.ts";
import { readAgyAccount, readCodexRateLimits } from "./cli-logs.ts";
import { type Report, type RunParts, runCliUsage, runGrokBilling } from "./cli-runs.ts";
import { museWindows, parseAgyUsage, parseClaudeUsage, parseGrokBilling } from "./reports.ts";
import { EMAIL_RE, nothingBut, type Reading } from "./usage-window.ts";

export interface Source {
  /** `login` holds only the variables that put the CLI on that login. */
  read(login: Variables): Promise<Reading>;
  /** Starts no process, and so needn't wait its turn. Earlier figures are not kept for such a source. */
  readsSaved?: true;
}

export type Sources = Record<AgentCli, Source>;

export interface SourceParts extends RunParts, Pick<AgentLogins, "statusOf"> {
  /** The plan usage that the login's last Muse turn reported. */
  museUsageOf(login: Variables): unknown;
  /** The app's own variables. */
  env: Environment;
  home: string;
}

export function createSources(parts: SourceParts): Sources {
  const { clock, statusOf, env, home } = parts;
  const readingOf = (report: Report, parse: (record: Fields, now: number) => Reading) =>
    report.ok ? parse(report.record, clock.now()) : nothingBut(report.error);

  /** A CLI that tells no usage. Only a login that is clearly signed out is asked to sign in. */
  const withoutFigure = (cli: AgentCli, name: string, product: string): Source => ({
    async read(login) {
      const { loggedIn } = await statusOf(cli, login);
      if (loggedIn === false) return nothingBut(`Sign in to ${product} to see its usage.`);
      return nothingBut(`${name} does not report a usage figure Tamsel can read yet.`);
    },
  });

  return {
    claude: {
      async read(login) {
        const reading = readingOf(await runCliUsage(parts, "claude", login), parseClaudeUsage);
        if (parts.signal.aborted) return reading;
        const { loggedIn, account, plan = "" } = await statusOf("claude", login);
        return { ...reading, plan, account: loggedIn && EMAIL_RE.test(account) ? account : "" };
      },
    },
    codex: {
      readsSaved: true,
      read: (login) => readCodexRateLimits(codexSessionsDir({ ...env, HOME: home, ...login }), clock.now()),
    },
    agy: {
      async read(login) {
        const reading = readingOf(await runCliUsage(parts, "agy", login), parseAgyUsage);
        // The account is read second, so that the run that just ended is among the logs.
        return { ...reading, account: await readAgyAccount(login.HOME || home) };
      },
    },
    grok: { read: async (login) => readingOf(await runGrokBilling(parts, login), parseGrokBilling) },
    muse: { readsSaved: true, read: async (login) => museWindows(parts.museUsageOf(login), clock.now()) },
    kimi: withoutFigure("kimi", "Kimi", "Kimi Code"),
    opencode: withoutFigure("opencode", "OpenCode", "OpenCode"),
    cursor: {
      readsSaved: true,
      read: async () => nothingBut("Cursor account limits are available in your Cursor dashboard."),
    },
  };
}
