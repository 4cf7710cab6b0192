/** Signing logins in and out for the pages. One sign-in runs at a time: two would race for the browser's answer. */

import type { Answer, Done } from "../../../common/contract/answers.ts";
import type { LoginAddress } from "../../../common/contract/clis.ts";
import type { SignInOutput, SignInProvider } from "../../../common/contract/records/clis.ts";
import { isAgentCli } from "../../../common/rules/clis/agent-clis.ts";
import { textOf } from "../../../common/rules/loose-json.ts";
import type { Analytics } from "../../base/analytics.ts";
import type { Clock } from "../../base/clock.ts";
import type { AgentShell } from "../launch/index.ts";
import { LOGIN_GONE, type ProfileStore, UNKNOWN_AGENT } from "./agent-profiles.ts";
import { listProviders } from "./opencode-providers.ts";
import { SignInRun } from "./sign-in-run.ts";
import { logout } from "./sign-out.ts";

export interface SignInsParts {
  shell: AgentShell;
  profiles: ProfileStore;
  clock: Clock;
  analytics: Analytics;
  tell(output: SignInOutput): void;
}

export type SignIns = ReturnType<typeof createSignIns>;

/** How long a login's list of providers is kept, since reading it takes seconds. */
const PROVIDERS_KEPT_MS = 600_000;

export function createSignIns({ shell, profiles, clock, analytics, tell }: SignInsParts) {
  const closing = new AbortController();
  const providerLists = new Map<string, { at: number; providers: SignInProvider[] }>();
  let last: SignInRun | undefined;
  const running = () => (last?.isOver ? undefined : last);

  /** A login that is gone must not fall back to the default one, which the user's terminal is on too. */
  function find({ cli, profileId }: Partial<LoginAddress>) {
    if (!isAgentCli(cli)) return UNKNOWN_AGENT;
    const profile = profiles.get(cli, textOf(profileId));
    return profile
      ? { ok: true as const, cli, id: profile.id, env: profiles.envFor(cli, profile.id) }
      : LOGIN_GONE;
  }

  return {
    async start(request: LoginAddress & { provider?: string }): Promise<Done> {
      const login = find(request);
      if (!login.ok) return login;
      const { cli, id, env } = login;
      function onSignedIn(account: string): void {
        profiles.noteSignedIn(cli, id, true);
        if (account) profiles.setAccount(cli, id, account);
        profiles.emit("account", cli);
        analytics.track("agent_account_added", { cli, profile_count: profiles.list(cli).length });
      }

      const before = last;
      const address = { cli, profileId: textOf(request.profileId) };
      const run = new SignInRun({ shell, clock, tell, onSignedIn }, address, env);
      last = run;
      // The sign-in before may hold the port that the browser answers to.
      await Promise.all([before?.end(), shell.warmLoginPath()]);
      return run.start(textOf(request.provider));
    },

    type({ text, raw }: { text: string; raw?: boolean }): Done {
      return running()?.type(textOf(text), raw === true) ?? { ok: false, error: "No sign-in is waiting." };
    },

    cancel(): void {
      const run = running();
      if (!run) return;
      analytics.track("agent_login_failed", { cli: run.address.cli, stage: "auth", error_code: "cancelled" });
      void run.end();
    },

    /** Ends the login's sign-in before its folder is deleted, or the CLI would write there again. */
    async endFor(cli: string, id: string): Promise<void> {
      if (last?.address.cli === cli && profiles.get(cli, last.address.profileId)?.id === id) await last.end();
    },

    async signOut(request: LoginAddress) {
      await shell.warmLoginPath();
      const login = find(request);
      if (!login.ok) return login;
      const answer = await logout(shell, login.cli, login.env);
      profiles.emit("account", login.cli);
      return answer;
    },

    async providers(request: Partial<LoginAddress>): Promise<Answer<{ providers: SignInProvider[] }>> {
      if (request.cli !== "opencode") return { ok: false, error: "This agent has no provider list." };
      const login = find(request);
      if (!login.ok) return login;
      const kept = providerLists.get(login.id);
      if (kept && clock.steady() - kept.at < PROVIDERS_KEPT_MS)
        return { ok: true, providers: kept.providers };

      await shell.warmLoginPath();
      const answer = await listProviders({ shell, clock, signal: closing.signal }, login.env);
      if (answer.ok) providerLists.set(login.id, { at: clock.steady(), providers: answer.providers });
      return answer;
    },

    async close(): Promise<void> {
      closing.abort();
      await last?.end();
    },
  };
}
