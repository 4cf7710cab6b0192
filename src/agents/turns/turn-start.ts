/** One message, from the request to the answer, which comes when the whole turn is over. */
import { messageOf } from "../../base/page-registry.ts";
import type { ChatAddress, ChatRecord, ChatSendRequest, TurnOutcome } from "../../contract/records/chat.ts";
import type { ChatMessage, UserMessage } from "../../contract/records/chat-message.ts";
import { isFolder, PROJECT_GONE } from "../../projects/index.ts";
import { NEW_CHAT } from "../../rules/agent-chat-name.ts";
import { cliOf } from "../../rules/agent-clis.ts";
import { textOf } from "../../rules/loose-json.ts";
import { isReport, opensTurn } from "../../rules/turns.ts";
import { addressOf, addUsage, CHAT_GONE, titleFrom } from "../chats/index.ts";
import type { TurnResult } from "../engine/index.ts";
import { followTurn } from "./after-turn.ts";
import { reopenChat } from "./agent-chat-processes.ts";
import { turnKey } from "./agent-live-join.ts";
import { faultLine, startLine } from "./agent-turn-log.ts";
import { chatRows } from "./chat-rows.ts";
import type { Admission } from "./chat-runtimes.ts";
import { folderObjection } from "./run-env.ts";
import { sentMessage } from "./sent-message.ts";
import type { Turn } from "./turn.ts";
import { chatTurnAgent } from "./turn-agent.ts";
import { closeTurn, endTurn } from "./turn-end.ts";
import { TurnEvents } from "./turn-events.ts";
import { chatRedactor } from "./turn-masking.ts";
import { turnPreamble } from "./turn-preamble.ts";
import type { TurnServices } from "./turn-services.ts";
import { chatTurnSettings, chosenIn, switchModels } from "./turn-settings.ts";

const STOPPED: TurnResult = { ok: false, stopped: true, error: "" };

/** A refusal means that nothing was saved or started. Once the user's row is saved, every ending is a turn's. */
export async function sendMessage(services: TurnServices, request: ChatSendRequest): Promise<TurnOutcome> {
  const address = addressOf(request);
  const error = objectionTo(services, address, request);
  if (error) return { ok: false, refused: true, error };
  const admission = services.runtimes.admit(address.chatId);
  if (!admission) return { ok: false, refused: true, busy: true, error: "That agent is still answering." };

  const letGo = services.chats.keepChat(address);
  let result = STOPPED;
  try {
    result = await runTurn(services, beginTurn(services, address, request), { request, admission });
    return { ok: result.ok, stopped: result.stopped === true, error: result.error };
  } finally {
    letGo();
    admission.leave();
    followTurn(services, address, result);
  }
}

function objectionTo(services: TurnServices, address: ChatAddress, request: ChatSendRequest): string {
  if (!sentMessage(request).text) return "Nothing to send.";
  if (address.repoPath && !isFolder(address.repoPath)) return PROJECT_GONE;
  const chat = services.chats.readChat(address);
  if (!chat) return CHAT_GONE.error;
  if (request.adopt) return "There is no background agent report to show.";
  return services.runtimes.isQuitting
    ? "Tamsel is quitting."
    : folderObjection(services, address.repoPath, chat);
}

/** Stores the message's settings first, so that a queued message never runs with later clicks in the composer. */
function beginTurn(services: TurnServices, address: ChatAddress, request: ChatSendRequest): Turn {
  const { chats, models, profiles, runtimes, clock, log } = services;
  const continues = request.origin === "job" || request.origin === "agents";
  // A report is the app finishing the chat's own work, for which a closing tab still waits.
  if (continues) runtimes.closed.delete(address.chatId);
  else if (reopenChat(services, address.chatId))
    log(`[agent-close] chat=${address.chatId} written to, open again`);

  const chat = switchModels(services, address, chosenIn(services, request.settings));
  if (!chat) throw new Error(CHAT_GONE.error);
  const settings = chatTurnSettings(services, chat);
  const { choiceId, effort, fast, ultrafast } = settings;
  const choice = models.findChoice(choiceId);
  const cli = cliOf(choiceId);
  const login = profiles.get(cli, settings.loginId);
  return {
    address,
    chat,
    cli,
    settings,
    model: {
      choiceId,
      label: choice?.label ?? choiceId,
      cli: choice?.cliLabel ?? "",
      effort,
      fast,
      ultrafast,
    },
    login: login
      ? { cli: login.cli, id: login.id, account: services.accountOf(login) || undefined }
      : undefined,
    threadKey: chats.currentKey(chat),
    preamble: turnPreamble(chats, address.repoPath, chat),
    startedAt: clock.now(),
    carried: continues ? turnCarry(chat) : null,
    join: { key: turnKey(settings, request.connectorConnectionIds), waiting: new Map() },
    redact: chatRedactor(services, address.repoPath, chat),
    rows: chatRows(services, address),
  };
}

