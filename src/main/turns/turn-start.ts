/** One message, from the request to the answer, which comes when the whole turn is over. */

import type { Answer } from "../../common/contract/answers.ts";
import type { ChatRecord, ChatSendRequest, TurnOutcome } from "../../common/contract/records/chat.ts";
import type { ChatMessage, UserMessage } from "../../common/contract/records/chat-message.ts";
import { NEW_CHAT } from "../../common/rules/chats/agent-chat-name.ts";
import { isReport, opensTurn } from "../../common/rules/chats/turns.ts";
import { cliOf } from "../../common/rules/clis/agent-clis.ts";
import { textOf } from "../../common/rules/loose-json.ts";
import { messageOf, reasonOf } from "../base/page-registry.ts";
import type { Unlock } from "../base/programs/process-lock.ts";
import { addressOf, addUsage, CHAT_GONE, CHAT_LOCKED, titleFrom, withoutThread } from "../chats/index.ts";
import { redactor } from "../clis/variables/index.ts";
import { type TurnResult, turnFailure } from "../engine/index.ts";
import { isFolder, PROJECT_GONE } from "../projects/index.ts";
import { runAfterTurn } from "./after-turn.ts";
import { faultLine, resumeLine, startLine } from "./agent-turn-log.ts";
import { chatRows } from "./chat-rows.ts";
import { followHearing } from "./heard.ts";
import { whyFolderIsUnusable } from "./launch/run-env.ts";
import { settleSettings } from "./launch/settle-settings.ts";
import { chatTurnLaunch } from "./launch/turn-agent.ts";
import {
  chatTurnSettings,
  chosenIn,
  objectionToAgent,
  reportIn,
  switchModels,
  switchThread,
  threadAsideFor,
  turnModel,
  withinAccess,
  withMessageSettings,
} from "./launch/turn-settings.ts";
import type { TurnEnd } from "./participant.ts";
import { TurnRunner } from "./participant-runner.ts";
import { withWholeThread } from "./participants/thread-record.ts";
import { onlyDrawn, receivedMessage } from "./received-message.ts";
import { closeIfIdle, releaseOutdatedProcesses, reopenChat } from "./running/agent-chat-processes.ts";
import type { Admission } from "./running/chat-runtimes.ts";
import { wouldTellAnother } from "./running/told-last.ts";
import { type Errand, newErrand } from "./running/work-record.ts";
import type { OwnTurn, Turn, TurnTrigger } from "./turn.ts";
import { closeTurn, closeUnrunTurn, endTurn, type TurnRun } from "./turn-end.ts";
import { TurnEvents } from "./turn-events.ts";
import { chatRedactor } from "./turn-masking.ts";
import type { TurnServices } from "./turn-services.ts";

/** A send that was let in, and what was made ready for its agent. */
interface Begun {
  admission: Admission;
  start: ReturnType<typeof prepareStart>;
}

const HEARS_WITH_MESSAGE = "The chat's new agent or login hears of this with your next message.";
const WAITS_FOR_MESSAGE = "Not sent: the chat moved to another agent or login. Send a message there first.";
const STOPPED: TurnResult = { ok: false, outcome: "stopped" };

/**
 * Runs a whole turn. A refusal means that nothing was saved or started. Once the user's row is saved, every
 * ending is a turn's. A message is an errand of its own, and a report carries on the errands of the work that
 * it tells of.
 */
