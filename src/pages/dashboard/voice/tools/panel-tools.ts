/** The panels beside a chat: terminals, the preview, what a chat made, its notes and the agents' variables. */
import { isValidName, looksPlain } from "../../../../common/rules/clis/variable-names.ts";
import { maskSecrets } from "../../../../common/rules/voice/mask-secrets.ts";
import type { HostPreview, HostTerminal } from "../../agents/voice/index.ts";
import { isAgreed, onChat } from "./chat-tools.ts";
import { needsYes } from "./confirmations.ts";
import { cut, findIn, refuse, type Tool, type ToolCall, withoutId } from "./tool-call.ts";

const TERMINAL_LINES = 30;
const LINE_CHARS = 1200;
const NOTES_CHARS = 2000;
const MOST_ARTIFACTS = 40;
/** How a shell's prompt may end. The last two are arrows that many themes use. */
const PROMPT_END = /[$%#>\u276F\u279C]\s*$/;

const withName = ({ title, ...tab }: HostTerminal) => ({ ...tab, name: title });

const terminal: Tool = async (call) => {
  const { host, text } = call;
  const action = text("action");
  if (action === "list" || action === "read") return listTerminals(call, action === "read");
  if (action === "open" || action === "new" || action === "hide") {
    const answer = await host.terminalDo(action);
    if (!answer.ok) return answer;
    const tabs = answer.tabs.filter(({ here }) => here);
    return {
      ok: true,
      open: answer.open,
      tabs: tabs.map(({ title, active, ended }) => ({ name: title, inFront: active, ended })),
    };
  }
  const here = host.terminals(TERMINAL_LINES).tabs.filter((tab) => tab.here);
  const found = findIn(here.map(withName), text("tab"), "terminal");
  if (!found.ok) return found;
  const { id, name, ended, lines } = found.chat;
  if (action === "close" && !ended) {
    const isBusy = await host.terminalIsBusy(id, !looksIdle(lines));
    if (isBusy && !isAgreed(call, "close_terminal", id))
      return needsYes("It may be running a command. Ask the user before closing it.", {
        tab: name,
        lastLine: shownLine(lines.at(-1) ?? ""),
      });
  }
  const answer = await host.terminalDo(action, id);
  return answer.ok ? { ok: true, tab: name, did: action } : { ...answer, tab: name };
};

async function listTerminals({ host, text }: ToolCall, withLines: boolean): Promise<object> {
  const { open, tabs } = host.terminals(withLines ? TERMINAL_LINES : 0);
  let shown = tabs.map(withName);
  if (withLines && text("tab")) {
    const found = findIn(shown, text("tab"), "terminal");
    if (!found.ok) return found;
    shown = [found.chat];
  }
  const rows = shown.map(async ({ id, name, cwd, here, active, ended, lines }) => ({
    name,
    folder: cwd,
    inThisProject: here,
    inFront: active,
    ended,
    ...(withLines && {
      mayBeRunning: !ended && (await host.terminalIsBusy(id, !looksIdle(lines))),
      lastLines: lines.map(shownLine),
    }),
  }));
  return { ok: true, open, tabs: await Promise.all(rows) };
}

/** A line of a terminal, with the secrets in it masked. */
function shownLine(line: string): string {
  return cut(maskSecrets(line), LINE_CHARS);
}

/** Guesses from the last line whether a terminal is idle, for systems that don't tell. */
function looksIdle(lines: readonly string[]): boolean {
  const last = lines.findLast((line) => line.trim());
  return last === undefined || PROMPT_END.test(last);
}

const preview: Tool = async ({ host, text }) => {
  const action = text("action");
  const shown = ({ tabs, ...panel }: HostPreview) => ({ ...panel, tabs: tabs.map(withoutId) });
  if (action === "list") return { ok: true, ...shown(host.preview()) };
  if (action === "new_tab") {
    const answer = await host.browserDo("new");
    return answer.ok ? shown(answer) : answer;
  }
  if (action !== "select_tab" && action !== "close_tab") {
    const answer = await host.previewDo(action, text("url"));
    return answer.ok ? shown(answer) : answer;
  }
  const found = findIn(host.preview().tabs, text("tab"), "tab");
  if (!found.ok) return found;
  const { id, name } = found.chat;
  const answer = await host.browserDo(action === "select_tab" ? "select" : "close", id);
  return answer.ok ? { ...shown(answer), tab: name } : answer;
};

const artifacts = onChat(async ({ host, text }, chat) => {
  const action = text("action");
  if (action === "show") return { ...(await host.showArtifacts(chat.id)), chat: chat.name };
  const made = await host.artifacts(chat.id);
  if (!made.ok) return made;
  if (action === "list") {
    const items = made.items.slice(0, MOST_ARTIFACTS).map(({ path: _, ...item }) => item);
    return { ok: true, chat: chat.name, items };
  }
  const files = made.items.filter(({ kind }) => kind === "file");
  const found = findIn(files, text("name"), "file");
  return found.ok ? { ...(await host.openFile(found.chat.path)), file: found.chat.name } : found;
});

const notes = onChat(async ({ host, text }, { id, name }) => {
  const read = await host.notes(id);
  if (!read.ok) return read;
  const action = text("action");
  if (action === "read") return { ok: true, chat: name, notes: cut(read.notes, NOTES_CHARS) || "(no notes)" };
  const words = text("text");
  if (action !== "clear" && !words) return refuse("What should the note say?");
  const longer = [read.notes.trimEnd(), words].filter(Boolean).join("\n");
  const changed = { clear: "", replace: words }[action] ?? longer;
  return { ...(await host.setNotes(id, changed)), chat: name, did: action };
});

const env: Tool = async ({ host, text }) => {
  if (text("action") === "list") return host.envList();
  const name = envName(text("name"));
  if (!isValidName(name)) return refuse("That is not a variable name. Ask for the name.");
  // Spoken words reach the speech service. So a value that may be secret has to be typed.
  if (!looksPlain(name)) {
    const asked = host.envAsk(name);
    if (!asked.ok) return asked;
    const note =
      "The variables panel is open with the name filled in. Ask the user to type the value there and press Add. Do not ask them to say it.";
    return { ok: true, name, waitingForUser: true, note };
  }
  const value = text("value");
  if (!value) return refuse(`What should ${name} be?`);
  return { ...(await host.envSet(name, value)), name, value };
};

/** Makes a variable's name of what was said: "api key" becomes API_KEY. */
function envName(spoken: string): string {
  return spoken
    .trim()
    .replace(/[\s.-]+/g, "_")
    .toUpperCase();
}

export const panelTools: Record<string, Tool> = { terminal, preview, artifacts, notes, env };
