/** Ties the overlays of all tabs to the words, the dictionary and the AI. */

import type {
  EnglishSettings,
  FromOverlay,
  OverlayState,
  ToOverlay,
  WordEntry,
  WordGroup,
} from "../../common/contract/records/english.ts";
import { dateLocale } from "../../common/rules/date-locale.ts";
import { listOf, numberOf } from "../../common/rules/loose-json.ts";
import { findWords, holdsPhrase } from "../../common/rules/videos/words.ts";
import type { WebView } from "../../platform/web-view.ts";
import { type Clock, within } from "../base/clock.ts";
import type { LookInDictionary } from "./dictionary.ts";
import { type AskAi, LookupQueue, Replaced } from "./lookups.ts";
import { WatchedTab, type WatchedTabParts } from "./watched-tab.ts";
import { clean, senseFrom, videoKey, type WordsStore } from "./words-store.ts";

export interface EnglishHostParts extends Pick<WatchedTabParts, "script" | "isVideoPage"> {
  clock: Clock;
  store: WordsStore;
  css: string;
  theme(): OverlayState["theme"];
  lookInDictionary: LookInDictionary;
  askAi: AskAi;
  onSettings(settings: EnglishSettings): void;
}

interface TabEntry {
  tab: WatchedTab;
  /** Made at the first lookup. */
  lookups: LookupQueue | null;
}

/** A CLI that hangs must not hold up the next word. */
const AI_LIMIT_MS = 45_000;
const TOO_LONG = "The AI took too long to answer.";
const NO_ANSWER = "The AI did not answer.";
const MAX_SHOWN_VIDEOS = 60;
const MAX_SHOWN_WORDS = 600;
const MAX_CONTEXT_LINES = 6;

export function createEnglishHost(parts: EnglishHostParts) {
  const { clock, store, css, lookInDictionary } = parts;
  const tabs = new Map<WebView, TabEntry>();
  const state = (): OverlayState => ({
    settings: store.settings(),
    history: newest(store.history()),
    theme: parts.theme(),
    dateLocale: dateLocale(process.env),
  });

  function tellAll(news: ToOverlay): void {
    for (const { tab } of tabs.values()) tab.send(news);
  }
  const tellState = () => tellAll({ type: "state", state: state() });

  function endSession(entry: TabEntry): void {
    entry.lookups?.close();
    entry.lookups = null;
  }

  /** Rejects when the time is up, whatever the agent makes of being stopped. */
  async function askInTime(prompt: string, stop: AbortSignal): Promise<string> {
    const limit = new AbortController();
    const asked = parts.askAi(prompt, AbortSignal.any([stop, limit.signal]));
    const reply = await within(clock, AI_LIMIT_MS, asked, null);
    if (reply !== null) return reply;
    limit.abort();
    throw new Error(TOO_LONG);
  }

  function add(view: WebView): TabEntry {
    const tab = new WatchedTab({
      ...parts,
      view,
      isWanted: () => store.settings().enabled,
      config: () => ({ css, state: state() }),
      heard: (message) => void hear(entry, message),
      left: () => endSession(entry),
    });
    const entry: TabEntry = { tab, lookups: null };
    tabs.set(view, entry);
    return entry;
  }

  async function hear(entry: TabEntry, message: Partial<FromOverlay>): Promise<void> {
    switch (message.type) {
      case "lookup":
        return store.settings().enabled ? lookUp(entry, message) : undefined;
      case "remove":
        if (store.remove(videoKey(message.videoId), clean(message.word, 80))) tellState();
        return;
      case "restore": {
        const saved = message.entry;
        if (holdsPhrase(clean(saved?.line, 300), clean(saved?.word, 80)) && store.save(saved, message.title!))
          tellState();
        return;
      }
      case "settings":
        if (typeof message.enabled === "boolean") setSettings({ enabled: message.enabled });
    }
  }

  async function lookUp(entry: TabEntry, asked: Partial<FromOverlay & { type: "lookup" }>): Promise<void> {
    const requestId = numberOf(asked.requestId);
    const word = clean(asked.word, 80);
    const line = clean(asked.line, 300);
    const videoId = videoKey(asked.videoId);
    if (!requestId || !videoId || !findWords(line, word)) return;
    const { tab } = entry;
    const known = store.find(videoId, word, line);
    if (known?.ai) return tab.send({ type: "meaning", requestId, entry: known });

    const place = { line, videoId, start: Math.max(0, numberOf(asked.start)) };
    const context = listOf(asked.context)
      .slice(0, MAX_CONTEXT_LINES)
      .map((other) => clean(other, 300));
    const save = (found: object): WordEntry | null => {
      if (!store.settings().enabled) return null;
      const saved = store.save({ ...found, ...place }, clean(asked.title, 160));
      if (saved) tellState();
      return saved;
    };
    entry.lookups ??= new LookupQueue(askInTime);
    const [dictionary, meaning] = [
      lookInDictionary(word)
        .then(senseFrom, () => null)
        .then((dict) => {
          tab.send({ type: "dictionary", requestId, dict });
          return dict;
        }),
      entry.lookups.lookUp({ word, line, context }),
    ];
    try {
      const found = await meaning;
      const saved = save({ ...found, ai: true, dict: await dictionary });
      if (saved) tab.send({ type: "meaning", requestId, entry: saved });
    } catch (error) {
      const dict = await dictionary;
      const saved = dict && save({ ...dict, word, ai: false, dict });
      if (error instanceof Replaced) return;
      const text = clean(error instanceof Error ? error.message : error, 160) || NO_ANSWER;
      tab.send({ type: "lookup-failed", requestId, text, entry: saved });
    }
  }

  function setSettings(next: Partial<EnglishSettings>): EnglishSettings {
    const before = store.settings().enabled;
    const settings = store.setEnabled(typeof next.enabled === "boolean" ? next.enabled : undefined);
    if (settings.enabled === before) tellState();
    else
      for (const entry of tabs.values()) {
        if (!settings.enabled) endSession(entry);
        entry.tab.follow();
      }
    parts.onSettings(settings);
    return settings;
  }

  return {
    /** A web tab may show another page. */
    tabChanged(view: WebView): void {
      (tabs.get(view) ?? add(view)).tab.follow();
    },
    tabClosed(view: WebView): void {
      const entry = tabs.get(view);
      if (!entry) return;
      endSession(entry);
      entry.tab.release();
      tabs.delete(view);
    },
    settings: store.settings,
    setSettings,
    themeChanged: tellState,
    /** Stops what the AI does for any tab. The overlays stay. */
    closeAll(): void {
      for (const entry of tabs.values()) endSession(entry);
    },
  };
}

/** What an overlay is given of a long history. */
function newest(history: WordGroup[]): WordGroup[] {
  const shown: WordGroup[] = [];
  let room = MAX_SHOWN_WORDS;
  for (const group of history.slice(0, MAX_SHOWN_VIDEOS)) {
    if (room <= 0) break;
    shown.push({ ...group, words: group.words.slice(0, room) });
    room -= group.words.length;
  }
  return shown;
}
