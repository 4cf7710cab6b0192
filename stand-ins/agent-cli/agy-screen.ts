/** The agy stand-in in a terminal: its input line, and the voice input that F5 turns on and off. */
import { existsSync, writeFileSync } from "node:fs";
import { connect, type Socket } from "node:net";
import { homedir } from "node:os";
import { join } from "node:path";
import { claim, log } from "../frame.ts";
import type { AgentScript } from "./script.ts";

const SAMPLE_RATE = 16_000;
/** From this level of 32,768 on, sound is speech. A room's own noise is below it. */
const LOUD = 500;
const MS_PER_WORD = 150;
const F5 = "\x1b[15~";

type State = "asks" | "ready" | "Connecting" | "Recording" | "Transcribing";

export function showAgyScreen({ dictations = [], connectsEarly }: AgentScript): void {
  const trusted = join(homedir(), ".agy-stand-in-trusts");
  let state: State = existsSync(trusted) ? "ready" : "asks";
  let input = "";
  let words: string[] = [];
  let microphone: Socket | null = null;
  let samples = 0;
  let crossings = 0;
  let wasUp = false;
  /** The first half of a sample whose second half comes with the next block. */
  let half = Buffer.alloc(0);

  function draw(): void {
    const line = "─".repeat(process.stdout.columns);
    const rows =
      state === "asks"
        ? ["Do you trust this folder?", "> Yes, I trust this folder", "  No"]
        : ["Agy, a stand-in", line, `> ${input}`, line, state === "ready" ? "? for shortcuts" : `● ${state}`];
    process.stdout.write(`\x1b[2J\x1b[H${rows.join("\r\n")}`);
  }

  function connectMicrophone(): Socket {
    const [host, port] = (process.env.ANTIGRAVITY_MIC ?? "").split(":");
    return connect({ host, port: Number(port) })
      .on("data", hear)
      .on("error", () => {});
  }

  function record(): void {
    state = "Connecting";
    [samples, crossings] = [0, 0];
    words = (dictations.find((_, number) => claim(`dictation-${number}`)) ?? "").split(" ");
    const begin = () => {
      state = "Recording";
      draw();
    };
    if (microphone) begin();
    else microphone = connectMicrophone().on("connect", begin);
  }

  function hear(block: Buffer): void {
    const sound = Buffer.concat([half, block]);
    const whole = sound.length - (sound.length % 2);
    half = sound.subarray(whole);
    for (let at = 0; at < whole; at += 2) {
      const sample = sound.readInt16LE(at);
      if (Math.abs(sample) > LOUD) {
        if (!wasUp && sample > 0) crossings++;
        wasUp = sample > 0;
      }
      if (crossings > 0) samples++;
    }
    const heard = words.slice(0, Math.floor((samples * 1000) / SAMPLE_RATE / MS_PER_WORD)).join(" ");
    if (heard !== input && state === "Recording") {
      input = heard;
      draw();
    }
  }

  function hangUp(): void {
    if (connectsEarly) return;
    microphone?.destroy();
    microphone = null;
  }

  function transcribe(): void {
    state = "Transcribing";
    draw();
    // Sound that is still on its way counts too.
    setTimeout(() => {
      hangUp();
      const seconds = samples / SAMPLE_RATE;
      log({ input: `heard ${seconds.toFixed(1)} s at ${Math.round(crossings / seconds || 0)} Hz` });
      input = samples > 0 ? words.join(" ") : "";
      state = "ready";
      draw();
    }, 50);
  }

  process.stdin.setRawMode(true).on("data", (typed) => {
    for (const key of keysOf(String(typed))) {
      if (key === "\r" && state === "asks") {
        writeFileSync(trusted, "");
        state = "ready";
      } else if (key === "\r") log({ input: `sent ${input}` });
      if (key === "\x15") input = "";
      if (key === "\x1b" && state !== "asks") {
        hangUp();
        state = "ready";
      }
      if (key === F5) {
        if (state === "ready") record();
        else if (state === "Recording") transcribe();
      }
    }
    draw();
  });
  if (connectsEarly) microphone = connectMicrophone();
  draw();
}

function keysOf(typed: string): string[] {
  return typed.split(F5).flatMap((others, at) => (at === 0 ? [...others] : [F5, ...others]));
}
