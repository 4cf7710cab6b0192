/**
 * How a feature takes part in chats and their turns. Hooks are called in the order of the app's one list of
 * participants, and stand here in the order in which a turn reaches them. A hook that throws or rejects is reported and
 * counts as having answered nothing: the turn and the other participants go on. No hook has a time limit, so one that
 * waits for something slow sets its own.
 */

import type { ChatAddress, ChatRecord, RunReport, TurnOutcome } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import type { RunningJob } from "../../common/contract/records/chat-work.ts";
import type { NotJoined, Stopped, StopScope } from "../../common/contract/turns.ts";
import type { Cut, MessageDraft, Usage } from "../chats/index.ts";
import type { Variables } from "../clis/launch/index.ts";
import type { AgentEvent, AgentOptions, ImageBlock, SendOptions, TurnResult } from "../engine/index.ts";
import type { ChatAgent, TurnSettings } from "./launch/chat-agent.ts";
import type { ReceivedMessage } from "./received-message.ts";
import type { Turn, TurnTrigger } from "./turn.ts";

type Awaitable<Value> = Value | Promise<Value>;

export interface TurnParticipant {
  /** Names the participant in the report of a fault. */
  readonly name: string;
  /**
   * Called for each send that was let in, before anything of it is saved. The hooks it answers are that turn's own.
   * When the CLI has lost the chat's thread the turn is disposed and begun again, and the new hooks take over
   * from `prepare` on.
   */
  begin?(turn: Turn): TurnHooks | undefined;
  /**
   * Removes what the app has written into a folder's own settings for agents, and all that looks like it. The
   * user is about to be asked about the rest.
   */
  tidySettings?(folder: string): Awaitable<void>;
  /**
   * Asked alike by the send and the start-ahead. A kept process is taken only when its launch is exactly the same, so
   * the answer must not change from one turn to the next without need: a key in it lasts as long as the chat, and a
   * turn only switches it on (`prepare`, which comes first) and off (`turn.onDispose`).
   */
  launch?(launch: Launch): Awaitable<LaunchAdditions | undefined>;
  /**
   * Called before a fresh thread is handed the conversation. A context note that is saved when this ends
   * stands in for the messages that it covers.
   */
  beforeHandover?(turn: Turn): Promise<void>;
  /** Why a message needs a launch of its own, and so can't join the running turn. */
  refusesJoin?(address: ChatAddress, message: ReceivedMessage): NotJoined | undefined;
  /** The pictures of a message that is about to join the running turn. */
  imagesToJoin?(
    cli: string,
    message: ReceivedMessage,
    address: ChatAddress,
  ): Promise<ImageBlock[] | undefined>;

  /** The participant's jobs for the chat. The window polls for them while the chat is on screen. */
  processesOf?(address: ChatAddress): Awaitable<RunningJob[] | undefined>;
  /** The chat's tab was closed, whether or not the chat has work to finish first. */
  tabClosed?(address: ChatAddress): void;
  /** The user stopped the chat, or its closed tab is let go. The turn has been told to stop by then. */
  stop?(address: ChatAddress, ends: StopScope): Awaitable<Stopped | undefined>;
  /**
   * The chat has another folder now, or another conversation. What still works for it can report to nobody, and ends.
   */
  endProcesses?(address: ChatAddress): void;
  /** Messages were taken out of the chat, so what was made from them may no longer hold. */
  chatCut?(address: ChatAddress, cut: Cut): void;
  /** The chat has been deleted, with all that it held. That is null when it could not be read. */
  chatDeleted?(address: ChatAddress, chat: ChatRecord | null): void;
}

/**
 * The hooks up to `beforeSend` hold up the message. Stop doesn't wait for them, and `turn.stopped` tells them of it.
 */
