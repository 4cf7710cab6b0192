/**
 * English learning on a video page: pause, click a word of what was just said, and see what it means. It runs inside the
 * page of another site, in a world of its own, and has nothing of the app but what `install` is given.
 */
import type {
  FromOverlay,
  OverlayConfig,
  ToOverlay,
  WordEntry,
} from "../../../common/contract/records/english.ts";
import type { CaptionLine } from "../../../common/rules/videos/caption-lines.ts";
import { SELECTORS, videoTitle } from "../../../common/rules/videos/video-page.ts";
import { wordKey } from "../../../common/rules/videos/words.ts";
import { h } from "../../design/elements.ts";
import { createCaptions } from "./captions.ts";
import { type Card, type Model, savedFor } from "./model.ts";
import { button, icon, pressable } from "./nodes.ts";
import { type Actions, linesPanel, wordCard, wordsPanel } from "./panels.ts";

const LOOK_MS = 250;
const MOST_PASSED_MS = 1000;
const TOAST_MS = 7000;
const GIVE_UP_MS = 60_000;
const MAX_CONTEXT_LINES = 6;
/**
 * In seconds. A video that is paused before this point was never started by the browser, so the user hasn't
 * paused it.
 */
const BEGINNING = 0.5;
const MOVED = 0.5;
const BEFORE_LINE = 0.4;
/**
 * These events stay in the overlay. On the page they would also pause the video, or work the site's own keys.
 */
const FENCED = [
  "keydown",
  "keyup",
  "keypress",
  "click",
  "dblclick",
  "mousedown",
  "mouseup",
  "pointerdown",
  "pointerup",
  "wheel",
  "contextmenu",
];

