/** Finding a podcast on YouTube, playing it in the preview, and telling what has been said in it so far. */
import type {
  PodcastAnswers,
  PodcastCommand,
  PodcastPick,
  PodcastState,
} from "../../../../common/contract/records/voice.ts";
import { clockText } from "../../../../common/rules/clock-text.ts";
import { inQuotes } from "../../../../common/rules/voice/in-quotes.ts";
import { podcastWords, searchAddress, watchAddress } from "../../../../common/rules/voice/youtube.ts";
import { errorOf, numberIn, refuse, type Tool, type ToolCall } from "./tool-call.ts";

const HEARD_CHARS = 6000;
const ASK_CHARS = 22_000;
const ASK_SECONDS = 6 * 60 * 60;
const SHORTEST_STEP = 5;
const USUAL_STEP = 30;
const VOLUME_STEP = 20;
const SHORTEST_HEARD = 0.5;
const USUAL_HEARD = 2;

type WithoutId<Command> = Command extends unknown ? Omit<Command, "id"> : never;
type Command<Action> = WithoutId<Extract<PodcastCommand, { action: Action }>>;
/** An action on the video that plays in the tab with this id. */
type Act = (id: string, call: ToolCall) => object | Promise<object>;

export function podcastTool(): Tool {
  /** The picks of the last search that found any. */
  let picks: PodcastPick[] = [];

  async function find({ host, text }: ToolCall): Promise<object> {
    const topic = podcastWords(text("topic"));
    if (!topic) return refuse("Say what kind of podcast to look for.");
    const opened = await host.podcastOpen(searchAddress(topic));
    if (!opened.ok) return opened;
    const found = await ask("search", opened.tabId, { action: "search", topic });
    if (!found.ok) return errorOf(found, "YouTube did not answer.");
    picks = found.picks;
    return { ok: true, picks: picks.map(({ videoId: _, ...pick }) => pick) };
  }

  async function play({ host, args }: ToolCall): Promise<object> {
    if (picks.length === 0) return refuse("Find a podcast first.");
    const wanted = numberIn(args, "pick");
    const pick = picks.find(({ n }) => n === wanted);
    if (!pick) return refuse(`There is no pick ${wanted ?? ""}. The picks are 1 to ${picks.length}.`);
    const { videoId } = pick;
    const opened = await host.podcastOpen(watchAddress(videoId));
    if (!opened.ok) return opened;
    const state = await ask("watch", opened.tabId, { action: "watch", videoId });
    if (!state.ok) return errorOf(state, "The video did not start.");
    const note = "An ad is playing first. It is skipped as soon as YouTube allows.";
    return { ok: true, ...nowPlaying(state), ...(state.ad && { note }) };
  }

  return (call) => {
    const action = call.text("action");
    if (action === "find") return find(call);
    if (action === "play") return play(call);
    const act = Object.hasOwn(ACTS, action) ? ACTS[action as keyof typeof ACTS] : undefined;
    if (!act) return refuse(`Unknown podcast step ${action}.`);
    const id = call.host.podcastTab({ orActive: true });
    return id ? act(id, call) : refuse("No podcast is open. Find one first.");
  };
}

const ACTS = {
  async status(id) {
    const state = await ask("state", id, { action: "state" });
    return state.ok ? { ok: true, ...nowPlaying(state) } : state;
  },
  pause: (id) => step(id, { action: "act", step: "pause" }),
  resume: (id) => step(id, { action: "act", step: "resume" }),
  back: (id, call) => step(id, { action: "act", step: "back", value: secondsIn(call) }),
  forward: (id, call) => step(id, { action: "act", step: "forward", value: secondsIn(call) }),
  volume(id, { args }) {
    const level = numberIn(args, "level");
    return level === undefined ? refuse("Say a volume from 0 to 100.") : setVolume(id, level);
  },
  louder: (id) => changeVolume(id, VOLUME_STEP),
  quieter: (id) => changeVolume(id, -VOLUME_STEP),

  async heard(id, { args }) {
    const minutes = Math.max(SHORTEST_HEARD, numberIn(args, "minutes") || USUAL_HEARD);
    const said = await wordsSaid(id, Math.round(minutes * 60), HEARD_CHARS);
    return said.ok ? { ok: true, ...said.playing, words: said.words, ...said.why } : said;
  },

  async ask(id, { text }) {
    const said = await wordsSaid(id, ASK_SECONDS, ASK_CHARS);
    if (!said.ok) return said;
    const { playing, words, why } = said;
    if (!words) return { ok: true, ...playing, words, ...why };
    const question = text("question");
    if (!question) return refuse("Say the question about the podcast.");
    const { title, channel, at, length } = playing;
    const about = `The podcast ${inQuotes(title)} by ${channel || "an unknown channel"}, from its captions, up to ${at} of ${length || "its length"}. Captions can mishear words.`;
    return window.zpVoice.think(question, `${about}\n${words}`);
  },
} satisfies Record<string, Act>;

async function ask<Action extends keyof PodcastAnswers>(
  _action: Action,
  id: string,
  command: Command<Action>,
): Promise<PodcastAnswers[Action]> {
  const answer = await window.zpVoice.podcast({ ...command, id } as PodcastCommand).catch(() => undefined);
  return (answer ?? refuse("The video page did not answer.")) as PodcastAnswers[Action];
}

async function step(id: string, command: Command<"act">): Promise<object> {
  const state = await ask("act", id, command);
  return state.ok ? { ok: true, ...nowPlaying(state) } : state;
}

async function changeVolume(id: string, by: number): Promise<object> {
  const state = await ask("state", id, { action: "state" });
  return state.ok ? setVolume(id, state.volume + by) : state;
}

function setVolume(id: string, level: number): Promise<object> {
  return step(id, { action: "act", step: "volume", value: Math.min(100, Math.max(0, level)) });
}

function secondsIn({ args }: ToolCall): number {
  return Math.max(SHORTEST_STEP, numberIn(args, "seconds") || USUAL_STEP);
}

/** What was said in the last seconds, by the captions. If nothing was, `why` has the reason. */
async function wordsSaid(id: string, seconds: number, most: number) {
  const heard = await ask("heard", id, { action: "heard", seconds });
  if (!heard.ok) return heard;
  const words = linesText(heard.lines, most);
  const whenSilent = heard.hasCaptions
    ? "Nothing with words has played yet."
    : "This video has no captions, so its words cannot be read.";
  const why = words ? {} : { note: heard.ad ? "An ad is playing." : whenSilent };
  return { ok: true, playing: nowPlaying(heard), words, why } as const;
}

/** The newest lines that fit as a whole. The oldest of them comes first. */
function linesText(lines: readonly { at: number; text: string }[], most: number): string {
  const rows = lines.map(({ at, text }) => `${clockText(at)} ${text}`);
  let from = rows.length;
  for (let room = most; from > 0; from--) {
    room -= rows[from - 1]!.length + 1;
    if (room < 0) break;
  }
  return rows.slice(from).join("\n");
}

function nowPlaying({ title, channel, playing, ended, ad, time, length, volume, hasCaptions }: PodcastState) {
  return {
    title,
    channel,
    playing,
    ended,
    ad,
    volume,
    at: ad ? "" : clockText(time),
    length: length > 0 ? clockText(length) : "",
    captions: hasCaptions,
  };
}
