/** A talk that plays by itself, for somebody who looks at the app: neither side is heard, so the terminal tells both. */
import { setTimeout as sleep } from "node:timers/promises";
import { fieldsOf } from "../../src/common/rules/loose-json.ts";
import type { OpenAiStandIn } from "./service.ts";

export interface PlayedTurn {
  user: string;
  /** What Wren does about it. */
  tool?: { name: string; args: object };
  wren: string;
}

const SPEAKING_MS = 1800;
const PAUSE_MS = 2500;

/** Plays it for everybody who joins, for as long as the service runs. */
export async function playTalks(
  openAi: OpenAiStandIn,
  turns: readonly PlayedTurn[],
  tell: (line: string) => void,
): Promise<never> {
  for (;;) {
    const talk = await openAi.talk();
    for (const [at, { user, tool, wren }] of turns.entries()) {
      await sleep(PAUSE_MS);
      if (talk.isOver()) break;
      const item = { item_id: `turn-${at}` };
      const asked = talk.next(({ type }) => type === "response.create");
      talk.send("input_audio_buffer.speech_started", { ...item, audio_start_ms: 0 });
      tell(`  You:  ${user}`);
      await sleep(SPEAKING_MS);
      talk.send("input_audio_buffer.speech_stopped", { ...item, audio_end_ms: SPEAKING_MS });
      talk.send("conversation.item.input_audio_transcription.completed", { ...item, transcript: user });
      await asked;
      if (tool) {
        const call = { type: "function_call", call_id: `call-${at}`, name: tool.name };
        const done = talk.next(({ item }) => fieldsOf(item).type === "function_call_output");
        talk.send("response.created");
        const output = [{ ...call, arguments: JSON.stringify(tool.args) }];
        talk.send("response.done", { response: { output } });
        await done;
        await talk.next(({ type }) => type === "response.create");
      }
      talk.send("response.created");
      talk.send("output_audio_buffer.started");
      tell(`  Wren: ${wren}`);
      await sleep(SPEAKING_MS);
      talk.send("response.output_audio_transcript.done", { transcript: wren });
      talk.send("response.done", { response: { output: [] } });
      talk.send("output_audio_buffer.stopped");
    }
  }
}
