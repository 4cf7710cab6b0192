import type {
  ChatAddress,
  ChatRecord,
  ChatSendRequest,
  ThreadKnowledge,
} from "../../common/contract/records/chat.ts";
import type { ClosingMessage } from "../../common/contract/records/chat-message.ts";
import type { AgentCli } from "../../common/contract/records/clis.ts";
import type { Usage } from "../chats/index.ts";
import type { Redactor } from "../clis/variables/index.ts";
import type { ChatRows } from "./chat-rows.ts";
import type { TurnSettings } from "./launch/chat-agent.ts";
import type { ReceivedMessage } from "./received-message.ts";
import type { Errand } from "./running/work-record.ts";

/** Who sent a message. A job's or a helper's report is a "background_continuation". */
export type TurnTrigger = "user" | "phone" | "schedule" | "background_continuation";

/** One turn as its participants see it. The user may change the chat while it runs; none of this follows. */
export type Turn = Readonly<OwnTurn>;

/** The turn for the code that runs it, which alone fills in what is not known at the beginning. */
export interface OwnTurn {
  readonly address: ChatAddress;
  readonly request: ChatSendRequest;
  readonly message: ReceivedMessage;
  readonly trigger: TurnTrigger;
  /** What the turn is for, with all the work that it leaves behind. A report may have several errands. */
  readonly errands: readonly Errand[];
  /** The errands that the turn tells of: these, and those of the jobs that its chat was left with. */
  readonly tellsOf: readonly Errand[];
  /** The chat before the message, with the message's settings. It changes only when its thread is lost. */
  chat: ChatRecord;
  readonly cli: AgentCli | "";
  readonly login: ClosingMessage["login"];
  readonly threadKey: string;
  /** What the agent's thread knows before this turn. */
  knows: ThreadKnowledge;
  readonly startedAt: number;
  /** For a report that carries the user's last turn on: when that began, and what it has used so far. */
  readonly carried: { startedAt: number; usage: Usage } | null;
  readonly stopped: AbortSignal;
  readonly rows: ChatRows;
  /** Runs when the send is over, by whichever road; at once when it is over already. */
  readonly onDispose: (disposal: () => unknown) => void;
  /** Empty until the user's row is saved. */
  userRowId: string;
  /** Final once the agent's briefing is gathered. Until then a participant may choose another model. */
  settings: TurnSettings;
  /** From the launch on, it masks the participants' secrets too. */
  redact: Redactor;
}
