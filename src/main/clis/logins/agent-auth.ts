/**
 * Which agent CLIs are installed, and which of their logins are signed in. A CLI without a terminal can't ask for a
 * sign-in; it just fails. No credential file is ever opened here.
 */

import type { AgentProfile, AgentStatus, LoginStatus } from "../../../common/contract/records/clis.ts";
import { AGENT_CLIS, type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { type Clock, within } from "../../base/clock.ts";
import { runGuarded } from "../../base/programs/orphan-guard.ts";
import { type AgentShell, type Variables, verifyLauncher } from "../launch/index.ts";
import type { ProfileStore } from "./agent-profiles.ts";
import { credentialFiles } from "./credential-files.ts";
import { SIGNED_OUT, type SignInState, STATUS_QUESTIONS, signedIn, UNDETERMINED } from "./status-answers.ts";

/** How long the list waits for the agents' answers, and each question for the one before it. */
const PATIENCE_MS = 1000;
const STATUS_LIMITS = { timeoutMs: 20_000, maxBytes: 1024 * 1024 };

export function createLoginChecks(shell: AgentShell, store: ProfileStore, clock: Clock) {
  /** The newest question about each login. */
  const asked = new Map<string, Promise<LoginStatus>>();
  const keyOf = ({ cli, id }: Pick<AgentProfile, "cli" | "id">) => `${cli} ${id}`;
  let last: Promise<unknown> = Promise.resolve();

  /**
   * Asks a login's CLI how it is signed in. One process runs at a time, apart from slow ones, because the app
   * also asks while it starts.
   */
  function ask(profile: AgentProfile): Promise<LoginStatus> {
    const answer = last.then(() => describe(shell, store, profile));
    last = last.then(() => within(clock, PATIENCE_MS, answer, null)).catch(() => {});
    asked.set(keyOf(profile), answer);
    return answer;
  }

  async function describeAgent(cli: AgentCli, timeIsUp: Promise<null>): Promise<AgentStatus> {
    const { label, command } = CLI_FACTS[cli];
    const inTime = await Promise.race([locate(shell, cli), timeIsUp]);
    const { installed, path } = inTime ?? { installed: true, path: shell.launcherFor(command).resolved };
    const logins = (installed ? store.list(cli) : []).map(async (profile) => {
      const status = await Promise.race([ask(profile), timeIsUp]);
      return status ?? { ...statusOf(store, profile, UNDETERMINED), isLate: true as const };
    });
    const profiles = await Promise.all(logins);
    const note = installed ? "" : `You need to install ${label} first.`;
    return { id: cli, label, installed, path, canLogin: true, canLogout: true, profiles, note };
  }

  return {
    /** A CLI that hangs holds up nobody else: its logins are marked as late, and `describe` tells of them. */
    async describeAll(): Promise<AgentStatus[]> {
      const timeIsUp = Promise.withResolvers<null>();
      const cancel = clock.after(PATIENCE_MS, () => timeIsUp.resolve(null));
      return Promise.all(AGENT_CLIS.map((cli) => describeAgent(cli, timeIsUp.promise))).finally(cancel);
    },
    /** How a login is signed in. If it was asked already, this waits for that answer. */
    describe: (profile: AgentProfile) => asked.get(keyOf(profile)) ?? ask(profile),
  };
}

export async function locate(
  shell: AgentShell,
  cli: AgentCli,
): Promise<{ installed: boolean; path: string }> {
  const launcher = shell.launcherFor(CLI_FACTS[cli].command);
  const path = launcher.resolved;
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