export interface TurnHooks {
  /** An outcome ends the send here, with no row and no agent: a refusal, or a command that the app answered itself. */
  intercept?(): Awaitable<TurnOutcome | undefined>;
  /** Further fields for a row that the turn is about to save, from the user's row to the closing row. */
  rowFields?(draft: MessageDraft): Partial<ChatMessage> | undefined;
  /**
   * Gets ready for the agent's work: takes a snapshot, opens a grant, begins to follow a file. Every turn asks for it,
   * also one that the CLI began by itself, whose agent may have done some of its work by then. All are asked at once,
   * while the user's row is being saved: a disk that refuses it ends the turn here.
   */
  prepare?(): Awaitable<void>;
  /**
   * Text for the agent to read before the message. Asked once everybody is prepared, when the message may
   * still be on its way to the disk, and never in a turn without a message. All are asked at once, and their
   * texts joined in order. A command of the agent's CLI goes without them, and whatever isn't `told` then has
   * to come with the next message.
   */
  brief?(): Awaitable<string | undefined>;
  /**
   * Text about the message itself, asked for like `brief`. It goes right before the user's words, which then
   * can't be a command.
   */
  explain?(): Awaitable<string | undefined>;
  /**
   * Another model of the chat's CLI for this turn, asked for like `brief` once the message is saved. Join and
   * start-ahead go by the chat's stored model, so the participant stores its choice too.
   */
  chooseModel?(): Awaitable<Pick<ChatRecord, "coderChoiceId" | "effort"> | undefined>;
  /** A sentence for the user fails the turn before its agent is made. */
  objection?(): string | undefined;
  /**
   * An agent that stands in for the given one. The list's first participant wraps innermost. When its `send`
   * fails, the given agent is stopped and the turn fails. A start-ahead is not wrapped: what the process
   * needs goes into `launch`.
   */
  wrap?(agent: ChatAgent): ChatAgent;
  /** The last moment before the agent works, such as for a snapshot. All are asked at once. */
  beforeSend?(agent: ChatAgent): Awaitable<SendOptions | undefined>;
  /** Every event of the agent, masked, before the turn's own rows are made of it. */
  onEvent?(event: AgentEvent): void;
  /** The place for last rows and for the last state of open ones. Called however the turn ended. */
  beforeClosingRow?(result: TurnResult): void;
  /**
   * All that the thread has been told by this participant, with this turn's briefing: the next turn finds it in
   * `turn.knows`. Asked once the agent has shown that it read the message, and again at its end.
   */
  told?(): readonly string[] | undefined;
  /** Rows that are added here still reach the disk before `turn-end`. */
  afterClosingRow?(end: TurnEnd): void;
  /** The turn is on disk and the window has heard `turn-end`. What this returns goes to the sender. */
  ended?(end: TurnEnd): Partial<RunReport & { error: string }> | undefined;

  /** Work for when the chat is idle again, each piece after the one before it. A closed tab waits for it. */
  afterTurn?(end: TurnEnd): Promise<void>;
  /** Work for when the chat is idle again that waits for no other piece, and that none waits for. */
  inBackground?(end: TurnEnd): Promise<void>;
}

export interface Launch {
  address: ChatAddress;
  chat: ChatRecord;
  settings: TurnSettings;
  /** "user" for a start-ahead. */
  trigger: TurnTrigger;
  /** The message. Empty for a start-ahead. */
  text: string;
}

interface LaunchAdditions {
  /**
   * Laid over the chat's variables. The app's MCP servers are named here too: see `engine/setup/turn-mcp-servers.ts`.
   */
  env?: Variables;
  /** Values that are masked like the chat's own secrets. */
  secrets?: string[];
  extraDirs?: string[];
  /** Folders in the project's state folder that an agent's command writes to. A sandbox lets it, also from a worktree. */
  stateFolders?: string[];
  options?: Pick<AgentOptions, "agentWatch" | "claudeHooks" | "deferIncomplete" | "openPage">;
}

export interface TurnEnd {
  result: TurnResult;
  /** Null when the app could not run the message, or the chat is gone. */
  closingRow: ChatMessage | null;
  usage: Usage;
  /** The CLI's words, when the turn failed on a usage limit or a busy service. */
  quotaText: string;
}
