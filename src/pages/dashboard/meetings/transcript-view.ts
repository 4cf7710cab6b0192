/** The call as a conversation. Turns that did not change keep their elements, so a long call grows without a redraw. */
import type { MeetingDetail } from "../../../common/contract/records/meetings.ts";
import { meetingDuration } from "../../../common/rules/meetings/formats.ts";
import {
  type MeetingTurn,
  meetingTurns,
  speakerDisplay,
  YOU,
} from "../../../common/rules/meetings/transcript.ts";
import { h } from "../../design/elements.ts";
import { KeptRows, placeRows } from "../agents/index.ts";
import { promptInline } from "./inline-prompt.ts";
import { type MeetingsModel, sayWhy } from "./model.ts";
import { meetingAvatar, speakerColor } from "./speaker-look.ts";

const FIRST_TURNS = 40;
const TURNS_A_FRAME = 150;

export interface TranscriptPlayer {
  playFrom(ms: number): void;
  seek(ms: number): void;
}

export interface TranscriptView {
  element: HTMLElement;
  turns(): readonly MeetingTurn[];
  /** Marks the turn that is being heard, and returns its element. */
  markAt(ms: number | null): HTMLElement | null;
}

export function createTranscriptView(model: MeetingsModel, player: TranscriptPlayer): TranscriptView {
  const { state } = model;
  const host = h("div", { class: "meeting-turns" });
  const live = h("div", { class: "meeting-turns meeting-live" });
  const nothing = h(
    "p",
    { class: "meeting-hint" },
    "The transcript appears here while the call is recorded.",
  );
  let drawn: MeetingDetail | null = null;
  let rows = new KeptRows();
  let turns: MeetingTurn[] = [];
  let marked: Element | null = null;
  let isRenaming = false;
  let frame = 0;

  function draw(): void {
    const { shown } = state;
    if (shown === drawn) return;
    const isSameMeeting = shown?.meeting.id === drawn?.meeting.id;
    if (isRenaming) {
      // Nothing is drawn while a name is being typed. That happens when the typing ends.
      if (!isSameMeeting) host.querySelector("input")?.blur();
      return;
    }
    drawn = shown;
    turns = shown ? meetingTurns(shown.transcript ?? [], shown) : [];
    const guesses = new Map(
      (shown?.participants ?? [])
        .filter((participant) => speakerDisplay(participant).inferred)
        .map(({ label, evidence }) => [label, evidence ?? ""]),
    );
    const kept = new KeptRows(isSameMeeting ? rows : undefined);
    rows = kept;
    const elementAt = (turn: MeetingTurn, index: number) => {
      const { label, name, start, lines } = turn;
      const guess = turn.mic ? undefined : guesses.get(label);
      const words = lines.map(({ text }) => text).join("\n");
      return kept.keep(String(index), [label, name, start, words, guess], () => turnElement(turn, guess));
    };
    cancelAnimationFrame(frame);
    placeRows(host, (isSameMeeting ? turns : turns.slice(0, FIRST_TURNS)).map(elementAt));
    if (!isSameMeeting) drawMore(elementAt);
    drawLive();
  }

  /** Draws the rest of a long call, some turns in each frame. Its beginning is on screen at once. */
  function drawMore(elementAt: (turn: MeetingTurn, index: number) => HTMLElement): void {
    const from = host.childElementCount;
    if (from >= turns.length) return;
    frame = requestAnimationFrame(() => {
      const next = turns.slice(from, from + TURNS_A_FRAME);
      host.append(...next.map((turn, index) => elementAt(turn, from + index)));
      drawMore(elementAt);
    });
  }

  function turnElement({ label, mic, name, start, lines }: MeetingTurn, guess?: string): HTMLElement {
    const time = h(
      "button",
      { type: "button", class: "meeting-turn-time", "data-tip": "Play from here" },
      meetingDuration(start),
    );
    return h(
      "div",
      {
        class: "meeting-turn",
        style: `--speaker: ${speakerColor(mic ? YOU : label)}`,
        click(event: MouseEvent) {
          // A click that ends a selection must not move the player.
          if (event.target === time) player.playFrom(start);
          else if (!window.getSelection()?.toString()) player.seek(start);
        },
      },
      meetingAvatar(name, mic ? YOU : label, true),
      h(
        "div",
        { class: "meeting-turn-head" },
        mic ? h("span", { class: "meeting-speaker" }, YOU) : nameButton(label, name, guess),
        time,
      ),
      h("div", { class: "meeting-turn-words" }, ...lines.map(({ text }) => h("p", {}, text))),
    );
  }

  function nameButton(label: string, name: string, guess?: string): HTMLElement {
    const heard = guess ? ` Heard: "${guess}".` : "";
    const tip =
      guess === undefined ? "Rename this speaker" : `Likely ${name}.${heard} Click to confirm or correct.`;
    const button = h(
      "button",
      {
        type: "button",
        class: `meeting-speaker${guess === undefined ? "" : " is-guess"}`,
        "data-tip": tip,
        click(event: MouseEvent) {
          event.stopPropagation();
          void rename(label, name, button, guess !== undefined);
        },
      },
      name,
    );
    return button;
  }

  /** Asks for the speaker's name. Return on a guessed name confirms it. */
  async function rename(label: string, name: string, anchor: HTMLElement, isGuess: boolean): Promise<void> {
    const id = drawn?.meeting.id;
    isRenaming = true;
    const typed = await promptInline(anchor, name, "Speaker name");
    isRenaming = false;
    draw();
    if (!id || !typed || (typed === name && !isGuess)) return;
    await model.nameSpeakers(id, new Map([[label, typed]])).catch(sayWhy);
  }

  function drawLive(): void {
    const isRecorded = drawn !== null && state.recording?.meetingId === drawn.meeting.id;
    const spoken = isRecorded
      ? ([
          [YOU, state.live.mic],
          ["Them", state.live.sys],
        ] as const)
      : [];
    const lines = spoken.filter(([, text]) => text);
    live.replaceChildren(
      ...lines.map(([name, text]) =>
        h(
          "div",
          { class: "meeting-turn", style: `--speaker: ${speakerColor(name)}` },
          meetingAvatar(name, name, true),
          h("div", { class: "meeting-turn-head" }, h("span", { class: "meeting-speaker" }, name)),
          h("div", { class: "meeting-turn-words" }, h("p", {}, text, h("i", { class: "meeting-caret" }))),
        ),
      ),
    );
    nothing.hidden = turns.length > 0 || lines.length > 0;
  }

  model.on(["meeting"], draw);
  model.on(["live"], drawLive);
  return {
    element: h("div", { class: "meeting-transcript" }, nothing, host, live),
    turns: () => turns,
    markAt(ms) {
      const next = ms === null ? null : (host.children[turnAt(turns, ms)] ?? null);
      if (next !== marked) {
        marked?.classList.remove("is-playing");
        next?.classList.add("is-playing");
        marked = next;
      }
      return next as HTMLElement | null;
    },
  };
}

/** The last turn that has begun; -1 before the first. */
function turnAt(turns: readonly MeetingTurn[], ms: number): number {
  return turns.findLastIndex(({ start }) => start <= ms);
}
