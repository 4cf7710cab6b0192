/**
 * Podcasts that Wren finds and plays, on YouTube's own pages in a tab of the preview. Our script is put only into a page
 * of exactly that site, which is looked at anew for each call, and gets every value as data.
 */

import type { Refusal } from "../../../common/contract/answers.ts";
import type {
  PodcastAnswers,
  PodcastCommand,
  PodcastPick,
  PodcastState,
} from "../../../common/contract/records/voice.ts";
import { fieldsOf, numberOf, textOf } from "../../../common/rules/loose-json.ts";
import { PlainError, sentenceOf } from "../../../common/rules/plain-error.ts";
import { parseUrl } from "../../../common/rules/url.ts";
import { isVideoId, podcastWords, watchedVideo, YOUTUBE } from "../../../common/rules/voice/youtube.ts";
import type { WebView, WebViewDevTools } from "../../../platform/web-view.ts";
import { type Clock, sleep, within } from "../../base/clock.ts";

const LOOK_MS = 250;
const CALL_MS = 5000;
const OPEN_MS = 10_000;
const SEARCH_MS = 20_000;
/** A page without any video shows that it has none, but not at once. */
const NOTHING_FOUND_MS = 4000;
const LOAD_MS = 15_000;
const PLAY_MS = 5000;
const HEARD_SECONDS = { least: 5, usual: 120, most: 21_600 };
const NO_ANSWER = "The video page did not answer.";

export interface WrenPodcast {
  /** Never rejects. */
  handle(command: PodcastCommand): Promise<PodcastAnswers[keyof PodcastAnswers]>;
  /** Lets go of every tab. What plays there goes on. */
  closeAll(): void;
}

export interface WrenPodcastParts {
  clock: Clock;
  /** The page of a web tab, or null when there is none of that id. */
  tab(id: string): Promise<WebView | null>;
  /** The text of `pages/other-sites/podcast/video-page.ts`, which sets the variable `script`. */
  script: string;
  site?: string;
}

type PageState = PodcastState & { skip: boolean };

interface Hold {
  view: WebView;
  tools: WebViewDevTools;
}

