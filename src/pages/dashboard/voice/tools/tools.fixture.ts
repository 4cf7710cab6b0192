/** Runs the tools on a whole Agents view, in a talk that contains only what `hear` says. */
import { chatRecord, exchange, project } from "../../../../../test/pages/agents/records.ts";
import { bridge, openAgentsView, type Scene } from "../../../../../test/pages/agents/view.ts";
import { assert, until } from "../../../../../test/pages/harness.ts";
import { menu } from "../../../design/menu.ts";
import { chatLists } from "../../agents/model/chats/chat-list-loading.ts";
import { showScreensWith } from "../../agents/model/other-screens.ts";
import type { Exchange, TalkContext } from "../talk-tools.ts";
import { talkTools } from "./index.ts";

/** A tool's answer, as the speech model reads it. */
export type Told = { ok: boolean; error?: string } & Record<string, never>;

/** Plays the main process's half of Wren. A test sets its answers. */
export const wren = {
  calls: [] as { name: string; values: unknown[] }[],
  answers: {} as Record<string, (...values: never[]) => unknown>,
};

const heard = { at: 0, exchange: null as Exchange | null, others: false };

/** From now on, the talk contains words of other people, such as a chat's answer. */
export function tellOthersWords(): void {
  heard.others = true;
}

export async function openWren(scene: Scene = {}): Promise<void> {
  menu.close(true);
  Object.assign(heard, { at: 0, exchange: null, others: false });
  wren.calls = [];
  wren.answers = {
    think: (question) => ({ ok: true, answer: `Thought about ${question}` }),
    oldMemory: () => [],
    "screen.status": () => ({
      ok: true,
      available: true,
      allowed: true,
      access: "granted",
      appName: "Tamsel",
    }),
  };
  Object.assign(window, { zpVoice: scripted() });
  showScreensWith(async (name) => {
    document.body.dataset.view = name;
  });
  document.body.dataset.view = "agents";
  await openAgentsView({
    projects: [project("shop"), project("blog")],
    chats: [
      chatRecord({ id: "chat-login", agentName: "Login", messages: exchange("Build the login", "Built.") }),
      chatRecord({ id: "chat-billing", agentName: "Billing", messages: exchange("Add invoices", "Added.") }),
    ],
    open: "chat-billing",
    ...scene,
  });
}

export async function call(name: string, args: Record<string, unknown> = {}): Promise<Told> {
  const talk: TalkContext = {
    tamselFront: () => true,
    heardSince: (time) => heard.at > time,
    lastExchange: () => heard.exchange,
    hasOthersWords: () => heard.others,
    othersWordsCame() {},
    lastWords: () => heard.exchange?.answer ?? "",
    note() {},
    looked() {},
  };
  const told = (await talkTools.actions.run(name, args, talk)) as Told;
  const text = JSON.stringify(told);
  assert.ok(!/"(id|tabId|chatId|videoId)":/.test(text), `an id reaches the model: ${text}`);
  return told;
}

/**
 * Ends the chat's turn. Waits until the view has read its lists again, since that must not reach into the
 * next test.
 */
export async function finish(chatId: string, answer: string): Promise<void> {
  const { readsBegun } = chatLists;
  bridge.turns.get(chatId)!.end(answer);
  const lastTaken = () => Math.max(...chatLists.readTaken.values());
  await until(() => lastTaken() > readsBegun && lastTaken() === chatLists.readsBegun);
}

/** Plays the user's words, and what Wren has said before them. */
export async function hear(answer: string, asked = "Shall I?"): Promise<void> {
  // Times are whole milliseconds. The waits keep the question and the answer from having the same one.
  const now = Date.now();
  while (Date.now() <= now + 1) await new Promise((done) => setTimeout(done));
  const at = Date.now();
  const screenChatId = talkTools.host()?.screenChatId() ?? "";
  const exchange = { asked, askedAt: at, screenChatId, answer, request: "", name: "Marin" };
  Object.assign(heard, { at, exchange });
  while (Date.now() <= heard.at) await new Promise((done) => setTimeout(done));
}

export const callsOf = (name: string) =>
  wren.calls.filter((one) => one.name === name).map(({ values }) => values);

/** A bridge object on which every function answers `{ ok: true }`, unless a test has set another answer. */
function scripted(path = ""): object {
  const member = async (...values: never[]) => {
    wren.calls.push({ name: path, values });
    return structuredClone(await (wren.answers[path] ?? (() => ({ ok: true })))(...values));
  };
  return new Proxy(member, {
    get: (_, name) =>
      name === "then" ? undefined : scripted(path ? `${path}.${String(name)}` : String(name)),
  });
}

export { bridge };
