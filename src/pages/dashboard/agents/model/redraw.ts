/**
 * Code that changes the view's state never draws. It asks for a redraw here. All requests of a frame are
 * drawn together, so a burst of events costs one drawing, and files that change state need not know those
 * that draw.
 */

/** What was asked since the last frame. */
export interface Asked {
  all: boolean;
  topics: Set<Topic>;
  chats: Map<string, Set<ChatPart>>;
}

/** A feature whose changes concern nobody else declares a symbol for them. */
export type Topic = "lists" | "composer" | symbol;

export type ChatPart = "whole" | "changed" | "words" | "working-line";

/** How long `soon` waits: longer than a quick agent needs for its first word. */
const SOON_MS = 100;

const nothing = (): Asked => ({ all: false, topics: new Set(), chats: new Map() });

function createRedraw() {
  let asked = nothing();
  let frame = 0;
  let isPressed = false;
  /** What was asked of `soon`, and no other request has drawn since. */
  let later = nothing();
  let timer = 0;
  let draw = (_asked: Asked) => {};

  function waitForFrame(): void {
    frame ||= requestAnimationFrame(now);
  }

  function ask(topic: Topic): void {
    asked.topics.add(topic);
    waitForFrame();
  }

  function waitABit(): void {
    if (timer) return;
    timer = window.setTimeout(() => {
      const due = later;
      later = nothing();
      timer = 0;
      for (const topic of due.topics) ask(topic);
      for (const [chatId, parts] of due.chats) for (const part of parts) askOfChat(chatId, part);
    }, SOON_MS);
  }

  function askAll(): void {
    asked.all = true;
    waitForFrame();
  }

  function askOfChat(chatId: string | null, part: ChatPart): void {
    if (!chatId) return;
    asked.chats.set(chatId, (asked.chats.get(chatId) ?? new Set<ChatPart>()).add(part));
    waitForFrame();
  }

  function now(): void {
    if (!frame) return;
    cancelAnimationFrame(frame);
    frame = 0;
    if (isPressed) {
      waitForFrame();
      return;
    }
    // What is asked while drawing belongs to the next frame.
    const due = asked;
    asked = nothing();
    if (due.all) later = nothing();
    for (const topic of due.topics) later.topics.delete(topic);
    for (const [chatId, parts] of due.chats) if (parts.has("changed")) later.chats.delete(chatId);
    draw(due);
  }

  return {
    /** Everything, after a change of projects or of the chat on screen. */
    all: askAll,
    /** Both lists of the sidebar, the bar over the chat and the busy dot. */
    lists: () => ask("lists"),
    /** The queue, the pickers, the placeholder and the send button of every pane. */
    composer: () => ask("composer"),
    /** The parts that follow a topic of their own. */
    topic: ask,
    /** A chat's whole conversation. Nothing is drawn if no pane shows the chat. */
    chat: (chatId: string | null) => askOfChat(chatId, "whole"),
    /** Draws a chat anew, keeping every turn whose messages did not change. */
    chatLive: (chatId: string | null) => askOfChat(chatId, "changed"),
    /** The streamed words and thinking of its running turn. */
    words: (chatId: string | null) => askOfChat(chatId, "words"),
    workingLine: (chatId: string | null) => askOfChat(chatId, "working-line"),
    /**
     * The same requests, drawn a moment later. They are for changes that come while a message is on its way
     * to its agent: drawn at once, they would hold up the answer's first word.
     */
    soon: {
      lists() {
        later.topics.add("lists");
        waitABit();
      },
      chatLive(chatId: string) {
        later.chats.set(chatId, new Set(["changed"]));
        waitABit();
      },
    },
    /**
     * Draws at once what was asked for, for a caller whose next line needs the result. While a mouse button
     * is down, it waits like every redraw.
     */
    now,
    /** From a press until its button is let go, nothing is drawn: what is pressed would move away. */
    hold(): void {
      isPressed = true;
    },
    letGo(): void {
      isPressed = false;
    },
    /**
     * Sets the function that draws. The start-up calls this, and so do tests that watch what is asked for.
     */
    answerWith(drawer: (asked: Asked) => void): void {
      draw = drawer;
    },
  };
}

export const redraw = createRedraw();
