/** The Agents view with two chats, and the composer's parts as a test looks at them. */
import { CATALOG } from "../../../../../test/pages/agents/bridge.ts";
import { chatRecord, exchange, project } from "../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, type Scene } from "../../../../../test/pages/agents/view.ts";
import { person, until } from "../../../../../test/pages/harness.ts";
import type { ChatRecord } from "../../../../common/contract/records/chat.ts";
import type { AgentCli, EffortLevel, ListedModel } from "../../../../common/contract/records/clis.ts";
import { CLI_FACTS } from "../../../../common/rules/clis/agent-clis.ts";
import { menu } from "../../../design/menu.ts";
import { draftIdOf, focusComposer, replaceDraft } from "../model/chats/message-box.ts";
import { focusedPane } from "../model/panes.ts";
import { redraw } from "../model/redraw.ts";
import type { Draft } from "../model/work/unsent.ts";

export const PROJECT = project("shop");

export function model(id: string, label: string, levels = "", more: Partial<ListedModel> = {}): ListedModel {
  const [cli, name] = id.split(":") as [AgentCli, string];
  const effortLevels = levels.split(" ").filter(Boolean) as EffortLevel[];
  const ladder = { effortLevels, defaultEffort: "", topEffort: "" } as const;
  return { id, cli, cliLabel: CLI_FACTS[cli].label, model: name, label, available: true, ...ladder, ...more };
}

export const MODELS = [
  model("claude:opus", "Opus 5 (1M)", "low medium high xhigh max ultracode", {
    topEffort: "ultracode",
    fast: true,
  }),
  model("claude:sonnet", "Sonnet 5", "low medium high max"),
  model("claude:haiku", "Haiku 4.5"),
  model("codex:big", "Big 6", "low medium high xhigh", {
    fast: true,
    ultrafast: true,
    fastNote: "Twice the usage",
  }),
  model("codex:small", "Small 6", "low medium"),
  model("kimi:one", "Kimi One", "low high max", { defaultEffort: "high" }),
];

export function answerModels(choices: ListedModel[]): void {
  for (const name of ["listModels", "listSavedModels"] as const)
    bridge.answer(name, () => ({ ok: true, ...CATALOG, choices }));
}

/** Chat "a", with the given settings, is open and has the caret. Chat "b" lies beside it. */
export async function openComposer(settings: Partial<ChatRecord> = {}, scene: Scene = {}): Promise<void> {
  menu.close(true);
  const chats = [
    chatRecord({
      id: "a",
      messages: exchange("Why is the cart slow?", "It prices each row apart."),
      ...settings,
    }),
    chatRecord({ id: "b", messages: exchange("Hello", "Hello.") }),
  ];
  const prepare = () => {
    answerModels(MODELS);
    scene.prepare?.(bridge);
  };
  await openAgentsView({ projects: [PROJECT], chats, open: "a", ...scene, prepare });
  focusComposer();
}

/** The first run: a project, no chat, and the welcome over the composer. */
export function openWelcome(scene: Scene = {}): Promise<void> {
  return openComposer({}, { chats: [], open: undefined, ...scene });
}

/** As it is once everything asked for has been drawn. */
export function drawn<Found extends HTMLElement = HTMLButtonElement>(selector: string): Found {
  redraw.now();
  return document.querySelector<Found>(selector)!;
}

export const box = () => drawn<HTMLTextAreaElement>("#agentComposerInput");

/** As code would put it there: no key is pressed. */
export function fillComposer(draft: Draft): void {
  replaceDraft(draftIdOf(focusedPane()), draft);
}

export async function send(words: string): Promise<void> {
  focusComposer();
  await person.type(`${words}\n`);
}

/** Sends, and waits for the turn to run. */
export async function startTurn(words = "go", chatId = "a") {
  await send(words);
  return runningTurn(words, chatId);
}

export async function runningTurn(words: string, chatId = "a") {
  await until(() => bridge.turns.get(chatId)?.request?.text === words, `a turn runs for "${words}"`);
  return bridge.turns.get(chatId)!;
}

/** The texts given to the main process to be sent, in order. */
export const sent = () => bridge.calls("chatSend").map(([request]) => request.text);

/** The user's messages that a chat holds on disk, after those it began with. */
export function saved(chatId = "a"): string[] {
  const { messages } = bridge.chats.get(chatId)!;
  return messages.flatMap((row) => (row.role === "user" && row.sendId ? row.text : []));
}

export function queueRows(): HTMLElement[] {
  redraw.now();
  return [...document.querySelectorAll<HTMLElement>(".agent-queued:not(.is-leaving)")];
}

/** "words: status" for each waiting message on screen. */
export function queue(): string[] {
  const text = (row: HTMLElement, name: string) => row.querySelector(`.agent-queued__${name}`)!.textContent;
  return queueRows().map((row) => `${text(row, "text")}: ${text(row, "status")}`);
}

export function queueButton(place: number, name: "send" | "edit" | "remove"): HTMLButtonElement {
  return queueRows()[place]!.querySelector(`.agent-queued__${name}`)!;
}

/** Waits until a list reads as wanted. */
export function becomes(read: () => unknown, wanted: unknown): Promise<void> {
  const text = JSON.stringify(wanted);
  return until(() => JSON.stringify(read()) === text).catch(() => {
    throw new Error(`got ${JSON.stringify(read())}, wanted ${text}`);
  });
}