export async function sendMessage(
  services: TurnServices,
  request: ChatSendRequest,
  trigger: TurnTrigger,
  errands: readonly Errand[] = [newErrand()],
): Promise<TurnOutcome> {
  const { chats, runtimes } = services;
  const address = addressOf(request);
  if (!receivedMessage(request).text) return refusal("Nothing to send.");
  // Before any wait, so that Stop and a second message find it.
  const admission = runtimes.admit(address.chatId);
  if (!admission) return { ...refusal("That agent is still answering."), busy: true };
  reopenFor(services, request, address.chatId);

  const tellsOf = withJobs(services, address.chatId, errands);
  const turnOver = services.work.turnBegins(errands);
  const hooks = new TurnRunner(services.reportError);
  let outcome: TurnOutcome | undefined;
  let end: TurnEnd | undefined;
  let unlock: Unlock | null = null;
  try {
    unlock = await chats.lockChat(address);
    if (!unlock) return refusal(CHAT_LOCKED.error);
    const objection = objectionTo(services, request, await chats.loadChat(address));
    if (objection) return refusal(objection);
    if (isForAnother(services, request, trigger))
      return { ...refusal(continuesTurn(request) ? HEARS_WITH_MESSAGE : WAITS_FOR_MESSAGE), moved: true };
    const brings = await settleSettings(services, request, trigger);
    if (brings) return { ...refusal("Tamsel has a question about this folder first."), brings };
    if (!services.folderSettings.isKnown(address.repoPath))
      services.folderSettings.note(address.repoPath, "read-only");
    const turn = beginTurn(
      services,
      { request, trigger, errands, tellsOf, stopped: admission.stopped },
      hooks,
    );
    const intercepted = await unlessStopped(turn.stopped, () => interception(hooks));
    if (intercepted) return intercepted;
    const saving = saveUserRow(turn);
    const start = prepareStart(services, turn, hooks);
    const saved = await saving;
    if (!saved.ok) return refusal(saved.error);
    releaseOutdatedProcesses(services, turn);
    const run = { turn, hooks, events: new TurnEvents(services, turn, hooks) };
    const ended = await endTurn(services, run, await runTurn(services, run, { admission, start }));
    end = ended.end;
    outcome = ended.outcome;
    return outcome;
  } finally {
    hooks.dispose();
    unlock?.();
    admission.leave();
    turnOver(outcome);
    if (end) runAfterTurn(services, address, hooks, end);
    else {
      hooks.release();
      closeIfIdle(services, address.chatId);
    }
  }
}

/**
 * The errands that a turn tells of: its own, and those of the jobs that the chat was left with. The jobs' are
 * left out if a sender waits for them, or for the turn.
 */
function withJobs({ work }: TurnServices, chatId: string, errands: readonly Errand[]): readonly Errand[] {
  if (errands.some(({ isAwaited }) => isAwaited)) return errands;
  const jobs = work.of(chatId).filter(({ kind }) => kind === "job");
  const left = jobs.flatMap((job) => job.errands).filter(({ isAwaited }) => !isAwaited);
  return [...new Set([...errands, ...left])];
}

function refusal(error: string): Extract<TurnOutcome, { refused: true }> {
  return { ok: false, refused: true, error };
}

function objectionTo(services: TurnServices, request: ChatSendRequest, chat: ChatRecord | null): string {
  const { repoPath } = addressOf(request);
  if (repoPath && !isFolder(repoPath)) return PROJECT_GONE;
  if (!chat) return services.chats.whyUnread(addressOf(request));
  if (request.adopt && !reportIn(services, chat)) return "There is no background agent report to show.";
  return services.runtimes.isQuitting ? "Tamsel is quitting." : whyFolderIsUnusable(services, repoPath, chat);
}

/**
 * A message opens a chat again whose tab was closed. A report only finishes the chat's own work, and the
 * closing tab still waits for that.
 */
function reopenFor(services: TurnServices, request: ChatSendRequest, chatId: string): void {
  if (continuesTurn(request)) services.runtimes.closed.delete(chatId);
  else if (reopenChat(services, chatId)) services.log(`[agent-close] chat=${chatId} written to, open again`);
}

/**
 * Whether the chat has moved since its agent was last told something: the user has chosen another agent or
 * login, or the last one ran out. Only a message of the user's hands over the conversation, and no report or
 * run that the app sends.
 */
function isForAnother(services: TurnServices, request: ChatSendRequest, trigger: TurnTrigger): boolean {
  const chat = services.chats.readChat(addressOf(request));
  const isUsers = (trigger === "user" || trigger === "phone") && !continuesTurn(request);
  if (!chat || isUsers || request.adopt) return false;
  return wouldTellAnother(services, chat, withMessageSettings(services, chat, request.settings));
}

function continuesTurn({ origin }: ChatSendRequest): boolean {
  return origin === "job" || origin === "agents";
}

