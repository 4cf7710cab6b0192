/** Somebody who talks with Wren in the running app. The stand-in for the speech model says what it is told to. */
import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import type { TestContext } from "node:test";
import { setTimeout as sleep } from "node:timers/promises";
import { type Fields, fieldsOf, parseJson, recordsOf, textOf } from "../../src/common/rules/loose-json.ts";
import { findBrowser } from "../../src/platform/chromium/find-browser.ts";
import { type JoinedTalk, startOpenAi } from "../../stand-ins/openai/service.ts";
import { type ComputerOptions, newComputer } from "../app.ts";
import { scratchFolder } from "../folders.ts";
import type { Visitor } from "./visitor.ts";

export const KEY = "sk-journey_0123456789abcdef";

/** A computer with a microphone, and with OpenAI in reach. */
export async function computerWithOpenAi(t: TestContext, options: ComputerOptions = {}) {
  const openAi = await startOpenAi();
  t.after(openAi.close);
  const env = { TAMSEL_BROWSER: browserWithMicrophone(t), TAMSEL_OPENAI_URL: openAi.url, ...options.env };
  return { openAi, computer: await newComputer(t, { ...options, env }) };
}

/**
 * Gives Wren the user's key. The account's rights come from the cloud a moment after the start, and without
 * them Wren takes none.
 */
export async function giveKey(visitor: Visitor): Promise<void> {
  await visitor.sees("#agentVoiceBall");
  assert.deepEqual(
    await visitor.page.run(`zpVoice.setKey(${JSON.stringify(KEY)}).then(({ ok }) => ok)`),
    true,
  );
}

/**
 * Returns a script that starts the browser with a microphone that plays a tone. That browser may also link to
 * a peer on this computer.
 */
function browserWithMicrophone(t: TestContext): string {
  const script = join(scratchFolder(t), "browser");
  const browser = findBrowser({ os: "linux", env: process.env });
  const switches = "--use-fake-device-for-media-stream --allow-loopback-in-peer-connection";
  writeFileSync(script, `#!/bin/sh\nexec '${browser}' ${switches} "$@"\n`, { mode: 0o755 });
  return script;
}

/** Both sides of a talk, one after the other. */
export function speakers(talk: JoinedTalk) {
  let sounds = 0;
  let calls = 0;
  const isAsked = ({ type }: Fields) => type === "response.create";
  const outputOf = (event: Fields) => {
    const item = fieldsOf(event.item);
    return item.type === "function_call_output" ? item : undefined;
  };

  /** The user says this. Wren is asked for an answer once the app has taken the words for speech. */
  async function userSays(transcript: string): Promise<void> {
    const item = { item_id: `sound-${++sounds}` };
    talk.send("input_audio_buffer.speech_started", { ...item, audio_start_ms: 0 });
    talk.send("input_audio_buffer.speech_stopped", { ...item, audio_end_ms: 900 });
    talk.send("conversation.item.input_audio_transcription.completed", { ...item, transcript });
    const { response } = await talk.next(isAsked);
    if (fieldsOf(response).tool_choice !== "none") return;
    // A chat had finished just before the user spoke. Its news comes first, and Wren can only speak then.
    wrenSays("A chat has finished.");
    await talk.next(isAsked);
  }

  function wrenSays(transcript: string): void {
    talk.send("response.created");
    talk.send("response.output_audio_transcript.done", { transcript });
    talk.send("response.done", { response: { output: [] } });
  }

  /**
   * Wren answers with a call of this tool. Returns the call's one output, once Wren is asked for the next
   * answer.
   */
  async function wrenCalls(name: string, args: object = {}): Promise<Fields> {
    const call_id = `call-${++calls}`;
    talk.send("response.created");
    const call = { type: "function_call", call_id, name, arguments: JSON.stringify(args) };
    talk.send("response.done", { response: { output: [call] } });
    // What an agent has written meanwhile comes in between, in the form of an output.
    const isOfCall = (event: Fields) => textOf(outputOf(event)?.call_id).startsWith("call-");
    const output = outputOf(await talk.next(isOfCall))!;
    assert.equal(output.call_id, call_id, "an output too many");
    await talk.next(isAsked);
    // Nobody speaks within the same millisecond. An answer to that would not count as given after the call.
    await sleep(2);
    return fieldsOf(parseJson(textOf(output.output)));
  }

  /** Waits until the app itself tells Wren something with this text, and asks her to say it. */
  async function wrenIsTold(text: string): Promise<string> {
    const told = await talk.next(
      ({ item }) => fieldsOf(item).role === "system" && textOf(item).includes(text),
    );
    await talk.next(isAsked);
    const [{ text: words } = {}] = recordsOf(fieldsOf(told.item).content);
    return textOf(words);
  }

  /** Waits for what others have written, which Wren gets without having asked for it. */
  async function wrenReads(): Promise<string> {
    return textOf(outputOf(await talk.next((event) => outputOf(event) !== undefined))!.output);
  }

  return { userSays, wrenSays, wrenCalls, wrenIsTold, wrenReads };
}