interface Sending {
  request: ChatSendRequest;
  admission: Admission;
}

async function runTurn(services: TurnServices, turn: Turn, sending: Sending): Promise<TurnResult> {
  const events = new TurnEvents(services, turn);
  let result: TurnResult | undefined;
  try {
    await saveUserRow(services, turn, sending.request);
    result = await askAgent(services, turn, events, sending);
    result = closeTurn(services, turn, events, result);
  } catch (fault) {
    const reason = turn.redact(messageOf(fault)) || "Unknown error";
    services.log(faultLine(turn.address.chatId, reason));
    // Once the agent has come back its words are saved, and the turn ends as it ended it.
    if (!result) {
      result = { ok: false, error: `Tamsel could not run this message (${reason}). Send it again to retry.` };
      turn.rows.addError(result.error);
    }
  }
  return endTurn(services, turn, events.seen, result);
}

/** The row is on disk before the window hears of it and before any agent starts. */
async function saveUserRow({ chats }: TurnServices, turn: Turn, request: ChatSendRequest): Promise<void> {
  const { shown, attachments } = sentMessage(request);
  const message = chats.appendMessage(turn.address, {
    role: "user",
    kind: "text",
    text: turn.redact(shown),
    attachments,
    sendId: request.id,
    suggested: request.suggested === true || undefined,
    notesSent: turn.preamble.notes.sent || undefined,
    ...originOf(request),
  });
  // A disk that refuses has been reported by now, and the turn's end tries it again.
  await chats.flushChat(turn.address);
  if (!message) return;

  turn.rows.tell({ kind: "message", message });
  const title = turn.chat.title === NEW_CHAT && titleFrom(message);
  if (title) turn.rows.tell({ kind: "titled", title });
}

async function askAgent(
  services: TurnServices,
  turn: Turn,
  events: TurnEvents,
  { request, admission }: Sending,
): Promise<TurnResult> {
  const { address, chat, settings, cli, model } = turn;
  const { text } = sentMessage(request);
  const { stopped } = admission;
  const context = await unlessStopped(stopped, async () => {
    const aid = services.aids.contextFor({ address, chat, text, stop: stopped }).catch((error) => {
      services.reportError("turn-context", error);
      return "";
    });
    await services.shell.warmLoginPath();
    return aid;
  });
  if (stopped.aborted) return STOPPED;

  const agent = chatTurnAgent(services, address.repoPath, chat, settings);
  agent.on("event", (event) => events.handle(event));
  admission.register({ agent, join: turn.join, startedAt: turn.carried?.startedAt ?? turn.startedAt });
  services.log(
    startLine({ chatId: address.chatId, cli, model, mode: settings.mode, loginId: settings.loginId }),
  );
  events.showCarriedUsage();

  const answer = agent.send(context + turn.preamble.text + text);
  stopped.addEventListener("abort", () => agent.stop());
  if (stopped.aborted) agent.stop();
  const result = await answer;
  return { ...result, error: turn.redact(result.error) };
}

/** What the work answers, or nothing as soon as Stop is pressed. */
async function unlessStopped(stopped: AbortSignal, work: () => Promise<string>): Promise<string> {
  if (stopped.aborted) return "";
  const stop = new Promise<string>((resolve) => stopped.addEventListener("abort", () => resolve("")));
  return Promise.race([work(), stop]);
}

function originOf({ origin, scheduleId, scheduleName }: ChatSendRequest): Partial<UserMessage> {
  if (origin === "schedule")
    return { origin, scheduleId: textOf(scheduleId), scheduleName: textOf(scheduleName) };
  return origin === "job" || origin === "agents" ? { origin } : {};
}

function turnCarry({ messages }: ChatRecord): Turn["carried"] {
  const asked = messages.findLastIndex((message) => opensTurn(message) && !isReport(message));
  if (asked < 0) return null;
  const usageOf = (message: ChatMessage) => (message.kind === "meta" ? message.usage : undefined);
  return { startedAt: messages[asked]!.at, usage: addUsage(...messages.slice(asked).map(usageOf)) };
}
