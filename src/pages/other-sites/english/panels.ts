/** The overlay's three panels, drawn from its model. */
import type { WordEntry, WordGroup } from "../../../common/contract/records/english.ts";
import { clockText } from "../../../common/rules/clock-text.ts";
import { findWords, tokenize } from "../../../common/rules/videos/words.ts";
import { h } from "../../design/elements.ts";
import { aiAnswer, type Card, dayLabel, type Model, type Origin, savedFor } from "./model.ts";
import { button, icon, iconButton, pressable, spinner } from "./nodes.ts";

/** What a press on a panel does. */
export interface Actions {
  close(): void;
  show(view: Origin): void;
  /** Called with a word of the lines that was pressed. */
  choose(word: string, line: string, start: number): void;
  tryAgain(card: Card): void;
  hearAgain(start: number): void;
  openSaved(entry: WordEntry): void;
  openVideo(entry: WordEntry): void;
  remove(entry: WordEntry, group: WordGroup): void;
  turnOff(): void;
}

const filler = () => h("span", { class: "el-fill" });
const closeButton = ({ close }: Actions) => iconButton("x", "Close", close);

function panel(cls: string, label: string, ...children: (Node | null | false)[]): HTMLElement {
  return h(
    "section",
    { class: `el-panel ${cls}`, role: "dialog", "aria-label": label, tabindex: -1 },
    ...children,
  );
}

export function linesPanel(model: Model, act: Actions): HTMLElement {
  const { lines, pausedAt, hasNoCaptions } = model;
  const top = h(
    "div",
    { class: "el-context" },
    icon("pause", 12),
    `Paused at ${clockText(pausedAt)}`,
    filler(),
    closeButton(act),
  );
  const nothing = hasNoCaptions
    ? "This video has no captions, so there are no words to show."
    : "No captions in the last few seconds. Play a little and pause again.";
  if (lines.length === 0)
    return panel("el-lines-panel", "Words from the video", top, h("p", { class: "el-empty-line" }, nothing));

  const wordOf = (word: string, line: string, start: number) => {
    const isKnown = savedFor(model, word, line) !== undefined;
    const props = { class: isKnown ? "el-w is-looked" : "el-w" };
    const title = isKnown ? "Looked up before: see it again" : null;
    return pressable(() => act.choose(word, line, start), { ...props, title }, word);
  };
  const paragraphs = lines.map(({ text, start }) =>
    h(
      "p",
      { class: "el-line" },
      ...tokenize(text).map((part) => (part.word ? wordOf(part.text, text, start) : part.text)),
    ),
  );
  return panel(
    "el-lines-panel",
    "Words from the video",
    top,
    h("div", { class: "el-lines" }, ...paragraphs),
    h("p", { class: "el-hint" }, "Click a word to see what it means."),
  );
}

