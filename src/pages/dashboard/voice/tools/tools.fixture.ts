/** The tools on the whole Agents view, with a talk in which only what is heard here was said. */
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

/** The main process's half of Wren. A test changes what it answers. */
export const wren = {
  calls: [] as { name: string; values: unknown[] }[],
  answers: {} as Record<string, (...values: never[]) => unknown>,
};

const heard = { at: 0, exchange: null as Exchange | null, others: false };

/** From now on a chat's answer stands in the talk. */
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

/** Ends the chat's turn, and waits until the view has read the lists anew: that must not reach into the next test. */
export async function finish(chatId: string, answer: string): Promise<void> {
  const { readsBegun } = chatLists;
  bridge.turns.get(chatId)!.end(answer);
  const lastTaken = () => Math.max(...chatLists.readTaken.values());
  await until(() => lastTaken() > readsBegun && lastTaken() === chatLists.readsBegun);
}

/** What the user says, and what Wren had said before it. */
export async function hear(answer: string, asked = "Shall I?"): Promise<void> {
  // Times are whole milliseconds, and a question and its answer never share one.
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

/** Every member answers {ok: true} until a test says more. */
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
