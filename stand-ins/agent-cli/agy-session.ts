/** The agy stand-in, kept and one-shot. It follows no real agy. */
import { randomUUID } from "node:crypto";
import { appendFileSync, existsSync, mkdirSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { fieldsOf, parseJson, textOf } from "../../src/common/rules/loose-json.ts";
import { log } from "../frame.ts";
import { callOf } from "./acp-manners.ts";
import { playTurn, TURN_TOKENS } from "./plain-turn.ts";
import { Failure, inputLines, print } from "./player.ts";
import { readScript, released } from "./script.ts";

const AGY = {
  product: "Agy",
  signedOut: "Authentication required. Run 'agy' to log in.",
  usageLimit: "RESOURCE_EXHAUSTED: You have exhausted your quota on this model.",
};

export async function runAgy(words: string[]): Promise<void> {
  const isKept = words.includes("--input-format");
  if (isKept && readScript()?.lacksFlags?.includes("--input-format"))
    throw new Failure("flag provided but not defined: -input-format");
  const resumed = words.includes("--conversation") ? words[words.indexOf("--conversation") + 1] : "";
  const conversation_id = resumed || randomUUID();
  // This file has one character for each turn that was answered.
  const file = join(homedir(), ".agy-stand-in", conversation_id);
  const turnsSoFar = () => (existsSync(file) ? readFileSync(file, "utf8").length : 0);
  const tellResult = (result: object) => print({ event: "result", result: { conversation_id, ...result } });

  process.once("SIGTERM", () => {
    tellResult({ status: "ERROR", error: "interrupted", usage: usageOf(0) });
    if (process.listenerCount("SIGTERM") === 0) process.exit(1);
  });
  await setTimeout(readScript()?.startDelayMs ?? 0);
  print({ event: "init", conversation_id, init: { model: words[words.indexOf("--model") + 1] } });

  if (!isKept) {
    const text = readFileSync(/^-p=Read (.+) and do what it asks/.exec(words[0] ?? "")?.[1] ?? "", "utf8");
    log({ input: text });
    return answer(text);
  }
  for await (const line of inputLines()) {
    log({ input: line });
    await answer(textOf(fieldsOf(fieldsOf(parseJson(line)).message).content));
  }

  async function answer(text: string): Promise<void> {
    const { signal } = new AbortController();
    let step_index = 0;
    let response = "";
    const step = (fields: object) => print({ event: "step_update", step_update: { step_index, ...fields } });
    const end = await playTurn(text, AGY, {
      signal,
      fragment: (channel, text_delta) =>
        channel === "text" && step({ step_type: "agent_response", state: "RUNNING", text_delta }),
      block(channel, whole) {
        if (channel !== "text") return;
        response = whole;
        step({ step_type: "agent_response", state: "DONE" });
        step_index++;
      },
      async useTool(action, work) {
        const { kind, name, rawInput: parameters } = callOf(action, "");
        const allowed = kind === "other" || words.includes("--dangerously-skip-permissions");
        if (allowed && action.runsUntil) await released(action.runsUntil, signal);
        if (allowed) await work();
        step({ step_type: "tool", state: allowed ? "DONE" : "ERROR", tool_info: { name, parameters } });
        step_index++;
        return allowed;
      },
    });
    if (end.status === "failed")
      return tellResult({ status: "ERROR", error: end.message, usage: usageOf(0) });
    mkdirSync(dirname(file), { recursive: true });
    appendFileSync(file, ".");
    step({ step_type: "checkpoint", state: "DONE", usage: usageOf(1) });
    tellResult({ status: "SUCCESS", response, usage: usageOf(turnsSoFar()) });
  }
}

function usageOf(turns: number) {
  const { fresh, cached, output } = TURN_TOKENS;
  return { input_tokens: fresh * turns, cache_read_tokens: cached * turns, output_tokens: output * turns };
}
