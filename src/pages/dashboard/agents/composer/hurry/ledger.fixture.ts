/** Knows for which chat the user meant each word and each file, and tells what is wrong with where they stand. */
import type { ScriptedBridge } from "../../../../../../test/pages/agents/bridge.ts";
import { draftOf, readComposer, unmadeChatIn } from "../../model/chats/message-box.ts";
import { correctionOf } from "../../model/chats/unsent-corrections.ts";
import { focusedPane, paneForChat } from "../../model/panes.ts";
import { state } from "../../model/state.ts";
import { queueFor } from "../../model/work/send-state.ts";
import type { Draft } from "../../model/work/unsent.ts";

type Kind = "word" | "log" | "shot" | "note";

interface Item {
  name: string;
  kind: Kind;
  /** A chat's id, or what stands for one that the user can't see yet. */
  place: string;
  /** Whether Enter was pressed on it. Undefined once either may be true. */
  isSent?: boolean;
  /** The user has taken it out of the box again. */
  isOut: boolean;
  /** It may stay behind, which the app tells. */
  mayStayBehind: boolean;
  /** It was cut out of another box, where undo brings it back. */
  isMoved?: boolean;
}

interface Standing {
  where: "message" | "queue" | "box";
  chatId: string;
  names: string[];
}

export const NAMES = /(?:word|log|shot|note)\d+/g;
/** When one of these fails, the words on which Enter was pressed are back in the box. */
const GIVES_BACK = ["chatApproval", "chatCreate", "prepareAgent", "savePastedText"];
const MAKES_CHATS = ["chatCreate", "prepareAgent"];
/** Stands for a new chat that was deleted before the user wrote there. */
const UNSEEN = "unseen";

export class Ledger {
  readonly #items: Item[] = [];
  readonly #bridge: ScriptedBridge;
  readonly #projects: readonly string[];
  /** The operations that have failed so far. */
  readonly #failed: readonly string[];
  /** The chats that were there at the start. */
  readonly #old: ReadonlySet<string>;
  /** Those and the new ones that the user has seen. */
  readonly #seen: Set<string>;
  /** Stands for the new chat that the user has asked for, as long as they wait for it. */
  #awaited: string | null = null;
  #failedBefore = 0;
  #asked = 0;
  /** The chats that such names turned out to stand for. */
  readonly #made = new Map<string, string>();
  readonly #deleted = new Set<string>();

  constructor(bridge: ScriptedBridge, projects: readonly string[], failed: readonly string[]) {
    this.#bridge = bridge;
    this.#failed = failed;
    this.#projects = projects;
    this.#old = new Set(bridge.chats.keys());
    this.#seen = new Set(this.#old);
  }

