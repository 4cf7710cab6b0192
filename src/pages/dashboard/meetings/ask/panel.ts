/** "Ask about this meeting": a chat with one of the user's agents, beside the meeting. */
import "./ask.css";
import type { AskedMeeting } from "../../../../common/rules/meetings/ask-words.ts";
import { h } from "../../../design/elements.ts";
import { iconButton } from "../../../design/icon-button.ts";
import { type IconName, iconElement } from "../../../design/icons.ts";
import { keepTyped } from "../../../shared/kept-fields.ts";
import { readStored, writeStored } from "../../../shared/page-store.ts";
import { here } from "../../../shared/platform-words.ts";
import type { Dashboard } from "../../../shared/screen.ts";
import { setSwitch, switches } from "../../../shared/switches.ts";
import { KeptRows, placeRows, tamselAgentsHome } from "../../agents/index.ts";
import { createAgentChoice } from "./agent-choice.ts";
import { type AskHome, createThreads, type Thread } from "./threads.ts";
import { turnElement } from "./turn-element.ts";

const CONSENT_KEY = "tamsel_meeting_ask_ok";
/** A reader who is this close to the end is kept at the end when new words come. */
const NEAR_END_PX = 40;

const SUGGESTIONS: [icon: IconName, text: string][] = [
  ["compose", "Draft a follow-up email to everyone"],
  ["person", "What did each person agree to do?"],
  ["help", "What is still undecided?"],
  ["layers", "Summarize it for someone who missed the call"],
];

const CONSENT: [icon: IconName, text: string][] = [
  [
    "lock",
    "Recordings stay on this Mac. Your agent gets the text of the meeting you ask about, and of others that it searches for your answer.",
  ],
  ["folder", "These chats are kept in a project called Meetings in Agents, so you can pick them up there."],
  ["settings", "You can turn this off any time in Settings, under Agents can read meetings."],
];

export interface AskPanel {
  element: HTMLElement;
  isOpen(): boolean;
  open(): void;
  close(): void;
  /** The meeting on screen; null when there is none to ask about. */
  follow(meeting: AskedMeeting | null): void;
  /** Called when the meeting was deleted. */
  forget(meetingId: string): void;
}

export interface AskParts {
  dashboard: Pick<Dashboard, "showView">;
  /** Called when the panel was opened or closed. */
  toggled(): void;
  home?: AskHome;
}

