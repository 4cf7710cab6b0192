/** A talk without microphone, speaker or network, on a clock that the test turns. */
import type { VoiceStatus } from "../../../../common/contract/records/voice.ts";
import { findChat } from "../../../../common/rules/voice/find-named.ts";
import { heardSpeech, podcastEcho } from "../../../../common/rules/voice/heard-speech.ts";
import { isHush, isYes } from "../../../../common/rules/voice/short-answers.ts";
import { asksWhere, switchRequest } from "../../../../common/rules/voice/spoken-requests.ts";
import type { HostChat, TalkTools } from "../talk-tools.ts";
import type { TalkParts } from "./context.ts";
import type { LinkEvents } from "./devices.ts";
import { createTalk, type Talk } from "./talk.ts";

type Event = Record<string, unknown>;

export interface Played {
  talk: Talk;
  /**
   * What the talk has sent to the speech service since the last call, each as `type` with its text, if any.
   */
  sent(): string[];
  /** The same events as records, and all of them. */
  events: Event[];
  /** Everything else that happened, in order. */
  done: string[];
  notes: string[];
  /** Plays an event of the speech service. */
  hear(type: string, more?: Event): Promise<void>;
  /** Plays the user saying something, from the first sound to its transcript. */
  say(words: string): Promise<void>;
  turn(ms: number): Promise<void>;
  link(): LinkEvents;
  /** Starts a talk, up to the moment when the link is open. */
  connect(): Promise<void>;
}

const settle = () => new Promise<void>((resolve) => setTimeout(resolve));

export function playTalk(
  changes: {
    tools?: Partial<TalkTools>;
    parts?: Partial<TalkParts>;
    voice?: Partial<TalkParts["voice"]>;
  } = {},
): Played {
  const clock = turnedClock();
  const events: Event[] = [];
  const done: string[] = [];
  const notes: string[] = [];
  let linkEvents: LinkEvents | undefined;
  let items = 0;

  const voice = {
    status: async () => ({ available: true, hasKey: true }) as VoiceStatus,
    startCall: async () => ({ ok: true, sdp: "v=0", name: "Marin", instructions: "Be brief." }),
    usage: async (entry: object) => void done.push(`usage ${JSON.stringify(entry)}`),
    log: async ({ kind, reason = "" }: { kind: string; reason?: string }) =>
      void done.push(`log ${kind} ${reason}`.trim()),
    podcast: async () => ({ ok: false, error: "" }),
    lock: { status: async () => ({ on: false, available: false }) },
    reminders: {
      live: async (on: boolean) => void done.push(`reminders ${on}`),
      call: async () => ({ ok: true, reminders: [] }),
    },
    screen: { watch: async () => ({ ok: true }) },
    control: { end: async () => ({ ok: true }) },
    ...changes.voice,
  };
  const parts: TalkParts = {
    clock,
    voice: voice as unknown as TalkParts["voice"],
    tools: { ...tools, ...changes.tools },
    openMicrophone: async () => ({
      label: "Desk microphone",
      stream: null as never,
      setOn: (on) => void done.push(`microphone ${on ? "on" : "off"}`),
      close: () => void done.push("microphone closed"),
    }),
    openLink: (_, heard) => {
      linkEvents = heard;
      return {
        offer: async () => "v=0",
        accept: async () => {},
        send: (event) => void events.push(event as Event),
        setVolume: (level) => void done.push(`volume ${level}`),
        close: () => void done.push("link closed"),
      };
    },
    createMicTap: async () => Promise.reject(new Error("no tap")),
    track: (name, { error_code = "" }) => void done.push(`${name} ${error_code}`.trim()),
    redraw: (note) => void (note && notes.push(note)),
    ...changes.parts,
  };

  const played: Played = {
    talk: createTalk(parts),
    events,
    done,
    notes,
    sent: () => events.splice(0).map(nameOf),
    link: () => linkEvents!,
    turn: clock.turn,
    async hear(type, more = {}) {
      linkEvents!.heard({ type, ...more });
      await settle();
    },
    async say(transcript) {
      const item_id = `item-${++items}`;
      await played.hear("input_audio_buffer.speech_started", { item_id, audio_start_ms: 0 });
      await played.hear("input_audio_buffer.speech_stopped", { item_id, audio_end_ms: 900 });
      await played.hear("conversation.item.input_audio_transcription.completed", { item_id, transcript });
    },
    async connect() {
      await played.talk.start();
      await settle();
      linkEvents!.opened();
      await settle();
      events.splice(0);
    },
  };
  return played;
}

function nameOf({ type, item }: Event): string {
  const { content, output } = (item ?? {}) as { content?: { text: string }[]; output?: string };
  return [type, content?.[0]?.text ?? output].filter(Boolean).join(": ");
}

/** The real rules for what was heard, and tools that do nothing. */
export const tools: TalkTools = {
  host: () => null,
  actions: {
    TOOLS: [],
    run: async () => ({ ok: true }),
    screenNow: (_, front) => ({ page: "agents", chat: null, chatShown: false, front }),
    screenLine: () => "On screen now: no chat is open.",
    screenLabel: () => "no chat",
  },
  match: { findChat, switchRequest, heardSpeech, podcastEcho, isHush, isYes, asksWhere },
  memory: { forTalk: async () => "" },
  look: { asking: () => false, reset: () => {}, handedTo: () => false, finishNote: () => null },
  control: { stopped: () => {}, stopNote: () => "The user stopped you.", reset: () => {} },
};

export const chat = (id: string, name: string): HostChat => ({
  id,
  name,
  agent: "",
  project: "",
  status: "idle",
  working: false,
  onScreen: false,
  lastLine: "",
  question: "",
  minutesSinceLast: null,
});

function turnedClock() {
  const timers = new Set<{ at: number; run(): void }>();
  let now = 1_000_000;
  return {
    now: () => now,
    after(ms: number, run: () => void) {
      const timer = { at: now + ms, run };
      timers.add(timer);
      return () => void timers.delete(timer);
    },
    async turn(ms: number) {
      const end = now + ms;
      await settle();
      for (;;) {
        const [next] = [...timers].filter(({ at }) => at <= end).sort((a, b) => a.at - b.at);
        if (!next) break;
        timers.delete(next);
        now = next.at;
        next.run();
        await settle();
      }
      now = end;
    },
  };
}
