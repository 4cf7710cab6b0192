/** One message, from the request to the answer, which comes when the whole turn is over. */
import { messageOf } from "../../base/page-registry.ts";
import type { ChatAddress, ChatRecord, ChatSendRequest, TurnOutcome } from "../../contract/records/chat.ts";
import type { ChatMessage, UserMessage } from "../../contract/records/chat-message.ts";
import { isFolder, PROJECT_GONE } from "../../projects/index.ts";
import { cliOf } from "../../rules/agents/agent-clis.ts";
import { NEW_CHAT } from "../../rules/chats/agent-chat-name.ts";
import { isReport, opensTurn } from "../../rules/chats/turns.ts";
import { textOf } from "../../rules/loose-json.ts";
import { addressOf, addUsage, CHAT_GONE, titleFrom } from "../chats/index.ts";
import type { TurnResult } from "../engine/index.ts";
import { followTurn } from "./after-turn.ts";
import { faultLine, startLine } from "./agent-turn-log.ts";
import { chatRows } from "./chat-rows.ts";
import { folderObjection } from "./launch/run-env.ts";
import { chatTurnAgent } from "./launch/turn-agent.ts";
import { chatTurnSettings, chosenIn, switchModels } from "./launch/turn-settings.ts";
import { turnKey } from "./participants/agent-live-join.ts";
import { turnPreamble } from "./participants/turn-preamble.ts";
import { reopenChat, settleClose } from "./running/agent-chat-processes.ts";
import type { Admission } from "./running/chat-runtimes.ts";
import { sentMessage } from "./sent-message.ts";
import type { Turn } from "./turn.ts";
import { closeTurn, endTurn } from "./turn-end.ts";
import { TurnEvents } from "./turn-events.ts";
import { chatRedactor } from "./turn-masking.ts";
import type { TurnServices } from "./turn-services.ts";

/**
 * The answer when Stop comes before an agent exists. closeTurn doesn't count a stopped result as
 * failed, so it adds no error row.
 */
const STOPPED: TurnResult = { ok: false, stopped: true, error: "" };

/** A refusal means that nothing was saved or started. Once the user's row is saved, every ending is a turn's. */
export async function sendMessage(services: TurnServices, request: ChatSendRequest): Promise<TurnOutcome> {
  const { chats, runtimes } = services;
  const address = addressOf(request);
  // Refused before the admission is taken, so this return has nothing to give back; the `finally`
  // below covers only what comes after.
  if (!sentMessage(request).text) return refusal("Nothing to send.");
  // Before any wait, so that Stop and a second message find it.
  const admission = runtimes.admit(address.chatId);
  if (!admission) return { ...refusal("That agent is still answering."), busy: true };
  // Only after the admission, so that a message refused as busy leaves a closing chat as it is.
  reopenFor(services, request, address.chatId);

  // Stays undefined until runTurn answers. The `finally` reads it to tell a finished turn, which
  // followTurn handles, from a refusal or a throw, after which only settleClose runs.
  let result: TurnResult | undefined;
  let letGo: (() => void) | undefined;
  try {
    // The chat is loaded before objectionTo runs, so the folder and quitting checks see the state
    // after that wait.
    const objection = objectionTo(services, request, await chats.loadChat(address));
    if (objection) return refusal(objection);
    letGo = chats.keepChat(address);
    // beginTurn finishes before runTurn is entered. If it throws, `result` is still unset and the
    // promise rejects, with no user row added.
    result = await runTurn(services, beginTurn(services, address, request), { request, admission });
    return { ok: result.ok, stopped: result.stopped === true, error: result.error };
  } finally {
    // Both holds are given up first, so followTurn and settleClose start with this message's
    // admission already left.
    letGo?.();
    admission.leave();
    if (result) followTurn(services, address, result);
    else settleClose(services, address.chatId);
  }
}

function refusal(error: string): TurnOutcome {
  return { ok: false, refused: true, error };
}

/**
 * The first objection found wins, and an empty one lets the message through. With both folder and
 * chat gone, the user hears about the project. A request without a project path skips the folder
 * check here.
 */
function objectionTo(services: TurnServices, request: ChatSendRequest, chat: ChatRecord | null): string {
  const { repoPath } = addressOf(request);
  if (repoPath && !isFolder(repoPath)) return PROJECT_GONE;
  if (!chat) return CHAT_GONE.error;
  if (request.adopt) return "There is no background agent report to show.";
  return services.runtimes.isQuitting ? "Tamsel is quitting." : folderObjection(services, repoPath, chat);
}

/** A report is the app finishing the chat's own work, for which a closing tab still waits. */
function reopenFor(services: TurnServices, request: ChatSendRequest, chatId: string): void {
  if (continuesTurn(request)) services.runtimes.closed.delete(chatId);
  else if (reopenChat(services, chatId)) services.log(`[agent-close] chat=${chatId} written to, open again`);
}

/**
 * A scheduled message isn't among these: it opens a turn of its own, with `carried` null.
 */
function continuesTurn({ origin }: ChatSendRequest): boolean {
  return origin === "job" || origin === "agents";
}

