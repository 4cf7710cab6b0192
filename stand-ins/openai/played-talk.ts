/** A talk that plays by itself, for somebody who looks at the app: neither side is heard, so the terminal tells both. */
import { setTimeout as sleep } from "node:timers/promises";
import { type Fields, fieldsOf } from "../../src/common/rules/loose-json.ts";
import type { JoinedTalk, OpenAiStandIn } from "./service.ts";

export interface PlayedTurn {
  user: string;
  /** What Wren does about it. */
  tool?: { name: string; args: object };
  wren: string;
}

const SPEAKING_MS = 1800;
const PAUSE_MS = 2500;
const LOOK_MS = 100;

/** Plays the turns in every talk, for as long as the service runs. */
export async function playTalks(
  openAi: OpenAiStandIn,
  turns: readonly PlayedTurn[],
  tell: (line: string) => void,
): Promise<never> {
  for (;;) await playTalk(await openAi.talk(), turns, tell);
}

async function playTalk(
  talk: JoinedTalk,
  turns: readonly PlayedTurn[],
  tell: (line: string) => void,
): Promise<void> {
  for (const [at, { user, tool, wren }] of turns.entries()) {
    await sleep(PAUSE_MS);
    if (talk.isOver()) return;
    const item = { item_id: `turn-${at}` };
    talk.send("input_audio_buffer.speech_started", { ...item, audio_start_ms: 0 });
    tell(`  You:  ${user}`);
    await sleep(SPEAKING_MS);
    talk.send("input_audio_buffer.speech_stopped", { ...item, audio_end_ms: SPEAKING_MS });
    talk.send("conversation.item.input_audio_transcription.completed", { ...item, transcript: user });
    if (!(await hears(talk, isQuestion))) return;
    if (tool) {
      const call = { type: "function_call", call_id: `call-${at}`, name: tool.name };
      talk.send("response.created");
      const output = [{ ...call, arguments: JSON.stringify(tool.args) }];
      talk.send("response.done", { response: { output } });
      if (!(await hears(talk, ({ item }) => fieldsOf(item).type === "function_call_output"))) return;
      if (!(await hears(talk, isQuestion))) return;
    }
    await say(wren);
  }
  // The app has news of its own for Wren, such as a chat that has finished.
  while (await hears(talk, isQuestion)) await say("One of your chats has news.");

  async function say(words: string): Promise<void> {
    talk.send("response.created");
    talk.send("output_audio_buffer.started");
    tell(`  Wren: ${words}`);
    await sleep(SPEAKING_MS);
    if (talk.isOver()) return;
    talk.send("response.output_audio_transcript.done", { transcript: words });
    talk.send("response.done", { response: { output: [] } });
    talk.send("output_audio_buffer.stopped");
  }
}

const isQuestion = ({ type }: Fields) => type === "response.create";

/** Waits for an event that passes. Returns false if the user hangs up first. */
async function hears(talk: JoinedTalk, passes: (event: Fields) => boolean): Promise<boolean> {
  let isHeard = false;
  void talk.next(passes).then(() => {
    isHeard = true;
  });
  while (!isHeard && !talk.isOver()) await sleep(LOOK_MS);
  return isHeard;
}
