/** The agent that runs a chat's turn: what is asked of it, and how it runs. */
import type { ApprovalLevel, EffortLevel } from "../../../common/contract/records/clis.ts";
import type { AgentEvent, AgentOptions, Engine, HeadlessAgent } from "../../engine/index.ts";

/** As much of an agent as a chat needs. */
export interface ChatAgent
  extends Pick<HeadlessAgent, "send" | "stop" | "join" | "unjoin" | "answerApproval"> {
  on(name: "event", listener: (event: AgentEvent) => void): unknown;
}

export interface ChatEngine
  extends Pick<
    Engine,
    "stopSessions" | "forgetAllowed" | "accessToAdopt" | "dropAdoptable" | "isHeldOtherwise"
  > {
  createAgent(options: AgentOptions): ChatAgent & Pick<HeadlessAgent, "prewarm">;
}

/** A turn's settings. They stay the same while it runs. */
export interface TurnSettings {
  choiceId: string;
  loginId: string;
  mode: string;
  approval: ApprovalLevel;
  full: boolean;
  /** The agent starts without what the project's own settings name. */
  withoutProject: boolean;
  effort: EffortLevel | "";
  fast: boolean;
  ultrafast: boolean;
}
