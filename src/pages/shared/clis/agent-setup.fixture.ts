import type {
  AgentCli,
  AgentStatus,
  InstallRow,
  InstallState,
  LoginStatus,
} from "../../../common/contract/records/clis.ts";
import { AGENT_CLIS, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";

export function login(label: string, more: Partial<LoginStatus> = {}): LoginStatus {
  const id = label.toLowerCase();
  return {
    id,
    label,
    dir: "",
    account: `ada@${id}.example`,
    loggedIn: true,
    method: "",
    active: id === "default",
    ...more,
  };
}

/** All agents. Those that are given a list of logins are installed. */
export function agentsWith(logins: Partial<Record<AgentCli, LoginStatus[]>>): AgentStatus[] {
  return AGENT_CLIS.map((id) => ({
    id,
    label: CLI_FACTS[id].label,
    installed: id in logins,
    path: "",
    canLogin: true,
    canLogout: true,
    note: "",
    profiles: logins[id] ?? [],
  }));
}

export function installState(rows: Partial<Record<AgentCli, object>> = {}): InstallState {
  const whole = AGENT_CLIS.flatMap((id) =>
    rows[id] ? [[id, { id, label: CLI_FACTS[id].label, ...rows[id] } as InstallRow]] : [],
  );
  return {
    supported: true,
    running: false,
    manual: ["muse", "kimi"],
    guides: { kimi: "https://guide.example/kimi" },
    rows: Object.fromEntries(whole),
  };
}
