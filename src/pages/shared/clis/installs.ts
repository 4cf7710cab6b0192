/** A page's view of the install queue, which onboarding and Settings share. */
import type {
  AgentCli,
  InstallFailure,
  InstallRow,
  InstallState,
} from "../../../common/contract/records/clis.ts";
import { AGENT_CLIS } from "../../../common/rules/clis/agent-clis.ts";
import { answerOf } from "../main-answers.ts";

export type InstallCalls = Pick<
  Window["zpAgent"],
  "installState" | "installCancel" | "onInstallState" | "openUrl"
> & {
  install: Window["zp"]["agentInstall"];
};

export type Installs = ReturnType<typeof watchInstalls>;

/** `onChange` is given the CLIs whose install has just succeeded. */
export function watchInstalls(calls: InstallCalls, onChange: (finished: AgentCli[]) => void) {
  let state: InstallState | undefined;

  function take(next: Partial<InstallState>): void {
    // An operation that nobody handles answers with a refusal.
    if (next.supported === undefined) return;
    const before = state;
    state = next as InstallState;
    const isInstalled = (rows: InstallState["rows"], cli: AgentCli) => rows[cli]?.status === "installed";
    // What was installed before the page first looked is no news.
    onChange(
      AGENT_CLIS.filter((cli) => before && isInstalled(state!.rows, cli) && !isInstalled(before.rows, cli)),
    );
  }

  // Every change is pushed, so the answers to a start and a stop say nothing new.
  calls.onInstallState(take);
  calls.installState().then(
    (first) => state ?? take(first),
    () => {},
  );

  return {
    isSupported: () => state?.supported === true,
    canInstall: (cli: AgentCli) => state?.supported === true && !state.manual.includes(cli),
    rowOf: (cli: AgentCli) => state?.rows[cli],
    hasGuide: (cli: AgentCli) => Boolean(state?.guides[cli]),
    openGuide: (cli: AgentCli) => void answerOf(calls.openUrl(state?.guides[cli] ?? "")),
    start: (clis: AgentCli[]) => void answerOf(calls.install({ clis })),
    stop: (cli: AgentCli) => void answerOf(calls.installCancel({ cli })),
  };
}

export function isLive(row: InstallRow | undefined): boolean {
  return ["queued", "waiting-lock", "installing", "checking"].includes(row?.status ?? "");
}

export function liveText(row: InstallRow): string {
  if (row.status === "queued") return "Waiting";
  if (row.status === "waiting-lock") return "Waiting for an agent update to finish";
  if (row.status === "checking") return `Checking that ${row.label} starts`;
  return (row.status === "installing" && row.step) || `Installing ${row.label}`;
}

/** Whether the user has to install it by hand, since trying again can't help. */
export function byHand(kind: InstallFailure): boolean {
  return kind === "blocked" || kind === "unsupported";
}

export function failText(kind: InstallFailure, label: string): string {
  const sentences: Record<InstallFailure, string> = {
    network: `Could not download ${label}. Check your internet connection, then try again.`,
    blocked: "The installer was blocked. Your organisation may not allow new apps on this computer.",
    antivirus: "Your antivirus stopped the install. Allow it, then try again.",
    disk: "Not enough disk space. Free up some space, then try again.",
    unsupported: `${label} does not support this computer.`,
    denied: "The installer could not write its files. Close the agent if it is open, then try again.",
    "wont-start": `${label} installed, but it does not start. Try again, or install it by hand.`,
    busy: "Tamsel is updating your agents. Try again in a few minutes.",
    failed: `${label} could not be installed. Try again, or install it by hand.`,
  };
  return sentences[kind];
}
