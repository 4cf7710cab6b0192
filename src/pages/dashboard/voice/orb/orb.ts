/** Wren's one control: a ball over the chat, whose pill opens only for what needs the user. */
import "./orb.css";
import { h, setText } from "../../../design/elements.ts";
import { menu } from "../../../design/menu.ts";
import { coversPages } from "../../../shared/web-view/covers.ts";
import { createKeyForm } from "../key-form.ts";
import type { Phase, TalkFlags } from "../talk/flags.ts";
import { followPointer } from "./orb-drag.ts";
import { hasRoom, type OrbArea, type OrbPosition, pillOver, restingPosition, spotOf } from "./orb-place.ts";

/** How long a note in the middle of a talk keeps the pill open. */
const NOTE_MS = 5000;

export interface OrbState {
  phase: Phase;
  flags: TalkFlags;
  agentName: string;
  /** The name of the chat on screen; may be empty. */
  chatName: string;
}

export interface OrbActions {
  toggle(): void;
  start(): void;
  stop(): void;
  mute(isMuted: boolean): void;
  acceptOffer(): void;
  /** Resolves to the sentence that says why the key was refused, or to "". */
  saveKey(key: string): Promise<string>;
}

/** The elements that the ball leaves free while it hasn't been dragged. */
const BOXES = ".agent-composer, .agent-access-line, .agent-helper-list";
const TOOLS = ".agent-chat-tools";
const SCROLL_BAR_WIDTH = 10;

