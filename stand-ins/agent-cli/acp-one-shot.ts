/** The one-shot runs of the Grok, Kimi and OpenCode stand-ins. Nobody can be asked in one, so every request is denied. */
import { readFileSync } from "node:fs";
import { text as readAll } from "node:stream/consumers";
import { log } from "../frame.ts";
import { MANNERS } from "./acp-manners.ts";
import { newSession, playMessage, type Speaker, savedSession, TURN_COST_USD } from "./acp-voice.ts";
import { TURN_TOKENS } from "./plain-turn.ts";
import { Failure, print } from "./player.ts";

interface Format extends Partial<Speaker> {
  end(stopReason: string): void;
  fail(message: string): void;
}

const { fresh, cached, output } = TURN_TOKENS;

const SESSION_FLAGS = { grok: "-r", kimi: "-S", opencode: "--session" };

const FORMATS: Record<keyof typeof SESSION_FLAGS, (sessionId: string) => Format> = {
  grok(sessionId) {
    const usage = { input_tokens: fresh, cache_read_input_tokens: cached, output_tokens: output };
    return {
      fragment: (channel, data) => print({ type: channel === "text" ? "text" : "thought", data }),
      announce: ({ name, rawInput }) => print({ type: "tool_call", toolName: name, rawInput }),
      end(stopReason) {
        print({ type: "usage", usage });
        print({ type: "end", sessionId, stopReason, usage, total_cost_usd: TURN_COST_USD });
      },
      fail: (message) => print({ type: "error", message }),
    };
  },
  kimi: (session_id) => ({
    block: (channel, content) => channel === "text" && print({ role: "assistant", content }),
    end: () => print({ type: "turn_completed", session_id }),
    fail: console.error,
  }),
  opencode(sessionID) {
    const tell = (type: string, part: object) => print({ type, sessionID, part });
    return {
      block: (channel, text) => tell(channel === "text" ? "text" : "reasoning", { text }),
      ended({ toolCallId, name, rawInput }, outcome) {
        const error = {
          ran: undefined,
          denied: "The user rejected permission to use this specific tool call.",
          forbidden: "The user has specified a rule which prevents you from using this specific tool call.",
        }[outcome];
        tell("tool_use", { type: "tool", tool: name, callID: toolCallId, state: { input: rawInput, error } });
      },
      end: () =>
        tell("step_finish", {
          tokens: { input: fresh, output, cache: { read: cached } },
          cost: TURN_COST_USD,
        }),
      fail: (message) => print({ type: "error", sessionID, error: { data: { message } } }),
    };
  },
};

export async function runOneShot(program: keyof typeof FORMATS, words: string[]): Promise<void> {
  const manners = MANNERS[program];
  const after = (flag: string) => (words.includes(flag) ? words[words.indexOf(flag) + 1] : undefined);
  process.chdir(after("--dir") ?? ".");
  const file = after("--prompt-file") ?? "/dev/stdin";
  const text =
    after("-p") ?? (file === "/dev/stdin" ? await readAll(process.stdin) : readFileSync(file, "utf8"));
  log({ input: text });

  const resumed = after(SESSION_FLAGS[program]);
  const session = resumed ? savedSession(manners, resumed) : newSession(manners);
  if (!session) {
    console.error("Error: Session not found");
    process.exit(1);
  }
  const format = FORMATS[program](session.id);
  const silent = { fragment() {}, goDeaf() {}, announce() {}, ended() {} };
  const speaker = { ...silent, ...format, signal: new AbortController().signal, ask: async () => false };
  const access = { words, mode: "", meta: { rules: after("--rules") } };
  try {
    format.end(await playMessage(text, { manners, session, access }, speaker));
  } catch (error) {
    if (!(error instanceof Failure)) throw error;
    format.fail(error.message);
    process.exitCode = 1;
  }
}