export function wordCard({ videoId }: Model, card: Card, act: Actions): HTMLElement {
  const { dict, entry, line, start, status, from } = card;
  const answer = aiAnswer(card);
  const shown = dict ?? answer;
  const word = shown?.word ?? card.word;
  const isHere = card.videoId === videoId;
  const time = clockText(start);
  const failure = (text: string) => (card.error ? `${text} ${card.error}` : text);
  const again = (look: "primary" | "plain") => button("Try again", () => act.tryAgain(card), look, "retry");

  const top = h(
    "div",
    { class: "el-context" },
    iconButton("chevron-left", from === "words" ? "Back to your words" : "Back to the lines", () =>
      act.show(from),
    ),
    filler(),
    h("span", { class: "el-context-time" }, time),
    isHere && iconButton("undo", `Hear it again from ${time}`, () => act.hearAgain(start)),
    closeButton(act),
  );
  const title = h(
    "h2",
    { class: "el-word" },
    word,
    shown?.type && h("span", { class: "el-type" }, shown.type),
  );
  const found = (answer && findWords(line, answer.word)) ?? findWords(line, card.word);
  const quote =
    line !== "" &&
    h(
      "blockquote",
      { class: "el-quote" },
      ...(found
        ? [`\u201c${found.before}`, h("mark", {}, found.found), `${found.after}\u201d`]
        : [`\u201c${line}\u201d`]),
    );
  const saved =
    entry &&
    h(
      "div",
      { class: "el-saved" },
      icon("check", 12),
      h("span", { class: "el-saved-text" }, from === "words" ? "In your words" : "Saved to your words"),
      !isHere && button(`Open the video at ${time}`, () => act.openVideo(entry), "plain", "play"),
    );

  if (!dict) {
    const meaning: (Node | null | false)[] = {
      loading: () => [
        statusLine(spinner(), "Looking up the meaning\u2026"),
        h(
          "div",
          { class: "el-skeleton", "aria-hidden": "true" },
          ...[0, 1, 2].map(() => h("i", { class: "t-skeleton" })),
        ),
        quote,
      ],
      failed: () => [
        alertLine("is-warn", failure("Couldn\u2019t get the meaning.")),
        quote,
        h("div", { class: "el-actions" }, again("primary")),
      ],
      ready: () => [
        h("p", { class: "el-meaning" }, (answer ?? entry)?.meaning),
        quote,
        exampleOf(answer?.example),
        saved,
      ],
    }[status]();
    return panel("el-card", `Meaning of ${word}`, top, title, ...meaning);
  }

  const inLine = {
    loading: () => [statusLine(spinner(), "Checking this line\u2026", "is-quiet")],
    failed: () => [
      h(
        "div",
        { class: "el-line-failed" },
        alertLine("is-quiet", failure("Couldn\u2019t check this line.")),
        again("plain"),
      ),
    ],
    ready: () =>
      answer && [
        answer.word.toLowerCase() !== word.toLowerCase() &&
          h("p", { class: "el-named" }, [answer.word, answer.type].filter(Boolean).join(", ")),
        h("p", { class: "el-line-meaning" }, answer.meaning),
        exampleOf(answer.example),
      ],
  }[status]();
  return panel(
    "el-card",
    `Meaning of ${word}`,
    top,
    title,
    h("p", { class: "el-meaning" }, dict.meaning),
    quote,
    inLine &&
      h("div", { class: "el-section" }, h("h3", { class: "el-section-head" }, "In this line"), ...inLine),
    saved,
  );
}

const statusLine = (image: Node, text: string, cls = "") =>
  h("div", { class: `el-status-line ${cls}`.trim(), role: "status" }, image, text);

const alertLine = (cls: string, text: string) =>
  h("div", { class: `el-status-line ${cls}`, role: "alert" }, icon("info"), h("span", {}, text));

const exampleOf = (example = "") =>
  example !== "" && h("p", { class: "el-example" }, h("span", {}, "Example"), example);

export function wordsPanel(model: Model, act: Actions): HTMLElement {
  const { history, lines, isPaused, videoId, dateLocale } = model;
  const head = h(
    "div",
    { class: "el-head" },
    isPaused && lines.length > 0 && iconButton("chevron-left", "Back to the lines", () => act.show("lines")),
    h("h2", {}, "Your words"),
    filler(),
    closeButton(act),
  );
  const empty = h(
    "p",
    { class: "el-empty" },
    h("b", {}, "No words yet"),
    "Pause the video and click any word to see what it means. Every word you look up is kept here, with its video.",
  );
  const row = (entry: WordEntry, group: WordGroup) =>
    h(
      "div",
      { class: "el-row" },
      pressable(
        () => act.openSaved(entry),
        { class: "el-row-main" },
        h("b", {}, entry.word),
        h("span", { class: "el-row-meaning" }, entry.meaning),
        h("span", { class: "el-row-time" }, clockText(entry.start)),
      ),
      iconButton("trash", `Remove ${entry.word}`, () => act.remove(entry, group), "el-row-remove"),
    );
  const videos = history.map((group) => {
    const title = group.title || "Untitled video";
    return h(
      "section",
      { class: "el-video" },
      h(
        "div",
        { class: "el-video-head" },
        h("h3", { class: "el-video-title", title }, title),
        h(
          "span",
          { class: "el-video-meta" },
          group.videoId === videoId ? "This video" : dayLabel(group.at, dateLocale),
        ),
      ),
      ...group.words.map((entry) => row(entry, group)),
    );
  });
  return panel(
    "el-words-panel",
    "Your words",
    head,
    videos.length > 0 ? h("div", { class: "el-videos" }, ...videos) : empty,
    h("div", { class: "el-buttons" }, button("Turn off English learning", act.turnOff, "plain")),
  );
}
