/**
 * `tamsel-mac` as it is typed: one line becomes one request to the app. The app decides whether the chat may do it, and
 * says so in words for the agent.
 */

import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { askAsChat, sentenceFor } from "../../base/sockets/socket-client.ts";
import { CALL_LIMIT_MS, MAX_REPLY_CHARS } from "./limits.ts";

const USAGE = `usage: tamsel-mac <command> [arguments]
Reads and uses the user's Mac: other apps, their text and their controls.
Use it when the task needs what is on screen or another app, not for work your
own tools already do. Work in small steps: read, do one thing, then read again.

  read [--app <name>]        what the front app shows, as text: window titles, headings,
                             text, field values and its controls, numbered for press.
                             Start here; it is faster and cheaper than a screenshot.
  find <words>               the same read, only the lines with all these words
  see                        screenshot of the display under the mouse, saved to a file;
                             open the file to look. Use it when read shows little or
                             nothing (games, pictures, drawing apps) or when the look
                             matters (colours, layout). It says how pixels map to click spots.
  list [app|menu bar|menus|dock] [--app <name>]
                             what can be used, numbered: the front app (all its windows),
                             the status icons on the right of the menu bar (Wi-Fi, Bluetooth,
                             Sound, Battery, Control Center), the app's menus, or the Dock
  open <app name>            start an app or bring it to the front
  open <https://...>         open a web address in the default browser
  press <n>                  press item n from the last read or list (also opens files and folders)
  menu <n>                   right-click menu of item n, then list to see it
  drag <n> <to>              drag item n onto item <to>
  click <x> <y> [double]     click a spot in screen points, from the screenshot
  type <text>                type into the field that has the cursor (press the field first)
  key <keys>                 a key or shortcut: return, escape, tab, down, cmd+l, cmd+shift+t
  scroll [up|down] [n]       scroll the front window, or item n from the last list
  done                       hand the Mac back when you have finished acting

Only do what the task asks. While you act, the user sees a bar with Stop.
Send, buy and delete are refused: that step is the user's to do.
If a reply says the user stopped you, stop at once.
If another chat is using the Mac, wait; read and find still work.
In a job Wren handed this chat, end with one short plain sentence for Wren
to say aloud: the result or the answer, or what stopped you.`;

/** A text is the sentence of a refusal. */
type Arguments = Record<string, unknown> | string;

const PLACES = ["app", "menu bar", "menus", "dock"];

const COMMANDS: Readonly<Record<string, (words: string[]) => Arguments>> = {
  see: () => ({}),
  done: () => ({}),
  read(words) {
    if (words.length === 0) return {};
    if (!words.includes("--app")) return "read takes only --app <name>.";
    const { before, app } = atApp(words);
    return before || !app ? "Use read, or read --app <name>." : { app };
  },
  find: (words) => (said(words) ? { words: said(words) } : "Say what to find: tamsel-mac find Reply"),
  list(words) {
    const { before, app } = atApp(words);
    const where = before.toLowerCase();
    if (where && !PLACES.includes(where)) return "List app, menu bar, menus or dock.";
    if (words.includes("--app") && !app) return "Name the app after --app.";
    return { ...(where && where !== "app" && { where }), ...(app && { app }) };
  },
  open(words) {
    const name = said(words);
    if (!name) return "Say which app to open, or the web address.";
    return /^https?:\/\//i.test(name) ? { url: name } : { app: name };
  },
  press: ([n]) => itemOf(n) ?? askForItem("press"),
  menu: ([n]) => itemOf(n) ?? askForItem("menu"),
  drag([n, to]) {
    const [from, onto] = [numberOf(n), numberOf(to)];
    const areWhole = Number.isInteger(from) && Number.isInteger(onto);
    return areWhole ? { n: from, to: onto } : "Give two numbers from the last list: tamsel-mac drag 3 7";
  },
  click([across, down, kind]) {
    const [x, y] = [numberOf(across), numberOf(down)];
    if (x === undefined || y === undefined) return "Give the spot in screen points: tamsel-mac click 640 300";
    return { x, y, ...(kind === "double" && { count: 2 }) };
  },
  type: (words) => (words.length > 0 ? { text: words.join(" ") } : "Give the text to type."),
  key: (words) => (said(words) ? { keys: said(words) } : "Give a key or shortcut, like return or cmd+l."),
  scroll([way, n]) {
    const direction = way === "up" ? "up" : "down";
    if (n === undefined) return { direction };
    const item = itemOf(n);
    return item ? { direction, ...item } : askForItem("scroll down");
  },
};

const said = (words: string[]) => words.join(" ").trim();
const askForItem = (command: string) => `Give the item's number from the last list: tamsel-mac ${command} 4`;

function atApp(words: string[]): { before: string; app: string } {
  const flag = words.indexOf("--app");
  if (flag < 0) return { before: said(words), app: "" };
  return { before: said(words.slice(0, flag)), app: said(words.slice(flag + 1)) };
}

function numberOf(word: string | undefined): number | undefined {
  const number = Number(word);
  return Number.isFinite(number) ? number : undefined;
}

function itemOf(word: string | undefined): { n: number } | undefined {
  const n = numberOf(word);
  return n !== undefined && Number.isInteger(n) && n >= 1 ? { n } : undefined;
}

/** Undefined for a command that there isn't. */
export function argumentsFor([command = "", ...words]: readonly string[]): Arguments | undefined {
  return Object.hasOwn(COMMANDS, command) ? COMMANDS[command]!(words) : undefined;
}

/** Returns the exit code: 1 for a reply that is no success, 2 for a line that can't be understood. */
export async function runMacCommand(words: readonly string[]): Promise<number> {
  const [command = ""] = words;
  if (/^(?:help|--help|-h)$/.test(command)) {
    console.log(USAGE);
    return 0;
  }
  const args = argumentsFor(words);
  if (typeof args !== "object") {
    if (args) console.error(`tamsel-mac: ${args}`);
    else console.error(command ? `tamsel-mac: unknown command "${command}"\n\n${USAGE}` : USAGE);
    return 2;
  }
  const { ok, text } = await askMac({ command, args });
  console.log(text);
  return ok ? 0 : 1;
}

async function askMac(request: object): Promise<{ ok: boolean; text: string }> {
  const { TAMSEL_MAC_SOCK, TAMSEL_MAC_CHAT } = process.env;
  if (!TAMSEL_MAC_SOCK || !TAMSEL_MAC_CHAT)
    return { ok: false, text: "tamsel-mac only works in a chat run by the Tamsel app." };
  const asked = await askAsChat("TAMSEL_MAC", request, {
    timeoutMs: CALL_LIMIT_MS,
    maxAnswerChars: MAX_REPLY_CHARS,
  });
  if (!asked.ok) return { ok: false, text: sentenceFor(asked) };
  const { ok, text } = fieldsOf(asked.answer);
  return { ok: ok === true, text: textOf(text) };
}
