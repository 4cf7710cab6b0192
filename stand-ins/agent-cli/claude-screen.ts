/** The Claude stand-in in a terminal: what is typed or pasted there is its message, and its session file says if it works. */
import { randomUUID } from "node:crypto";
import { mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { log } from "../frame.ts";
import { actionsFor } from "./answers.ts";
import { loginFolder } from "./claude-settings.ts";
import { wholeVoice } from "./plain-turn.ts";
import { Failure, play } from "./player.ts";
import type { ToolAction } from "./script.ts";

const PRODUCT = "Claude Code";
const SIGNED_OUT = "Not logged in · Please run /login";
const [PASTE, PASTED] = ["\x1b[200~", "\x1b[201~"];
const [DIM, PLAIN] = ["\x1b[2m", "\x1b[0m"];

export async function showClaudeScreen(): Promise<void> {
  const sessionId = randomUUID();
  const file = join(loginFolder(), "sessions", `${process.pid}.json`);
  const startedAt = Date.now();
  let input = "";
  let sent = Promise.resolve();

  function setStatus(status: "idle" | "busy"): void {
    const session = { pid: process.pid, sessionId, cwd: process.cwd(), startedAt, status };
    writeFileSync(file, JSON.stringify(session));
  }

  async function answer(text: string): Promise<void> {
    log({ input: text });
    setStatus("busy");
    const actions = actionsFor({ text, lean: false, joined: false, first: false, readOnly: false }, PRODUCT);
    const voice = {
      signal: new AbortController().signal,
      fragment() {},
      block(_: string, whole: string) {
        say(`● ${whole}`);
      },
      async useTool(action: ToolAction, work: () => void) {
        say(`● ${titleOf(action)}`);
        work();
        if (action.output) say(`${DIM}  └ ${action.output}${PLAIN}`);
        return true;
      },
    };
    await play(actions, wholeVoice(voice, { product: PRODUCT, signedOut: SIGNED_OUT, usageLimit: "" })).catch(
      (error) => {
        if (!(error instanceof Failure)) throw error;
        say(error.message);
      },
    );
    setStatus("idle");
    prompt();
  }

  mkdirSync(join(loginFolder(), "sessions"), { recursive: true });
  process.once("exit", () => rmSync(file, { force: true }));
  process.once("SIGHUP", () => process.exit(0));
  setStatus("idle");
  say(`✻ ${PRODUCT}, a stand-in\n${DIM}  ${process.cwd()}${PLAIN}`);
  process.stdout.write("\x1b[?2004h");
  prompt();

  for await (const typed of process.stdin.setRawMode(true).setEncoding("utf8")) {
    for (const key of typed) input = key === "\x7f" ? input.slice(0, -1) : input + key;
    if (input.includes("\x03")) process.exit(0);
    // The line ends of a pasted text send nothing.
    const isPasting = input.lastIndexOf(PASTE) > input.lastIndexOf(PASTED);
    const text = input.replaceAll(PASTE, "").replaceAll(PASTED, "").trimEnd();
    if (!isPasting) process.stdout.write(`\r\x1b[K> ${text.replaceAll("\n", "\r\n  ")}`);
    if (isPasting || !input.endsWith("\r")) continue;
    input = "";
    process.stdout.write("\r\n\r\n");
    if (text) sent = sent.then(() => answer(text));
  }
}

function titleOf(action: ToolAction): string {
  if ("run" in action) return `Bash(${action.run})`;
  if ("write" in action) return `Write(${action.write})`;
  return "edit" in action ? `Update(${action.edit})` : action.tool;
}

function say(text: string): void {
  process.stdout.write(`${text.replaceAll("\n", "\r\n")}\r\n\r\n`);
}

function prompt(): void {
  process.stdout.write("> ");
}
