/**
 * Which agent CLIs are installed, and which of their logins are signed in. A CLI without a terminal can't ask for a
 * sign-in; it just fails. No credential file is ever opened here.
 */

import type { AgentProfile, AgentStatus, LoginStatus } from "../../../common/contract/records/clis.ts";
import { AGENT_CLIS, type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { type Clock, within } from "../../base/clock.ts";
import { runGuarded } from "../../base/orphan-guard.ts";
import { type AgentShell, type Variables, verifyLauncher } from "../launch/index.ts";
import type { ProfileStore } from "./agent-profiles.ts";
import { credentialFiles } from "./credential-files.ts";
import { SIGNED_OUT, type SignInState, STATUS_QUESTIONS, signedIn, UNDETERMINED } from "./status-answers.ts";

/** From then on a CLI is asked beside the next one. */
const PATIENCE_MS = 3000;
const STATUS_LIMITS = { timeoutMs: 20_000, maxBytes: 1024 * 1024 };

export function createLoginChecks(shell: AgentShell, store: ProfileStore, clock: Clock) {
  /** The newest question about each login. */
  const asked = new Map<string, Promise<LoginStatus>>();
  const keyOf = ({ cli, id }: Pick<AgentProfile, "cli" | "id">) => `${cli} ${id}`;

  function ask(profile: AgentProfile): Promise<LoginStatus> {
    const answer = describe(shell, store, profile);
    asked.set(keyOf(profile), answer);
    return answer;
  }

  /** One process at a time: this runs while the app starts, beside whatever the user is waiting for. */
  async function describeAll({ mayBeLate = false } = {}): Promise<AgentStatus[]> {
    const agents: AgentStatus[] = [];
    for (const cli of AGENT_CLIS) {
      const { label } = CLI_FACTS[cli];
      const { installed, path } = await locate(shell, cli);
      const profiles: LoginStatus[] = [];
      for (const profile of installed ? store.list(cli) : []) {
        // A CLI that hangs must not hold up the others.
        const answer = ask(profile);
        const status = await (mayBeLate ? within(clock, PATIENCE_MS, answer, null) : answer);
        profiles.push(status ?? { ...statusOf(store, profile, UNDETERMINED), isLate: true });
      }
      const note = installed ? "" : missingNote(label, shell.isStandIn(path));
      agents.push({ id: cli, label, installed, path, canLogin: true, canLogout: true, profiles, note });
    }
    return agents;
  }

  return {
    describeAll,
    /** Waits for a question that is out. */
    describe: (profile: AgentProfile) => asked.get(keyOf(profile)) ?? ask(profile),
  };
}

function missingNote(label: string, hasStandIn: boolean): string {
  return hasStandIn
    ? `A stand-in answers until you install ${label}.`
    : `You need to install ${label} first.`;
}

/** A stand-in doesn't count, or the real CLI could never be installed from the app. */
export async function locate(
  shell: AgentShell,
  cli: AgentCli,
): Promise<{ installed: boolean; path: string }> {
  const launcher = shell.launcherFor(CLI_FACTS[cli].command);
  const path = launcher.resolved;
  if (shell.isStandIn(path)) return { installed: false, path };
  if (cli !== "cursor" || !path) return { installed: path !== "", path };
  if (launcher.error) return { installed: false, path: "" };
  return { installed: (await verifyLauncher(launcher, shell.runEnv())).ok, path };
}

async function describe(shell: AgentShell, store: ProfileStore, profile: AgentProfile): Promise<LoginStatus> {
  const { cli, id } = profile;
  const state = await statusFor(shell, cli, store.envFor(cli, id));
  const { loggedIn, account } = state;
  if (account && account !== profile.account) store.setAccount(cli, id, account);
  if (loggedIn !== null) store.noteSignedIn(cli, id, loggedIn);
  return statusOf(store, profile, state);
}

function statusOf(store: ProfileStore, profile: AgentProfile, state: SignInState): LoginStatus {
  const { cli, id, label, dir } = profile;
  const { loggedIn, account, method } = state;
  return {
    id,
    label,
    dir,
    account: account || profile.account,
    loggedIn,
    method,
    active: id === store.activeId(cli),
  };
}

/** Never rejects. */
export async function statusFor(shell: AgentShell, cli: AgentCli, login: Variables): Promise<SignInState> {
  const question = STATUS_QUESTIONS[cli];
  if ("args" in question) {
    const launch = shell.launchFor(CLI_FACTS[cli].command, question.args, login);
    return launch.ok ? question.read(await runGuarded(launch, STATUS_LIMITS)) : UNDETERMINED;
  }
  const env = shell.runEnv(login);
  if (env[question.keyVariable]) return signedIn("API key");
  return credentialFiles(cli, env, shell.home).length > 0 ? signedIn(question.method) : SIGNED_OUT;
}