export function install({ css, state }: OverlayConfig, tell: (message: string) => void) {
  const model: Model = {
    ...state,
    view: "",
    lines: [],
    pausedAt: 0,
    card: null,
    videoId: "",
    isPaused: false,
    hasNoCaptions: false,
  };
  const captions = createCaptions();
  const host = document.createElement("tamsel-english");
  const shadow = host.attachShadow({ mode: "closed" });
  const content = h("div", { class: "el-content" });
  const root = h("div", { class: "el-root", keydown: onKey }, content);
  const sizes = new ResizeObserver(() => fit());
  let player: HTMLElement | null = null;
  let requests = 0;
  let lastLook = 0;
  /**
   * The time at which the last video stood when another took its place. The player still reports it for a
   * moment.
   */
  let leftAt = -1;
  let isWelcomed = false;
  let toast: HTMLElement | null = null;
  let toastTimer = 0;
  let drawnView = "";
  /** A button that is replaced between the press and the release would never be clicked. */
  let isPressed = false;

  const send = (message: FromOverlay) => tell(JSON.stringify(message));
  const videoOf = (from: HTMLElement | null) =>
    from?.querySelector("video") ?? document.querySelector<HTMLVideoElement>(SELECTORS.video);

  // ------------------------------------------------------------------------------------ following the video

  function look(): void {
    const { pathname, search } = location;
    const videoId = (pathname === "/watch" && new URLSearchParams(search).get("v")?.slice(0, 40)) || "";
    if (videoId !== model.videoId) changeVideo(videoId);
    const found = document.querySelector<HTMLElement>(SELECTORS.player);
    const video = videoOf(found);
    if (!videoId || !found || !video) return;
    mount();
    const now = performance.now();
    const passedMs = lastLook ? Math.min(now - lastLook, MOST_PASSED_MS) : 0;
    lastLook = now;

    const wasPaused = model.isPaused;
    model.isPaused = video.paused && !video.ended;
    if (!model.isPaused && isAtLines()) show("");
    if (found.classList.contains(SELECTORS.adShowing)) {
      captions.adShown();
      return;
    }
    captions.look({ player: found, video, passedMs });
    model.hasNoCaptions = captions.areMissing();

    const { currentTime } = video;
    if (currentTime === leftAt) model.isPaused = false;
    else if (!model.isPaused) welcome();
    if (!model.isPaused || video.seeking) return;
    const recent = captions.recent(currentTime);
    if (!wasPaused) {
      if (currentTime > BEGINNING || recent.length > 0) showLines(currentTime);
    } else if (model.view === "lines") {
      // After a jump the captions come a moment later than the picture.
      const isNew = recent.length !== model.lines.length || recent.some(isOtherLine);
      if (isNew || Math.abs(currentTime - model.pausedAt) > MOVED) showLines(currentTime);
    }
  }

  const isOtherLine = ({ text }: CaptionLine, at: number) => text !== model.lines[at]?.text;

  function changeVideo(videoId: string): void {
    captions.newVideo();
    leftAt = (model.videoId && videoOf(player)?.currentTime) || -1;
    Object.assign(model, { videoId, card: null, lines: [], isPaused: false, hasNoCaptions: false });
    show("");
  }

  const isAtLines = () => model.view === "lines" || (model.view === "card" && model.card?.from === "lines");

  function showLines(time: number): void {
    // The welcome is no longer needed, and a small player has no room for both. A toast with an Undo button
    // stays.
    if (!toast?.querySelector("button")) closeToast();
    model.lines = captions.recent(time);
    model.pausedAt = time;
    show(model.view === "" || isAtLines() ? "lines" : model.view);
  }

  function welcome(): void {
    if (isWelcomed) return;
    isWelcomed = true;
    showToast("English learning is on. Pause the video, then click any word.");
  }

  // ------------------------------------------------------------------------------------------------- words

  function lookUp(word: string, line: string, start: number, context: string[]): void {
    const requestId = ++requests;
    const { videoId } = model;
    model.card = {
      requestId,
      status: "loading",
      from: "lines",
      word,
      line,
      start,
      context,
      videoId,
      entry: null,
      dict: undefined,
      error: "",
    };
    show("card");
    send({
      type: "lookup",
      requestId,
      word,
      line,
      start,
      videoId,
      title: videoTitle(document.title),
      context: context.slice(0, MAX_CONTEXT_LINES),
    });
    setTimeout(() => {
      const { card } = model;
      if (card?.requestId === requestId && card.status === "loading")
        answer(requestId, { status: "failed", error: "The AI took too long to answer." });
    }, GIVE_UP_MS);
  }

  /** An answer to an earlier click changes nothing. */
  function answer(requestId: number, change: Partial<Card>): void {
    if (!model.card || model.card.requestId !== requestId) return;
    Object.assign(model.card, change);
    draw();
  }

  function openSaved(entry: WordEntry, more: Pick<Card, "from" | "start" | "context">): void {
    const { word, line, videoId, dict } = entry;
    model.card = { requestId: 0, status: "ready", word, line, videoId, entry, dict, error: "", ...more };
    show("card");
  }

  const actions: Actions = {
    close: () => show(""),
    show,
    choose(word, line, start) {
      const context = model.lines.map(({ text }) => text);
      const saved = savedFor(model, word, line);
      if (saved?.line === line && saved.ai) openSaved(saved, { from: "lines", start, context });
      else lookUp(word, line, start, context);
    },
    tryAgain: ({ word, line, start, context }) =>
      lookUp(word, line, start, context.length > 0 ? context : [line]),
    hearAgain(start) {
      const video = videoOf(player);
      if (!video) return;
      video.currentTime = Math.max(0, start - BEFORE_LINE);
      show("");
      video.play().catch(() => {});
    },
    openSaved: (entry) => openSaved(entry, { from: "words", start: entry.start, context: [] }),
    openVideo({ videoId, start }) {
      location.href = `/watch?v=${encodeURIComponent(videoId)}&t=${Math.floor(start)}s`;
    },
    remove(entry, group) {
      const { videoId, word } = entry;
      send({ type: "remove", videoId, word });
      const stays = (other: WordEntry) => other.videoId !== videoId || wordKey(other.word) !== wordKey(word);
      model.history = model.history
        .map((each) => ({ ...each, words: each.words.filter(stays) }))
        .filter(({ words }) => words.length > 0);
      showToast(`Removed \u201c${word}\u201d.`, () => send({ type: "restore", entry, title: group.title }));
    },
    turnOff() {
      send({ type: "settings", enabled: false });
      teardown();
    },
  };

  // ----------------------------------------------------------------------------------------------- drawing

  function show(view: Model["view"]): void {
    model.view = view;
    draw();
  }

  function draw(): void {
    if (isPressed) return;
    const focused = shadow.activeElement as HTMLElement | null;
    const before = root.querySelector(".el-panel");
    const { view, card } = model;
    let panel: HTMLElement | null = null;
    if (view === "lines") panel = linesPanel(model, actions);
    if (view === "words") panel = wordsPanel(model, actions);
    if (view === "card" && card) panel = wordCard(model, card, actions);
    panel?.classList.toggle("is-new", view !== drawnView);
    content.classList.toggle("has-panel", panel !== null);
    content.replaceChildren(...(model.videoId ? [chip(panel !== null), panel ?? ""] : []));
    if (before && view === drawnView) panel?.scrollTo(0, before.scrollTop);
    drawnView = view;
    keepFocus(focused);
    mount();
  }

  /**
   * After a drawing, the focus goes to the button that has the name of the focused one, or else to the panel.
   */
  function keepFocus(focused: HTMLElement | null): void {
    if (!focused || focused.isConnected) return;
    const nameOf = (node: Element) => node.ariaLabel || node.textContent;
    const same = [...root.querySelectorAll("button")].find((node) => nameOf(node) === nameOf(focused));
    (same ?? root.querySelector<HTMLElement>(".el-panel"))?.focus({ preventScroll: true });
  }

  function chip(isOpen: boolean): HTMLElement {
    const saved = model.history.find(({ videoId }) => videoId === model.videoId)?.words.length ?? 0;
    const label = isOpen ? "Close English learning" : "English learning: your words";
    const title = isOpen ? label : "Pause the video, then click a word to see its meaning";
    return pressable(
      () => show(isOpen ? "" : "words"),
      { class: "el-chip", "aria-label": label, "aria-expanded": String(isOpen), title },
      icon("note"),
      "English",
      h("span", { class: "el-chip-count" }, saved > 0 && String(saved)),
    );
  }

  function showToast(text: string, undo?: () => void): void {
    clearTimeout(toastTimer);
    toastTimer = window.setTimeout(closeToast, TOAST_MS);
    const act = () => {
      undo?.();
      closeToast();
    };
    toast?.remove();
    toast = h("div", { class: "el-toast", role: "status" }, text, undo && button("Undo", act, "plain"));
    root.append(toast);
    draw();
  }

  function closeToast(): void {
    clearTimeout(toastTimer);
    toast?.remove();
    toast = null;
  }

  /** The site may build its player anew at any time. */
  function mount(): void {
    const found = document.querySelector<HTMLElement>(SELECTORS.player);
    if (!found) return;
    if (host.parentElement !== found) found.append(host);
    if (player !== found) {
      sizes.disconnect();
      sizes.observe(found);
      player = found;
    }
    fit();
  }

  function fit(): void {
    if (!player) return;
    const { width, height } = player.getBoundingClientRect();
    const has = (cls: string) => player!.classList.contains(cls);
    const isLarge = has(SELECTORS.fullscreen) || width >= 1100;
    host.classList.toggle("is-autohide", has(SELECTORS.autohide) && model.view === "");
    host.classList.toggle("is-small", width < 560 || height < 420);
    host.classList.toggle("is-large", isLarge);
    const scale = isLarge ? Math.min(Math.max(width / 1280, 1), 1.6).toFixed(3) : "1";
    host.style.setProperty("--el-scale", scale);
  }

  function onKey(event: KeyboardEvent): void {
    if (event.key !== "Escape" || model.view === "") return;
    const from = model.view === "card" && model.card?.from;
    show(from && (from === "words" || model.lines.length > 0) ? from : "");
  }

  // ------------------------------------------------------------------------------------------ its beginning and end

  function applyTheme(): void {
    host.setAttribute("data-agent-theme", model.theme);
  }

  function teardown(): void {
    clearInterval(timer);
    clearTimeout(toastTimer);
    sizes.disconnect();
    host.remove();
  }

  function receive(news: ToOverlay): void {
    if (news.type === "teardown") teardown();
    else if (news.type === "state") {
      Object.assign(model, news.state);
      applyTheme();
      draw();
    } else if (news.type === "dictionary") {
      if (model.card?.dict === undefined) answer(news.requestId, { dict: news.dict });
    } else if (news.type === "meaning")
      answer(news.requestId, {
        status: "ready",
        entry: news.entry,
        dict: model.card?.dict === undefined ? news.entry.dict : model.card.dict,
      });
    else {
      const entry = news.entry ?? model.card?.entry ?? null;
      answer(news.requestId, { status: "failed", error: news.text, entry });
    }
  }

  const sheet = new CSSStyleSheet();
  sheet.replaceSync(css);
  shadow.adoptedStyleSheets = [sheet];
  shadow.append(root);
  root.addEventListener("pointerdown", () => {
    isPressed = true;
    const release = () => {
      isPressed = false;
      // Drawn in the next task, because the click comes right after this event and still needs its button.
      setTimeout(draw);
    };
    for (const type of ["pointerup", "pointercancel"])
      window.addEventListener(type, release, { capture: true, once: true });
  });
  for (const type of FENCED) host.addEventListener(type, (event) => event.stopPropagation());
  applyTheme();
  const timer = window.setInterval(look, LOOK_MS);
  look();
  return { receive };
}