/** Stores the message's settings first, so that a queued message never runs with later clicks in the composer. */
function beginTurn(services: TurnServices, address: ChatAddress, request: ChatSendRequest): Turn {
  const { chats, models, profiles, clock } = services;
  // The rest is read from the record that this returns. The one sendMessage loaded dates from
  // before these settings were stored.
  const chat = switchModels(services, address, chosenIn(services, request.settings));
  if (!chat) throw new Error(CHAT_GONE.error);
  const settings = chatTurnSettings(services, chat);
  const { choiceId, effort, fast, ultrafast } = settings;
  const choice = models.findChoice(choiceId);
  // Taken from the id itself, so it doesn't depend on findChoice knowing the choice; the label
  // then falls back to the id.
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
    carried: continuesTurn(request) ? turnCarry(chat) : null,
    join: { key: turnKey(settings, request.connectorConnectionIds), waiting: new Map() },
    redact: chatRedactor(services, address.repoPath, chat),
    rows: chatRows(services, address),
  };
}

interface Sending {
  request: ChatSendRequest;
  admission: Admission;
}

/**
 * `result` marks how far the turn got. A fault before the agent's answer leaves it unset: the
 * catch makes a failed result, and closeTurn's closing row is skipped. If closeTurn itself throws,
 * its assignment never happens, so the agent's own result stands. endTurn is outside the `try` and
 * runs after either path.
 */
async function runTurn(services: TurnServices, turn: Turn, sending: Sending): Promise<TurnResult> {
  const events = new TurnEvents(services, turn);
  let result: TurnResult | undefined;
  try {
    await saveUserRow(turn, sending.request);
    result = await askAgent(services, turn, events, sending);
    result = closeTurn(services, turn, events, result);
  } catch (fault) {
    // Redacted before use, since the reason goes both to the log and, below, into a chat row.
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

/** No agent starts before the row is on disk. */
async function saveUserRow(turn: Turn, request: ChatSendRequest): Promise<void> {
  // The row keeps `shown` after redaction, while askAgent sends the agent `text` from the same
  // sentMessage.
  const { shown, attachments } = sentMessage(request);
  const message = turn.rows.add({
    role: "user",
    kind: "text",
    text: turn.redact(shown),
    attachments,
    sendId: request.id,
    suggested: request.suggested === true || undefined,
    notesSent: turn.preamble.notes.sent || undefined,
    ...originOf(request),
  });
  // `turn.chat` predates this row, so its title still tells whether the chat was unnamed when the
  // turn began.
  const title = message && turn.chat.title === NEW_CHAT && titleFrom(message);
  if (title) turn.rows.tell({ kind: "titled", title });
  await turn.rows.heard();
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
    // Started but not awaited, so it runs alongside the login path's warming. Its catch is
    // attached at once: a failure is reported and costs the turn its context, not its answer.
    const aid = services.aids.contextFor({ address, chat, text, stop: stopped }).catch((error) => {
      services.reportError("turn-context", error);
      return "";
    });
    await services.shell.warmLoginPath();
    return aid;
  });
  // An empty context can also mean that there was none to give, so the signal itself is asked.
  if (stopped.aborted) return STOPPED;

  const agent = chatTurnAgent(services, address.repoPath, chat, settings);
  // Attached before `send`, so that no early event is missed.
  agent.on("event", (event) => events.handle(event));
  // A report registers with the start of the turn it carries on: asked at 1,000 and reported on at
  // 61,000, it gives 1,000.
  admission.register({ agent, join: turn.join, startedAt: turn.carried?.startedAt ?? turn.startedAt });
  services.log(
    startLine({ chatId: address.chatId, cli, model, mode: settings.mode, loginId: settings.loginId }),
  );
  events.showCarriedUsage();

  const answer = agent.send(context + turn.preamble.text + text);
  stopped.addEventListener("abort", () => agent.stop());
  // A signal that has already aborted doesn't call a listener added afterwards. This catches a
  // Stop raised while the lines above ran.
  if (stopped.aborted) agent.stop();
  const result = await answer;
  return { ...result, error: turn.redact(result.error) };
}

/** What the work answers, or nothing as soon as Stop is pressed. */
async function unlessStopped(stopped: AbortSignal, work: () => Promise<string>): Promise<string> {
  // The abort event won't come again for an aborted signal, so the race below would wait for work
  // that nobody wants.
  if (stopped.aborted) return "";
  const stop = new Promise<string>((resolve) => stopped.addEventListener("abort", () => resolve("")));
  // Losing the race doesn't cancel the work. It runs on, and its late answer or rejection is
  // dropped.
  return Promise.race([work(), stop]);
}

function originOf({ origin, scheduleId, scheduleName }: ChatSendRequest): Partial<UserMessage> {
  if (origin === "schedule")
    return { origin, scheduleId: textOf(scheduleId), scheduleName: textOf(scheduleName) };
  return origin === "job" || origin === "agents" ? { origin } : {};
}

/**
 * Goes back to the last message that opened a turn and wasn't a report, then adds up the closing
 * rows from there. With rows of 100 and 40 tokens it carries 140, and a run using 10 more closes
 * at 150. Only each row's own `usage` is read; adding its `turn` total would count earlier runs
 * twice. Without such a message it answers null, and the report is timed as its own turn.
 */
function turnCarry({ messages }: ChatRecord): Turn["carried"] {
  const asked = messages.findLastIndex((message) => opensTurn(message) && !isReport(message));
  if (asked < 0) return null;
  const usageOf = (message: ChatMessage) => (message.kind === "meta" ? message.usage : undefined);
  return { startedAt: messages[asked]!.at, usage: addUsage(...messages.slice(asked).map(usageOf)) };
}