/** Stores the message's settings first, so that a queued message never runs with later clicks in the composer. */
function beginTurn(
  services: TurnServices,
  sent: Pick<Turn, "request" | "trigger" | "errands" | "tellsOf" | "stopped">,
  hooks: TurnRunner,
): OwnTurn {
  const { chats, profiles, clock } = services;
  const { request, trigger } = sent;
  const address = addressOf(request);
  const saved = switchModels(services, address, chosenIn(request.settings), trigger);
  if (!saved) throw new Error(CHAT_GONE.error);
  // A schedule says itself how its runs work, even if the user has chosen Planner in its chat.
  const mode = (trigger === "schedule" && request.settings?.mode) || saved.mode;
  // A turn that the CLI began by itself runs in the process of the work that it reports on.
  const report = request.adopt ? reportIn(services, saved) : undefined;
  // Where the app asks for the report, it names the access of that work.
  const access = report?.access ?? (trigger === "background_continuation" ? request.settings : undefined);
  const asked = withinAccess({ ...saved, mode, ...access }, request.settings);
  const settings = chatTurnSettings(services, address.repoPath, asked);
  const aside = report ? report.aside : threadAsideFor(services, asked, settings);
  const chat = withWholeThread(services, address, switchThread(services, address, asked, aside));
  const cli = cliOf(settings.choiceId);
  const login = profiles.get(cli, settings.loginId);
  const turn: OwnTurn = {
    ...sent,
    address,
    message: receivedMessage(request),
    trigger: continuesTurn(request) ? "background_continuation" : trigger,
    chat,
    cli,
    login: login
      ? { cli: login.cli, id: login.id, account: services.accountOf(login) || undefined }
      : undefined,
    threadKey: chats.currentKey(chat),
    knows: chats.threadKnowledge(chat),
    startedAt: clock.now(),
    carried: continuesTurn(request) ? turnCarry(chat) : null,
    rows: chatRows(services, address, (draft) => hooks.call("rowFields", draft)),
    onDispose: (disposal) => hooks.onDispose(disposal),
    userRowId: "",
    settings,
    redact: chatRedactor(services, address.repoPath, chat),
  };
  hooks.begin(services.participants, turn);
  return turn;
}

async function interception(hooks: TurnRunner): Promise<TurnOutcome | undefined> {
  for await (const outcome of hooks.oneByOne("intercept")) if (outcome) return outcome;
  return undefined;
}

/** Gets everything ready while the message is being saved. No agent hears of it yet. */
function prepareStart(services: TurnServices, turn: Turn, hooks: TurnRunner) {
  const { chat, settings, request } = turn;
  const prepared = hooks.together("prepare");
  // A turn that the CLI began by itself is sent no text.
  const texts = prepared.then(() =>
    request.adopt ? [] : Promise.all([hooks.together("brief"), hooks.together("explain")]),
  );
  const launched = prepared.then(() => launchOf(services, turn));
  // A failure is reported by `launch` below. Until then it mustn't count as an unhandled rejection.
  launched.catch(() => {});
  return {
    texts,
    /** Prepared again if a participant has chosen another model in the meantime. */
    launch: () => (turn.chat === chat && turn.settings === settings ? launched : launchOf(services, turn)),
  };
}

function launchOf(services: TurnServices, { address, chat, settings, trigger, message }: Turn) {
  return chatTurnLaunch(services, { address, chat, settings, trigger, text: message.text });
}

async function runTurn(services: TurnServices, run: TurnRun, begun: Begun): Promise<TurnEnd> {
  const { turn, events } = run;
  let result: TurnResult | undefined;
  try {
    result = await askAgentOrNewThread(services, run, begun);
    return closeTurn(services, run, result);
  } catch (fault) {
    services.log(faultLine(turn.address.chatId, turn.redact(messageOf(fault))));
    // Once the agent has returned, its words are saved and its own result ends the turn.
    result ??= closeUnrunTurn(run, turn.redact(reasonOf(fault)) || "Unknown error");
    return { result, closingRow: null, usage: events.seen.usage, quotaText: "" };
  }
}

/** No agent starts before the row is on disk, and the page gives up its own copy when it hears of the row. */
async function saveUserRow(turn: OwnTurn): Promise<Answer> {
  const { request } = turn;
  const { shown, attachments } = turn.message;
  const saved = await turn.rows.addFlushed({
    role: "user",
    kind: "text",
    text: turn.redact(shown),
    attachments,
    sendId: request.id,
    suggested: request.suggested === true || undefined,
    ...originOf(request),
  });
  if (!saved.ok) return saved;
  turn.userRowId = saved.message.id;
  for (const errand of turn.errands) errand.rowId ||= saved.message.id;
  const title = turn.chat.title === NEW_CHAT && titleFrom(saved.message);
  if (title) turn.rows.tell({ kind: "titled", title });
  return saved;
}

