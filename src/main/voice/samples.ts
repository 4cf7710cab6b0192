/** One spoken line of each voice, so that the user can choose by ear. A line that was heard once costs nothing again. */
import { createHash } from "node:crypto";
import { existsSync, globSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import type { Voice, VoiceSample, VoiceSettings } from "../../common/contract/records/voice.ts";
import { type Fields, fieldsOf, parseJson, textOf } from "../../common/rules/loose-json.ts";
import { PlainError, sentenceOf } from "../../common/rules/plain-error.ts";
import { inQuotes } from "../../common/rules/voice/in-quotes.ts";
import { VOICES } from "../../common/rules/voice/voice-choices.ts";
import type { CancelTimer, Clock } from "../base/clock.ts";
import { wavFile } from "../base/files/wav-file.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import { friendlyError, type OpenAi, UNREACHABLE } from "./openai.ts";

export const SAMPLE_MODEL = "gpt-realtime-2.1-mini";

const SAMPLE_MS = 20_000;
const RATE = 24_000;
const MAX_FILES = 40;

export interface SampleParts {
  /** The app's data folder. */
  folder: string;
  clock: Clock;
  openAi: OpenAi;
  key: string;
  settings: VoiceSettings;
  /** Gives the page an address for the file. */
  allow(file: string): string;
  spent(usage: Fields): void;
}

export async function sample(voice: unknown, parts: SampleParts): Promise<VoiceSample> {
  const { folder, key, settings, allow } = parts;
  const known = VOICES.find((name) => name === voice);
  if (!known) return { ok: false, error: "That voice is not one OpenAI offers." };
  if (!key) return { ok: false, needsKey: true, error: "Add your OpenAI key below to hear samples." };

  const line = `Hi${settings.userName && ` ${settings.userName}`}, I'm ${settings.name}. This is how I sound.`;
  const samples = join(folder, "voice-samples");
  const file = join(samples, `${known}-${idOf([SAMPLE_MODEL, known, line, settings.style])}.wav`);
  if (existsSync(file)) return { ok: true, url: allow(file), line, cached: true };
  try {
    const sound = await speak(known, line, parts);
    writeWhole(file, wavFile(sound, RATE), { ownerOnly: true });
    keepNewest(samples);
    return { ok: true, url: allow(file), line, cached: false };
  } catch (error) {
    return { ok: false, error: sentenceOf(error, "The sample could not be saved.") };
  }
}

function idOf(made: string[]): string {
  return createHash("sha256").update(JSON.stringify(made)).digest("hex").slice(0, 20);
}

/** Rejects with a sentence. */
function speak(voice: Voice, line: string, parts: SampleParts): Promise<Buffer> {
  const { clock, openAi, key, settings, spent } = parts;
  const { promise, resolve, reject } = Promise.withResolvers<Buffer>();
  const { url, headers } = openAi.socket(`/v1/realtime?model=${SAMPLE_MODEL}`, key);
  const sound: Buffer[] = [];
  let socket: WebSocket | undefined;
  let cancel: CancelTimer = () => {};
  const fail = (sentence: string) => reject(new PlainError(sentence));

  function hear(event: Fields): void {
    if (event.type === "error") {
      const { code, message } = fieldsOf(event.error);
      // The message is shown to the user, and may quote the key.
      const words = textOf(message).replaceAll(key, "[key]");
      if (code === "invalid_api_key") fail(friendlyError(401, {}));
      else fail(words ? `OpenAI: ${words}` : "OpenAI could not make the sample. Try again.");
    } else if (event.type === "response.output_audio.delta") {
      sound.push(Buffer.from(textOf(event.delta), "base64"));
    } else if (event.type === "response.done") {
      const { usage } = fieldsOf(event.response);
      if (usage) spent(fieldsOf(usage));
      if (sound.length > 0) resolve(Buffer.concat(sound));
      else fail("OpenAI sent no sound. Try again.");
    }
  }

  cancel = clock.after(SAMPLE_MS, () => fail("OpenAI took too long. Try again."));
  try {
    // Node's own client takes headers, which the browser's type doesn't know.
    socket = new WebSocket(url, { headers } as never);
    socket.onopen = () => {
      for (const event of eventsFor(voice, line, settings.style)) socket?.send(JSON.stringify(event));
    };
    socket.onmessage = ({ data }) => hear(fieldsOf(parseJson(textOf(data))));
    socket.onerror = () => fail(UNREACHABLE);
    socket.onclose = () => fail("OpenAI closed the connection. Check your key and try again.");
  } catch {
    fail(UNREACHABLE);
  }
  return promise.finally(() => {
    cancel();
    socket?.close();
  });
}

function eventsFor(voice: Voice, line: string, style: string): object[] {
  const manner = style
    ? ` Speak in the way the user asked for: ${inQuotes(style)}`
    : " Speak warmly and naturally.";
  return [
    {
      type: "session.update",
      session: {
        type: "realtime",
        model: SAMPLE_MODEL,
        output_modalities: ["audio"],
        instructions: `You read one line aloud as a voice preview. Say exactly the line you are given, word for word, and nothing else.${manner}`,
        audio: { output: { voice, format: { type: "audio/pcm", rate: RATE } } },
      },
    },
    {
      type: "conversation.item.create",
      item: { type: "message", role: "user", content: [{ type: "input_text", text: line }] },
    },
    { type: "response.create" },
  ];
}

function keepNewest(folder: string): void {
  try {
    const files = globSync("*.wav", { cwd: folder }).map((name) => join(folder, name));
    const byAge = files.map((file) => ({ file, at: statSync(file).mtimeMs })).sort((a, b) => b.at - a.at);
    for (const { file } of byAge.slice(MAX_FILES)) rmSync(file, { force: true });
  } catch {
    // The folder is only a cache.
  }
}