export function createWrenPodcast({ clock, tab, script, site = YOUTUBE }: WrenPodcastParts): WrenPodcast {
  const holds = new Map<string, Hold>();

  async function hold(id: string): Promise<Hold> {
    const view = await tab(id);
    if (!view) {
      letGo(id);
      throw new PlainError("The podcast tab is closed.");
    }
    const held = holds.get(id);
    if (held?.view === view && held.tools.isOpen()) return held;
    letGo(id);
    const tools = await view.openDevTools();
    // The page is drawn only while the user watches it, since they may only listen.
    tools.keepDrawing(false);
    const made = { view, tools };
    holds.set(id, made);
    return made;
  }

  function letGo(id: string): void {
    holds.get(id)?.tools.close();
    holds.delete(id);
  }

  /** Calls a function of our script. Undefined while the page still loads, or is no page of the site's. */
  async function call(id: string, name: string, ...values: unknown[]): Promise<unknown> {
    const { view, tools } = await hold(id);
    if (parseUrl(view.state().url)?.origin !== site) return undefined;
    const work = async () => {
      const { frameTree } = fieldsOf(await tools.send("Page.getFrameTree"));
      const frame = fieldsOf(fieldsOf(frameTree).frame);
      // The address may have changed since, and this is the document that the script gets into.
      if (parseUrl(textOf(frame.url))?.origin !== site) return undefined;
      const world = await tools.send("Page.createIsolatedWorld", {
        frameId: frame.id,
        worldName: "wren-podcast",
      });
      const contextId = numberOf(fieldsOf(world).executionContextId);
      await tools.send("Runtime.evaluate", {
        contextId,
        expression: `globalThis.wrenPodcast ??= (() => { ${script}; return script; })(); 0`,
      });
      const { result, exceptionDetails } = fieldsOf(
        await tools.send("Runtime.callFunctionOn", {
          executionContextId: contextId,
          functionDeclaration:
            "function (name, ...values) { return globalThis.wrenPodcast[name](...values) }",
          arguments: [name, ...values].map((value) => ({ value })),
          returnByValue: true,
          // A browser plays nothing without a press of the user's. Here the user has asked for it aloud.
          userGesture: true,
        }),
      );
      if (exceptionDetails) throw new Error(NO_ANSWER);
      return fieldsOf(result).value;
    };
    const late = Symbol("late");
    const answer = await within<unknown, typeof late>(clock, CALL_MS, work(), late);
    // A page that gives way to the next one may leave a question unanswered.
    if (answer === late) throw new Error(NO_ANSWER);
    return answer;
  }

  /** Asks again and again until there is an answer, or the time is up. */
  async function waitFor<Found>(
    ms: number,
    look: () => Promise<Found | undefined>,
  ): Promise<Found | undefined> {
    const end = clock.now() + ms;
    for (;;) {
      // A page that is just being replaced can't answer.
      const found = await look().catch((error) => {
        if (error instanceof PlainError) throw error;
        return undefined;
      });
      if (found !== undefined || clock.now() >= end) return found;
      await sleep(clock, LOOK_MS);
    }
  }

  /** The dashboard names a new tab as soon as it has made it, which is before the tab has a page. */
  const untilOpen = (id: string) => waitFor(OPEN_MS, async () => (await tab(id)) ?? undefined);

  async function stateOf(id: string): Promise<PageState> {
    const { view } = await hold(id);
    if (!watchedVideo(view.state().url, site))
      throw new PlainError("That tab is not on a YouTube video now.");
    const state = await call(id, "state");
    if (state === undefined) throw new PlainError(NO_ANSWER);
    if (state === null) throw new PlainError("There is no video on this page.");
    // This is needed also for a video that the user opened.
    await call(id, "watch");
    return state as PageState;
  }

  async function search(id: string, topic: string) {
    const words = podcastWords(topic);
    if (!words) throw new PlainError("No topic given.");
    await untilOpen(id);
    const startedAt = clock.now();
    const picks = await waitFor(SEARCH_MS, async () => {
      const found = (await call(id, "results", words)) as PodcastPick[] | null | undefined;
      if (!found) return undefined;
      return found.length > 0 || clock.now() - startedAt > NOTHING_FOUND_MS ? found : undefined;
    });
    if (!picks) throw new PlainError("YouTube showed no results in time.");
    const real = picks
      .filter(({ videoId }) => isVideoId(videoId))
      .map((pick, at) => ({ ...pick, n: at + 1 }));
    if (real.length === 0) throw new PlainError("YouTube showed no videos for that.");
    return { ok: true as const, picks: real };
  }

  async function watch(id: string, videoId: string) {
    if (!isVideoId(videoId)) throw new PlainError("That is not a YouTube video.");
    await untilOpen(id);
    const loaded = await waitFor(LOAD_MS, async () => {
      const state = (await call(id, "state")) as PageState | null | undefined;
      return state?.videoId === videoId ? state : undefined;
    });
    if (!loaded) throw new PlainError("The video did not load in time.");
    const { tools } = await hold(id);
    // A browser fetches no video for a page that nobody sees. Once it plays, it goes on unseen.
    tools.keepDrawing(true);
    try {
      await call(id, "play");
      await waitFor(PLAY_MS, async () => {
        const { playing, length } = await stateOf(id);
        return (playing && length > 0) || undefined;
      });
      return told(await stateOf(id));
    } finally {
      tools.keepDrawing(false);
    }
  }

  async function carryOut(command: PodcastCommand): Promise<PodcastAnswers[keyof PodcastAnswers]> {
    const id = textOf(command.id);
    switch (command.action) {
      case "search":
        return search(id, textOf(command.topic));
      case "watch":
        return watch(id, command.videoId);
      case "state":
        return told(await stateOf(id));
      case "heard": {
        const { least, usual, most } = HEARD_SECONDS;
        const seconds = Math.min(Math.max(numberOf(command.seconds) || usual, least), most);
        const state = await stateOf(id);
        const lines = (await call(id, "heard", seconds)) as { at: number; text: string }[];
        return { ...told(state), lines };
      }
      case "act": {
        const { ad } = await stateOf(id);
        if (ad && (command.step === "back" || command.step === "forward"))
          throw new PlainError("An ad is playing. It can be skipped once YouTube shows Skip.");
        await call(id, "act", command.step, "value" in command ? numberOf(command.value) : 0);
        return told(await stateOf(id));
      }
      case "duck":
        await stateOf(id);
        await call(id, "duck", command.on === true, numberOf(command.fadeMs));
        return { ok: true };
      default:
        throw new PlainError("Unknown podcast action.");
    }
  }

  return {
    handle: (command) =>
      carryOut(command).catch((error): Refusal => ({ ok: false, error: sentenceOf(error, NO_ANSWER) })),
    closeAll() {
      for (const id of [...holds.keys()]) letGo(id);
    },
  };
}

/** The state without the place of the Skip button, which no caller needs. */
function told({ skip: _, ...state }: PageState) {
  return { ok: true as const, ...state };
}
