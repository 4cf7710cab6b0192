/**
 * `tamsel-open` shows a page or a file in the preview beside the chat. It also runs as the agent's BROWSER, to which dev
 * servers hand their address, and in the place of the system's `open` and `xdg-open`. What the preview can't show, and everything while
 * the app is closed, goes to the system as it was typed.
 */
import { spawn } from "node:child_process";
import { delimiter } from "node:path";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import type { Os } from "../../../platform/desktop.ts";
import { askAsChat, OUTSIDE_SANDBOX } from "../../base/sockets/socket-client.ts";
import type { Environment } from "../../base/system.ts";
import { canOnlyPrint } from "../../base/tool-scripts.ts";
import { OPEN_MODE_FLAG } from "./shadow.ts";
import { previewTarget } from "./target.ts";

const APP_MS = 2000;
const MAX_ANSWER_CHARS = 1000;

const HELP = `tamsel-open: show a file or page in the Tamsel preview panel beside the chat

  tamsel-open <file-path>    a local file the preview can show: HTML, Markdown, CSV, Excel, Word, PDF, images, code, text
  tamsel-open <http(s) URL>  a web page, local dev server or remote site

Anything else (folders, apps, archives, missing files) goes to the system open command.
This help is complete; there is nothing more to read in its source.`;

const NOT_SHOWN =
  "tamsel-open: you only read and plan in this turn, so only what the preview can show is opened: a web page, or a file of the kinds in tamsel-open help.";

const OPENERS: Record<Os, string> = {
  darwin: "/usr/bin/open",
  win32: "explorer.exe",
  linux: "xdg-open",
};

export interface Caller {
  os: Os;
  cwd: string;
  env: Environment;
}

/** Returns the exit code, or throws the one message that it prints. */
export async function runOpenCommand(words: readonly string[], caller: Caller): Promise<number> {
  const [first = "", ...rest] = words;
  const mayStart = !canOnlyPrint();
  if (first === OPEN_MODE_FLAG && mayStart) return openAll(rest, caller);
  if (words.length === 0 || (rest.length === 0 && /^(?:help|--help|-h)$/.test(first))) {
    console.log(HELP);
    return 0;
  }
  // Some launchers put words of their own in front of the address.
  const word = words.findLast((each) => /^https?:\/\//i.test(each)) ?? words.at(-1)!;
  if (!word || (await showInPreview(word, caller))) return 0;
  if (mayStart) startOpener(word, caller);
  else console.error(NOT_SHOWN);
  return mayStart ? 0 : 1;
}

/** As `open` itself: what the preview doesn't take is opened by the system, whose exit code is the command's. */
async function openAll(words: string[], caller: Caller): Promise<number> {
  const isPlain = words.length > 0 && !words.some((word) => word.startsWith("-"));
  // With any flag the caller wants something particular.
  if (!isPlain) return runOpener(words, caller);
  const left: string[] = [];
  for (const word of words) if (!(await showInPreview(word, caller))) left.push(word);
  if (left.length === 0) return 0;
  if (caller.os !== "linux") return runOpener(left, caller);
  // `xdg-open` takes a single file.
  let code = 0;
  for (const word of left) code = (await runOpener([word], caller)) || code;
  return code;
}

async function showInPreview(word: string, { cwd, env }: Caller): Promise<boolean> {
  const target = env.TAMSEL_OPEN_SOCK ? previewTarget(word, cwd) : undefined;
  if (!target) return false;
  const asked = await askAsChat("TAMSEL_OPEN", target, {
    timeoutMs: APP_MS,
    maxAnswerChars: MAX_ANSWER_CHARS,
  });
  // In a sandbox the system's opener could show nothing either, and might not say so.
  if (!asked.ok && asked.problem === "sandboxed") throw new Error(OUTSIDE_SANDBOX);
  return asked.ok && fieldsOf(asked.answer).ok === true;
}

/**
 * The variables for the system's opener. On Linux it may start BROWSER or the first `xdg-open` in PATH, and
 * for an agent both are this very command. So they are taken out.
 */
function systemEnv({ BROWSER: _, ...env }: Environment): Environment {
  const { PATH = "", TAMSEL_COMMANDS_DIR: own } = env;
  const folders = PATH.split(delimiter).filter((folder) => folder !== own);
  return { ...env, PATH: folders.join(delimiter) };
}

function startOpener(word: string, { os, cwd, env }: Caller): void {
  const how = { cwd, env: systemEnv(env), stdio: "ignore", detached: true } as const;
  spawn(OPENERS[os], [word], how)
    .on("error", () => {})
    .unref();
}

/** Runs the system's opener in the caller's own terminal, so that it waits and complains as usual. */
function runOpener(words: string[], { os, cwd, env }: Caller): Promise<number> {
  return new Promise((resolve) => {
    spawn(OPENERS[os], words, { cwd, env: systemEnv(env), stdio: "inherit" })
      .on("error", (error) => {
        console.error(error.message);
        resolve(1);
      })
      .on("exit", (code) => resolve(code ?? 1));
  });
}
