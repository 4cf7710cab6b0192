/** One chat as it is read on a phone. An answer stands as it is; whatever led to it is folded into "Activity". */
import type { PhoneChat, PhoneMessage, PhoneState } from "../../common/contract/records/remote.ts";
import { writeClipboard } from "../design/copy-button.ts";
import { h, setText } from "../design/elements.ts";
import { matchChildren } from "./keyed-children.ts";
import { modelLabel } from "./names.ts";

/** A reader who is at most this many pixels from the end is kept at the end when new text comes. */
const NEAR_END = 100;
const SURELY_CUT = 6000;
const OVERLAP = 500;

interface Step {
  key: string;
  text: string;
}

type Block = { key: string } & (
  | { kind: "said"; by: "user" | "reviewer" | "agent"; who: string; text: string }
  | { kind: "activity"; steps: Step[] }
  | { kind: "note"; title: string; text: string }
  | { kind: "live"; activity: string; text: string }
);

export interface ConversationActions {
  toast(text: string): void;
  followUp(review: string): void;
}

export function createConversation(place: HTMLElement, actions: ConversationActions) {
  const show = (blocks: Block[]) =>
    matchChildren(place, blocks, {
      keyOf: ({ key }) => key,
      make: (block) => makeBlock(block, actions),
      update: updateBlock,
    });

  return {
    note: (title: string, text = "") => show([{ key: `note:${title}`, kind: "note", title, text }]),
    draw(state: PhoneState, chat: PhoneChat, isRunning: boolean): void {
      const followsEnd = place.scrollHeight - place.scrollTop - place.clientHeight < NEAR_END;
      const list = [...historyNote(chat), ...grouped(chat.messages, modelLabel(state, chat.coderChoiceId))];
      if (list.length === 0 && !isRunning) list.push(EMPTY);
      if (isRunning) {
        const { activity = "", text: newest = "" } = state.live ?? {};
        const before = place.querySelector(".phone-live > .phone-message__text")?.textContent ?? "";
        const text = continued(before, newest);
        list.push({ key: "live", kind: "live", activity: activity || "Agent is working on your Mac", text });
      }
      show(list);
      if (followsEnd) place.scrollTop = place.scrollHeight;
    },
  };
}

/**
 * Of a long answer only the end is sent. It is joined to the text that already stands on the page, which
 * would otherwise slide away under a reader.
 */
function continued(before: string, newest: string): string {
  const isCut = newest.length > SURELY_CUT;
  const place = isCut ? before.lastIndexOf(newest.slice(0, OVERLAP)) : -1;
  return place >= 0 ? before.slice(0, place) + newest : newest;
}

const EMPTY: Block = {
  key: "empty",
  kind: "note",
  title: "What should this agent work on?",
  text: "Send a message to start a turn on your Mac.",
};

function historyNote({ historyLimited }: PhoneChat): Block[] {
  const text = "Showing recent messages. Open Tamsel on your Mac for the full history.";
  return historyLimited ? [{ key: "history", kind: "note", title: "", text }] : [];
}

/**
 * Steps that follow one another become one fold. Its key is that of its first step, so it stays open or
 * closed while more steps come.
 */
function grouped(messages: PhoneMessage[], agent: string): Block[] {
  const blocks: Block[] = [];
  for (const [index, { id, role, kind, text }] of messages.entries()) {
    // Closing rows and the like have no text, and aren't shown.
    if (!text.trim()) continue;
    const key = id ?? String(index);
    const last = blocks.at(-1);
    if (role === "user") blocks.push({ key, kind: "said", by: "user", who: "You", text });
    else if (kind === "review") blocks.push({ key, kind: "said", by: "reviewer", who: "Peer review", text });
    else if (kind === "text" || kind === "error")
      blocks.push({ key, kind: "said", by: "agent", who: agent, text });
    else if (last?.kind === "activity") last.steps.push({ key, text });
    else blocks.push({ key: `activity:${key}`, kind: "activity", steps: [{ key, text }] });
  }
  return blocks;
}

function makeBlock(block: Block, { toast, followUp }: ConversationActions): HTMLElement {
  if (block.kind === "note")
    return h("div", { class: "phone-note" }, block.title && h("h2", {}, block.title), h("p", {}, block.text));
  if (block.kind === "live")
    return h(
      "div",
      { class: "phone-message phone-live" },
      h(
        "p",
        { class: "phone-live__activity", role: "status" },
        h("span", { class: "t-dot t-dot--live" }),
        h("span"),
      ),
      h("p", { class: "phone-message__text" }),
    );
  if (block.kind === "activity") return h("details", { class: "phone-activity" }, h("summary"), h("ol"));

  const text = h("p", { class: "phone-message__text" });
  const copy = async () =>
    toast(
      (await writeClipboard(text.textContent))
        ? "Copied."
        : "Copy failed. Select the text and copy it manually.",
    );
  const button = (label: string, click: () => void, name = label) =>
    h("button", { type: "button", class: "t-btn t-btn--plain", "aria-label": name, click }, label);
  const isReview = block.by === "reviewer";
  return h(
    "article",
    { class: `phone-message${block.by === "user" ? " phone-message--own" : ""}` },
    h(
      "header",
      {},
      h("span", { class: "phone-message__who" }),
      block.by !== "user" && button("Copy", copy, isReview ? "Copy review" : "Copy answer"),
      isReview && button("Use as follow-up", () => followUp(text.textContent)),
    ),
    text,
  );
}

function updateBlock(element: HTMLElement, block: Block): void {
  if (block.kind === "live") {
    setText(element.querySelector(".phone-live__activity > :last-child"), block.activity);
    setText(element.querySelector(".phone-message__text"), block.text);
  }
  if (block.kind === "said") {
    setText(element.querySelector(".phone-message__who"), block.who);
    setText(element.querySelector(".phone-message__text"), block.text);
  }
  if (block.kind === "activity") {
    const { length } = block.steps;
    setText(element.querySelector("summary"), length === 1 ? "Activity" : `Activity · ${length} steps`);
    matchChildren(element.querySelector("ol")!, block.steps, {
      keyOf: ({ key }) => key,
      make: () => h("li"),
      update: (line, { text }) => setText(line, text),
    });
  }
}