export function createAskPanel({ dashboard, toggled, home = tamselAgentsHome }: AskParts): AskPanel {
  let meeting: AskedMeeting | null = null;
  let isOpen = false;
  let frame = 0;
  let rows = new KeptRows();

  const agent = createAgentChoice(home);
  const threads = createThreads({
    home,
    pickChoice: agent.pick,
    changed(meetingId) {
      if (meetingId === meeting?.id) redraw();
    },
  });

  const body = h("div", {
    class: "meeting-ask-body",
    tabindex: 0,
    role: "region",
    "aria-label": "Conversation",
  });
  const box = h("textarea", {
    rows: 2,
    placeholder: "Ask about this meeting",
    "aria-label": "Ask about this meeting",
    enterkeyhint: "send",
    input: drawSend,
    keydown(event: KeyboardEvent) {
      if (event.key !== "Enter" || event.shiftKey || event.isComposing) return;
      event.preventDefault();
      if (!thread()?.isRunning) send(box.value);
    },
  });
  const forgetQuestion = keepTyped("tamsel_meeting_question_unsent", box);
  const sendButton = h(
    "button",
    { type: "button", class: "t-send", click: sendOrStop },
    iconElement("arrow-up"),
  );
  const hint = h("small", {}, "Return to send");
  const composer = h(
    "div",
    { class: "t-composer" },
    box,
    h("div", { class: "t-composer__bar" }, hint, h("span", { class: "t-spacer" }), sendButton),
  );
  const toAgents = iconButton("external", "Open in Agents", openInAgents);
  const element = h(
    "aside",
    { class: "meeting-ask", "aria-label": "Ask about this meeting", hidden: true, keydown: closeWithEscape },
    h(
      "header",
      {},
      iconElement("sparkle"),
      h("h2", {}, "Ask"),
      agent.button,
      toAgents,
      iconButton("x", here("Close (⌘J)"), close),
    ),
    body,
    composer,
  );

  const thread = (): Thread | undefined => (meeting ? threads.threadOf(meeting.id) : undefined);

  function send(text: string): void {
    if (!meeting || !text.trim()) return;
    box.value = "";
    forgetQuestion();
    void threads.ask(meeting, text);
    redraw();
  }

  function sendOrStop(): void {
    const current = thread();
    if (current?.isRunning) threads.stop(current);
    else send(box.value);
  }

  function drawSend(): void {
    const isRunning = thread()?.isRunning === true;
    sendButton.classList.toggle("is-working", isRunning);
    sendButton.ariaLabel = isRunning ? "Stop" : "Send";
    sendButton.disabled = !isRunning && !box.value.trim();
  }

  /** Draws in the next frame, since words may come many times within one. */
  function redraw(): void {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(draw);
  }

  function draw(): void {
    // The answer is read here, so it needs no notice.
    home.showChatElsewhere(element.checkVisibility() ? (thread()?.chatId ?? "") : "");
    if (!isOpen || !meeting) return;
    const current = threads.threadOf(meeting.id);
    const isFollowing =
      current.isRunning || body.scrollHeight - body.scrollTop - body.clientHeight < NEAR_END_PX;
    const isAllowed = readStored(CONSENT_KEY) === "1";
    composer.hidden = !isAllowed;
    toAgents.hidden = !current.chatId;
    drawSend();
    const kept = new KeptRows(rows);
    placeRows(
      body,
      isAllowed ? conversation(kept, meeting, current) : [kept.keep("consent", [], consentCard)],
    );
    rows = kept;
    if (isFollowing) body.scrollTop = body.scrollHeight;
  }

  function conversation(kept: KeptRows, { id, title }: AskedMeeting, current: Thread): HTMLElement[] {
    const { turns, isLoading, isRunning, live, approvals } = current;
    const about = kept.keep("about", [id, title], () => aboutLine(title));
    if (isLoading) return [about];
    if (turns.length === 0) return [about, kept.keep("start", [], suggestions)];
    const parts = {
      renderMarkdown: home.renderMarkdown,
      answerApproval: threads.answerApproval.bind(null, current),
      openInAgents,
    };
    return [
      about,
      ...turns.map((turn, index) => {
        const runs = isRunning && index === turns.length - 1;
        const { question, steps, answer, error } = turn;
        const sources = [id, question, steps.length, answer, error, runs, runs && live, runs && approvals];
        return kept.keep(`turn ${index}`, sources, () => turnElement(turn, runs ? current : null, parts));
      }),
    ];
  }

  function suggestions(): HTMLElement {
    return h(
      "div",
      { class: "meeting-ask-start" },
      h(
        "p",
        {},
        "Ask anything about this meeting. Your agent reads the transcript, the summary and your notes.",
      ),
      ...SUGGESTIONS.map(([icon, text]) =>
        h("button", { type: "button", class: "t-btn", click: () => send(text) }, iconElement(icon), text),
      ),
    );
  }

  function consentCard(): HTMLElement {
    const allow = h(
      "button",
      { type: "button", class: "t-btn t-btn--primary", click: consent },
      "Allow and continue",
    );
    async function consent(): Promise<void> {
      allow.disabled = true;
      // The chat also works if this fails. The agent then says that it can't read the meetings.
      if (!switches.agentMeetings) await setSwitch("agentMeetings", true).catch(() => {});
      writeStored(CONSENT_KEY, "1");
      draw();
      box.focus();
    }
    return h(
      "div",
      { class: "meeting-ask-consent" },
      iconElement("sparkle", 24),
      h("h3", {}, "Ask an agent about your meetings"),
      h(
        "p",
        {},
        "Your agent can answer questions, draft follow-ups and find what was said, using your meeting transcripts and notes.",
      ),
      h(
        "ul",
        {},
        ...CONSENT.map(([icon, text]) => h("li", {}, iconElement(icon), h("span", {}, here(text)))),
      ),
      allow,
      h("button", { type: "button", class: "t-btn", click: close }, "Not now"),
    );
  }

  function openInAgents(): void {
    const { chatId = "" } = thread() ?? {};
    if (!chatId) return;
    void dashboard.showView("agents");
    void home.openChat(chatId);
  }

  /** An open menu gets the key first, and closes instead. */
  function closeWithEscape(event: KeyboardEvent): void {
    if (event.key !== "Escape" || event.isComposing) return;
    event.stopPropagation();
    close();
  }

  function show(): void {
    if (!meeting) return;
    void threads.loadHistory(meeting.id);
    void agent.pick();
    draw();
  }

  function close(): void {
    if (!isOpen) return;
    isOpen = false;
    element.hidden = true;
    draw();
    toggled();
  }

  return {
    element,
    isOpen: () => isOpen,
    open() {
      if (!meeting || isOpen) return;
      isOpen = true;
      element.hidden = false;
      show();
      (composer.hidden ? body : box).focus();
      toggled();
    },
    close,
    follow(next) {
      const isOther = next?.id !== meeting?.id;
      meeting = next;
      if (!next) close();
      else if (isOpen && isOther) show();
      else if (isOpen) redraw();
    },
    forget: threads.forget,
  };
}

function aboutLine(title: string): HTMLElement {
  return h(
    "p",
    { class: "meeting-ask-about" },
    iconElement("meetings", 14),
    h("span", {}, "Asking about ", h("b", {}, title || "Untitled meeting")),
  );
}