/**
 * Asks the agent, and once more on a new thread if the chat's own is lost: the CLI may have cleaned it up, or
 * the chat was copied here from another folder or computer.
 */
async function askAgentOrNewThread(services: TurnServices, run: TurnRun, begun: Begun): Promise<TurnResult> {
  const result = await askAgent(services, run, begun);
  if (result.outcome !== "session-lost") return result;

  const { chats, participants, log } = services;
  const { turn, hooks } = run;
  const { address, threadKey } = turn;
  const saved = chats.readChat(address);
  log(resumeLine({ chatId: address.chatId, reason: "session-lost", attempt: 1 }));
  // If the user has switched agents meanwhile, the chat's present thread is the next agent's, and stays.
  if (saved && chats.currentKey(saved) === threadKey)
    chats.updateChat(address, withoutThread(saved, threadKey));
  // The lost thread may be the one that this chat was to copy. Then there is nothing to copy either.
  turn.chat = {
    ...turn.chat,
    ...withoutThread(turn.chat, threadKey),
    ...(chats.threadToCopy(turn.chat) && { threads: {} }),
  };
  turn.knows = chats.threadKnowledge(turn.chat);
  // What the participants have to say depends on what the thread knows, and the new one knows nothing.
  hooks.begin(participants, turn);
  return askAgent(services, run, { ...begun, start: prepareStart(services, turn, hooks) });
}

async function askAgent(
  services: TurnServices,
  run: TurnRun,
  { admission, start }: Begun,
): Promise<TurnResult> {
  const { turn, hooks, events } = run;
  const { address, chat, cli, stopped } = turn;
  const { text, attachments } = turn.message;
  const adopt = turn.request.adopt === true;

  // A turn of the CLI's own runs on the model that it began with.
  const chosenModel = () => (adopt ? [] : hooks.together("chooseModel"));
  const ready = await unlessStopped(stopped, () => Promise.all([start.texts, chosenModel()]));
  if (!ready || stopped.aborted) return STOPPED;
  const [[briefs = [], notes = []], [chosen]] = ready;
  if (chosen) turn.settings = chatTurnSettings(services, address.repoPath, { ...chat, ...chosen });
  const { settings } = turn;
  const objection = objectionToAgent(settings) || hooks.call("objection").find(Boolean);
  if (objection) return turnFailure(objection);

  const launch = await unlessStopped(stopped, start.launch);
  if (!launch || stopped.aborted) return STOPPED;
  turn.redact = redactor(launch.secrets);
  const engineAgent = services.engine.createAgent(launch.options);
  const noteHeard = followHearing(services, run, engineAgent);
  const agent = hooks.wrap(engineAgent);
  admission.register(agent, turn.carried?.startedAt ?? turn.startedAt);
  const { mode, loginId } = settings;
  services.log(
    startLine({ chatId: address.chatId, cli, model: turnModel(services, settings), mode, loginId }),
  );
  events.listenTo(agent);

  const options = await unlessStopped(stopped, () => hooks.together("beforeSend", agent));
  if (!options || stopped.aborted) return STOPPED;
  services.runtimes.toldLast.set(address.chatId, { ...settings, account: turn.login?.account });
  const preface = onlyDrawn(briefs.join(""));
  const answer = agent.send(
    onlyDrawn(notes.join("")) + text,
    Object.assign({ preface, adopt, attached: attachments.map(({ path }) => path) }, ...options),
  );
  stopped.addEventListener("abort", () => agent.stop());
  if (stopped.aborted) agent.stop();
  const result = await answer;
  noteHeard(result);
  return result.error === undefined ? result : { ...result, error: turn.redact(result.error) };
}

/** Resolves with the result of `work`, or with undefined as soon as Stop is pressed. */
async function unlessStopped<Value>(
  stopped: AbortSignal,
  work: () => Promise<Value>,
): Promise<Value | undefined> {
  if (stopped.aborted) return undefined;
  const stop = new Promise<undefined>((resolve) =>
    stopped.addEventListener("abort", () => resolve(undefined)),
  );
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
