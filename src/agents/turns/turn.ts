import type { AgentCli } from "../../contract/records/agents.ts";
import type { ChatAddress, ChatRecord } from "../../contract/records/chat.ts";
import type { ClosingMessage, TurnModel } from "../../contract/records/chat-message.ts";
import type { Usage } from "../chats/index.ts";
import type { Redactor } from "../variables/index.ts";
import type { ChatRows } from "./chat-rows.ts";
import type { LiveJoin, TurnSettings } from "./launch/chat-agent.ts";
import type { Preamble } from "./participants/turn-preamble.ts";

/** What is settled when a turn begins. The user may change the chat while it runs; none of this follows. */
export interface Turn {
  readonly address: ChatAddress;
  /** With the message's settings, and before the message itself. */
  readonly chat: ChatRecord;
  readonly cli: AgentCli | "";
  readonly settings: TurnSettings;
  readonly model: TurnModel;
  readonly login: ClosingMessage["login"];
  readonly threadKey: string;
  readonly preamble: Preamble;
  readonly startedAt: number;
  /** For a report that carries the user's last turn on: when that began, and what it has used so far. */
  readonly carried: { startedAt: number; usage: Usage } | null;
  readonly join: LiveJoin;
  readonly redact: Redactor;
  readonly rows: ChatRows;
}