/** `place` is the Agents view's workspace, in which the chat's pane and the preview column stand. */
export function createOrb(place: HTMLElement, read: () => OrbState, actions: OrbActions) {
  const pane = place.querySelector<HTMLElement>(".agent-middle")!;
  const text = h("span", { id: "agentVoiceText", "aria-hidden": "true" });
  const say = h("span", { id: "agentVoiceSay", role: "status" });
  const keyForm = createKeyForm({
    id: "agentVoiceKey",
    label: "Save and start",
    save: actions.saveKey,
    refused: (why) => draw(why),
  });
  const retry = button("agentVoiceRetry", "Try again", actions.start);
  const buttons = h(
    "div",
    { id: "agentVoiceActions", hidden: true },
    retry,
    button("agentVoiceStop", "Close", actions.stop),
  );
  const pill = h("div", { class: "agent-voice-pill" }, text, keyForm.element, buttons);
  const ball = h(
    "button",
    { id: "agentVoiceBall", type: "button", "aria-label": "Wren", "aria-haspopup": "menu" },
    ...Array.from({ length: 4 }, () => h("i")),
  );
  const orb = h(
    "div",
    { id: "agentVoiceOrb", role: "group", "aria-label": "Wren", hidden: true },
    pill,
    ball,
    say,
  );
  coversPages(orb);

  let isAllowed = false;
  /** Null until the user has dragged the orb. The place isn't kept for the next start. */
  let position: OrbPosition | null = null;
  let note = "";
  let closeNote: number | undefined;
  let shownPhase: Phase = "off";

  function draw(given?: string): void {
    const { phase, flags } = read();
    orb.hidden = !isAllowed;
    if (given !== undefined || phase !== shownPhase) takeNote(phase, given);
    const needsUser = phase === "key" || phase === "error";
    const isLookShown = phase === "live" && !note && flags.lookedUntil > Date.now();
    const isOpen = needsUser || (phase === "live" && (note !== "" || isLookShown));
    Object.assign(orb.dataset, { phase, activity: activityOf(phase, flags) });
    orb.toggleAttribute("data-open", isOpen);
    keyForm.element.hidden = phase !== "key";
    buttons.hidden = !needsUser;
    retry.hidden = phase !== "error";

    const shown = isLookShown ? "Looked at your screen" : note;
    setText(text, shown);
    const words = shown || (phase === "off" ? "Click to talk to Wren" : liveLine(read()));
    setText(say, words);
    ball.ariaLabel = `Wren: ${words}`;
    if (isOpen) delete ball.dataset.tip;
    else ball.dataset.tip = words;
    if (phase === "key" && shownPhase !== "key") keyForm.focus();
    shownPhase = phase;
    putInPlace();
  }

  /**
   * Shows a note. During a talk it goes away by itself. Otherwise it stays, since the user has to deal with
   * it.
   */
  function takeNote(phase: Phase, given = ""): void {
    clearTimeout(closeNote);
    note = given;
    if (phase === "live" && note)
      closeNote = window.setTimeout(() => {
        note = "";
        draw();
      }, NOTE_MS);
  }

  // ------------------------------------------------------------------------------------------------- its place

  function areaOf(): OrbArea {
    const left = pane.offsetLeft;
    const column = place.querySelector<HTMLElement>("#agentRightCol");
    const previewLeft = (column?.offsetLeft ?? 0) - left;
    const isBeside = column && !column.hidden && previewLeft >= pane.offsetWidth - 1;
    const origin = pane.getBoundingClientRect();
    const boxesOf = (selector: string) =>
      [...pane.querySelectorAll(selector)].map((box) => {
        const { x, y, width, height } = box.getBoundingClientRect();
        return { x: x - origin.x, y: y - origin.y, width, height };
      });
    const { phase } = read();
    return {
      // An expanded preview covers the pane and reaches further to the right.
      width: column && !column.hidden && !isBeside ? previewLeft + column.offsetWidth : pane.offsetWidth,
      height: pane.offsetHeight,
      top: (place.querySelector<HTMLElement>("#agentSplit")?.offsetTop ?? 0) - pane.offsetTop,
      preview:
        isBeside && phase !== "key" && hasRoom(column.offsetWidth)
          ? { left: previewLeft, width: column.offsetWidth }
          : null,
      composers: boxesOf(BOXES),
      tools: boxesOf(TOOLS),
      scrollBars: boxesOf(".agent-chat-scroll").map((box) => ({
        ...box,
        x: box.x + box.width - SCROLL_BAR_WIDTH,
        width: SCROLL_BAR_WIDTH,
      })),
    };
  }

  /** The orb is fixed to its nearer sides, so that the pill grows into the pane. */
  function putInPlace(): void {
    if (orb.hidden || pane.offsetWidth === 0) return;
    const area = areaOf();
    const { x, y, side, edge, maxWidth } = spotOf(position ?? restingPosition(area), area);
    // The chat's tools keep the orb away from the edge, so it lies over the conversation.
    orb.toggleAttribute("data-inside", !position && area.tools.some((box) => x + ball.offsetWidth <= box.x));
    const left = pane.offsetLeft + x;
    const top = pane.offsetTop + y;
    const px = (value: number) => `${Math.round(value)}px`;
    Object.assign(orb.dataset, { side, edge });
    Object.assign(orb.style, {
      left: side === "left" ? px(left) : "auto",
      right: side === "right" ? px(place.offsetWidth - left - ball.offsetWidth) : "auto",
      top: edge === "top" ? px(top) : "auto",
      bottom: edge === "bottom" ? px(place.offsetHeight - top - ball.offsetHeight) : "auto",
      maxWidth: px(maxWidth),
    });
    const pillTop = pillOver({ x, y, side, edge }, pill.offsetWidth, area);
    orb.toggleAttribute("data-over-box", pillTop > 0);
    orb.style.setProperty("--over-box", px(pillTop));
  }

  // ------------------------------------------------------------------------------------------------- its hands

  function openMenu(keyboard: boolean): void {
    const { phase, flags } = read();
    const isLive = phase === "live";
    const offer = isLive && flags.offer && flags.offer.until > Date.now() ? flags.offer : null;
    const items = [
      ...(phase === "off" ? [{ label: "Talk to Wren", act: actions.start }] : []),
      ...(offer ? [{ label: `Open ${offer.name}`, act: actions.acceptOffer }] : []),
      ...(isLive
        ? [
            {
              label: flags.muted ? "Turn on the microphone" : "Mute the microphone",
              act: () => actions.mute(!flags.muted),
            },
          ]
        : []),
      ...(isLive ? (["-"] as const) : []),
      ...(phase === "off" ? [] : [{ label: "Stop Wren", danger: true, act: actions.stop }]),
    ];
    const { edge, side } = orb.dataset;
    const placement =
      `${edge === "bottom" ? "top" : "bottom"}-${side === "right" ? "end" : "start"}` as const;
    menu.toggle(ball, () => menu.open({ anchor: ball, items, placement, keyboard }));
  }

  followPointer(orb, ball, {
    area: areaOf,
    moved(next) {
      position = next;
      menu.close();
      putInPlace();
    },
    clicked: actions.toggle,
    menuAsked: openMenu,
  });
  // In the capture phase, so before the Agents view, where Escape stops an agent.
  window.addEventListener(
    "keydown",
    (event) => {
      const { phase } = read();
      if (event.key !== "Escape" || (phase !== "key" && phase !== "error")) return;
      if (!orb.contains(document.activeElement) || menu.isOpen()) return;
      event.preventDefault();
      event.stopPropagation();
      actions.stop();
    },
    { capture: true },
  );
  const sizes = new ResizeObserver(putInPlace);
  function followSizes(): void {
    sizes.disconnect();
    sizes.observe(place.querySelector("#agentRightCol")!);
    // Everything in a pane is observed, since a line that comes under a message box moves the box without
    // changing its size.
    for (const element of [pane, ...pane.querySelectorAll(`.agent-pane, .agent-pane > *, ${TOOLS}`)])
      sizes.observe(element);
  }
  followSizes();
  // Split view brings message boxes and takes them away, and moves those that stay.
  const panes = place.querySelector("#agentSplit")!;
  new MutationObserver(followSizes).observe(panes, { childList: true });
  panes.addEventListener("scroll", putInPlace, { passive: true });
  // A new pane still rises a little with its message box, so the orb is placed again at the end of that.
  panes.addEventListener("animationend", ({ target }) => {
    if (target instanceof Element && target.matches(".agent-pane")) putInPlace();
  });
  pane.prepend(orb);

  return {
    element: orb,
    draw,
    allow(isNowAllowed: boolean): void {
      isAllowed = isNowAllowed;
      draw();
    },
  };
}

function button(id: string, label: string, click: () => void): HTMLButtonElement {
  return h("button", { id, type: "button", class: "t-btn t-btn--sm", click: () => click() }, label);
}

function activityOf(phase: Phase, { muted, speaking, listening, responding }: TalkFlags): string {
  if (phase !== "live") return "";
  if (muted) return "muted";
  if (speaking) return "speaking";
  if (listening) return "listening";
  return responding ? "thinking" : "";
}

function liveLine({ phase, flags, agentName, chatName }: OrbState): string {
  const words = {
    muted: "Microphone off",
    speaking: `${agentName} is speaking`,
    listening: "Listening",
    thinking: "Thinking",
    "": "Listening",
  }[activityOf(phase, flags)];
  return chatName ? `${words} · in ${chatName}` : words!;
}