  /** The chat for which the user is writing now. */
  here(): string {
    const { activeChatId, activeSpaceId } = state;
    const unmade = unmadeChatIn(activeSpaceId);
    if (this.#awaited && this.#failed.slice(this.#failedBefore).some((name) => MAKES_CHATS.includes(name)))
      this.#turnOutToBe(activeChatId ?? unmade);
    if (!activeChatId || (this.#awaited && this.#seen.has(activeChatId))) return this.#awaited ?? unmade;
    if (!this.#seen.has(activeChatId)) this.#turnOutToBe(activeChatId);
    this.#seen.add(activeChatId);
    return activeChatId;
  }

  /** What was meant for the new chat is now in this one. */
  #turnOutToBe(chatId: string): void {
    const awaited = this.#awaited ?? unmadeChatIn(state.activeSpaceId);
    for (const item of this.#items) if (item.place === awaited) item.place = chatId;
    this.#awaited = null;
  }

  get awaitsNewChat(): boolean {
    this.here();
    return this.#awaited !== null;
  }

  /** Whether words stand in the box on which Enter was pressed. */
  get isSending(): boolean {
    const shown = this.#shown();
    return this.#itemsHere().some(({ name, isSent }) => isSent && shown.includes(name));
  }

  /** Names a new word or file, which the user puts in now. */
  add(kind: Kind, place = this.here(), name = `${kind}${this.#items.length + 1}`): string {
    this.#items.push({ name, kind, place, isSent: false, isOut: false, mayStayBehind: false });
    return name;
  }

  knows(name: string): boolean {
    return this.#items.some((item) => item.name === name);
  }

  /** The item goes without Enter, or may. */
  leave(name: string, isSent?: boolean): void {
    for (const item of this.#items) if (item.name === name) item.isSent = isSent;
  }

  asksForNewChat(): void {
    const here = this.here();
    this.turnsAway();
    this.#awaited = `new chat ${++this.#asked}`;
    this.#failedBefore = this.#failed.length;
    // Without a chat on screen, the box is that of the new one already.
    if (here === unmadeChatIn(state.activeSpaceId))
      for (const item of this.#items) if (item.place === here) item.place = this.#awaited;
  }

  /** Also from a chat that isn't there yet. */
  turnsAway(): void {
    const shown = this.#shown();
    for (const item of this.#itemsHere()) {
      // For a chat that isn't there yet, also one that was sent with its second message.
      const isWaitedFor = item.isSent && !this.#awaited;
      if (isFile(item) && !isWaitedFor && !shown.includes(item.name)) item.mayStayBehind = true;
      // A project's first message stays in the box if the user goes before its chat is being made.
      else if (!state.activeChatId) item.isSent &&= undefined;
    }
    this.#awaited = null;
  }

  pressesEnter(): void {
    const here = this.#itemsHere();
    const shown = this.#shown();
    // While a new chat is on its way, the box still shows what is meant for the one before it.
    const inBox = (this.#awaited ? here : this.#items).filter(({ name }) => shown.includes(name));
    // A second Enter on the same words does nothing.
    if (!inBox.some((item) => !isFile(item) && item.isSent === false)) return;
    for (const item of [...inBox, ...here.filter(isFile)]) item.isSent = true;
    if (!state.activeChatId && !this.#awaited) this.asksForNewChat();
  }

  /** A long text that could not be saved is lost with its page. */
  reloads(): void {
    this.turnsAway();
    if (this.#failed.includes("savePastedText"))
      for (const item of this.#items) if (item.kind === "log") item.mayStayBehind = true;
  }

  /** A message with this text is corrected, and what was said after it goes. */
  takesOutAfter(text: string): void {
    for (const item of this.#itemsHere())
      if (item.isSent !== false && !text.includes(item.name)) item.mayStayBehind = true;
  }

  /** Messages that wait come back into the box. */
  takesBack(): void {
    for (const item of this.#itemsHere()) item.isSent &&= undefined;
  }

  /** For an act that takes something out of the box, or puts it back. Returns what is gone. */
  changesBox(act: () => void): string[] {
    const before = this.#shown();
    act();
    const after = this.#shown();
    const isGone = (name: string) => before.includes(name) && !after.includes(name);
    for (const item of this.#items) {
      if (isGone(item.name)) item.isOut = true;
      else if (after.includes(item.name) && item.isOut) Object.assign(item, { isOut: false, isSent: false });
    }
    return before.filter(isGone);
  }

  /** What was cut out comes into another box, or into the same one. */
  moves(names: readonly string[]): void {
    const here = this.here();
    for (const item of this.#items)
      if (names.includes(item.name) && item.place !== here)
        Object.assign(item, { place: here, isMoved: true });
  }

  areOut(names: readonly string[]): boolean {
    return this.#items.every(({ name, isOut }) => isOut || !names.includes(name));
  }

  deletes(chatId: string): void {
    this.#deleted.add(chatId);
    if (!this.#old.has(chatId)) this.#deleted.add(UNSEEN);
  }

  /** `reasons` are the words that the user has sent as a no. They need to stand nowhere else. */
  faults(reasons: readonly string[]): string[] {
    this.here();
    const all = this.#standings();
    const told = namesIn([...reasons, ...this.#corrections()].join(" "));
    return this.#items.flatMap((item) => {
      const found = all.flatMap((place) => place.names.flatMap((name) => (name === item.name ? place : [])));
      const where = found.map(({ where, chatId }) => `the ${where} of ${chatId}`).join(" and ");
      const fault = this.#faultOf(item, found, told);
      return fault ? `${item.name}, meant for ${item.place}, ${fault} ${where}`.trim() : [];
    });
  }

  #faultOf(item: Item, found: readonly Standing[], told: readonly string[]): string | undefined {
    const { name, place, isSent, isOut, isMoved, mayStayBehind } = item;
    const chatId = this.#chatOf(place, found);
    const isUnseen = !this.#seen.has(chatId) && !this.#bridge.chats.has(chatId);
    if (this.#deleted.has(isUnseen ? UNSEEN : chatId)) return undefined;
    const [only] = found;
    if (!only) {
      const isRefused = isFile(item) && this.#failed.includes("saveDroppedFile");
      // Where a chat was deleted, the view goes elsewhere by itself, and a file that is on its way stays behind. So does
      // what was to go to a new chat and came back.
      const isDeleted = this.#deleted.size > 0 && (isFile(item) || this.#isMixedUp());
      return isOut || isRefused || isDeleted || mayStayBehind || told.includes(name) ? undefined : "is lost";
    }
    if (isMoved) return undefined;
    if (isOut) return "was taken out, and stands in";
    if (found.length > 1) return "stands in";
    if (only.chatId !== chatId) return this.#isMixedUp() ? undefined : "went to";
    const isGivenBack = told.length > 0 || this.#failed.some((operation) => GIVES_BACK.includes(operation));
    if (only.where === "box") return isSent && !isGivenBack ? "was sent, and stays in" : undefined;
    return isSent === false && !isFile(item) ? "was not sent, and is in" : undefined;
  }

  /**
   * If one of several new chats can't be made, the user doesn't know which. And a long text that can't be saved comes
   * back into the box, where it can't be told from what is typed for a new chat.
   */
  #isMixedUp(): boolean {
    return this.#asked > 0 && this.#failed.some((operation) => GIVES_BACK.includes(operation));
  }

  /** What the user sees in the box. */
  #shown(): string[] {
    return namesIn(readComposer(focusedPane()));
  }

  #itemsHere(): Item[] {
    const here = this.here();
    return this.#items.filter(({ place, isOut }) => !isOut && place === here);
  }

  /** The real id for a place. That of a chat which the user didn't wait for is told by the first thing in it. */
  #chatOf(place: string, found: readonly Standing[]): string {
    const first = found[0]?.chatId;
    if (!first || this.#seen.has(place) || this.#old.has(first)) return this.#made.get(place) ?? place;
    const chatId = this.#made.get(place) ?? first;
    // A project's next chat may have been made more than once.
    if (!place.startsWith(unmadeChatIn(""))) this.#made.set(place, chatId);
    return chatId;
  }

  #standings(): Standing[] {
    const { chats } = this.#bridge;
    const given = [...this.#bridge.calls("chatSend"), ...this.#bridge.calls("chatJoin")];
    const told = new Map(given.map(([{ id, text }]) => [id, text]));
    const ids = [...new Set([...chats.keys(), ...this.#seen])];
    const unmade = this.#projects.map(unmadeChatIn);
    return [
      ...ids.flatMap((chatId) => [
        ...(chats.get(chatId)?.messages ?? []).flatMap((row) =>
          row.role === "user" && row.sendId
            ? { where: "message" as const, chatId, names: namesIn(told.get(row.sendId) ?? row.text) }
            : [],
        ),
        ...queueFor(chatId).map(({ body }) => ({ where: "queue" as const, chatId, names: namesIn(body) })),
      ]),
      ...[...ids, ...unmade].map((chatId) => {
        const pane = paneForChat(chatId);
        return { where: "box" as const, chatId, names: namesIn(pane ? readComposer(pane) : draftOf(chatId)) };
      }),
    ];
  }

  #corrections(): string[] {
    return [...this.#bridge.chats].flatMap(([chatId, { messages }]) =>
      messages.map(({ id }) => correctionOf(chatId, id) ?? ""),
    );
  }
}

/** Pictures and files are saved first, and come into the box only then. */
function isFile({ kind }: Item): boolean {
  return kind === "shot" || kind === "note";
}

/** Each as often as it is there. */
function namesIn(content: string | Draft): string[] {
  if (typeof content === "string") return content.match(NAMES) ?? [];
  const { text, attachments, pastes } = content;
  const files = [...attachments.map(({ path }) => path), ...pastes.map((held) => held.path || held.text)];
  return [text, ...files].join(" ").match(NAMES) ?? [];
}
