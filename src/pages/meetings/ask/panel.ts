/** "Ask about this meeting": a chat with one of the user's agents, beside the meeting. */
import "./ask.css";
import type { ListedModel } from "../../../contract/records/agents.ts";
import type { ApprovalRow } from "../../../contract/records/chat-message.ts";
import { h } from "../../../design/elements.ts";
import { type IconName, iconElement } from "../../../design/icons.ts";
import { type MenuItem, menu } from "../../../design/menu.ts";
import { supports } from "../../../rules/approvals/agent-approvals.ts";
import type { AskedMeeting } from "../../../rules/meetings/ask-words.ts";
import { tamselAgentsHome } from "../../agents/screen.ts";
import { approvalDetail } from "../../agents/turns/approval/approval-detail.ts";
import { KeptRows, placeRows } from "../../agents/turns/kept-rows.ts";
import { copyDictation } from "../../shared/clipboard.ts";
import { readStored, writeStored } from "../../shared/page-store.ts";
import { here } from "../../shared/platform-words.ts";
import type { Dashboard } from "../../shared/screen.ts";
import { setSwitch, switches } from "../../shared/switches.ts";
import { showToast } from "../../shared/toast.ts";
import { type AskHome, type AskTurn, createThreads, type Thread } from "./threads.ts";

const CONSENT_KEY = "tamsel_meeting_ask_ok";
const MODEL_KEY = "tamsel_meeting_ask_model";
/** Closer to the end than this, the reader is following. */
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
  /** It was deleted. */
  forget(meetingId: string): void;
}

export interface AskParts {
  dashboard: Pick<Dashboard, "showView">;
  /** It opened or closed. */
  toggled(): void;
  home?: AskHome;
}

export function createAskPanel({ dashboard, toggled, home = tamselAgentsHome }: AskParts): AskPanel {
  let meeting: AskedMeeting | null = null;
  let isOpen = false;
  let catalog: ListedModel[] = [];
  let reading: Promise<void> | undefined;
  let hasFailedToRead = false;
  let frame = 0;
  let rows = new KeptRows();

  const threads = createThreads({
    home,
    async pickChoice() {
      await readCatalog();
      return chosen();
    },
    changed(meetingId) {
      if (meetingId === meeting?.id) redraw();
    },
  });

  const model = h("button", {
    type: "button",
    class: "t-btn t-btn--sm t-btn--plain meeting-ask-model",
    "data-tip": "Choose the agent",
    "aria-haspopup": "menu",
    click: openModels,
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
    input: drawSend,
    keydown(event: KeyboardEvent) {
      if (event.key !== "Enter" || event.shiftKey || event.isComposing) return;
      event.preventDefault();
      if (!thread()?.isRunning) send(box.value);
    },
  });
  const sendButton = h(
    "button",
    { type: "button", class: "t-send", click: sendOrStop },
    iconElement("arrow-up"),
  );
  const composer = h(
    "div",
    { class: "t-composer" },
    box,
    h(
      "div",
      { class: "t-composer__bar" },
      h("small", {}, "Return to send"),
      h("span", { class: "t-spacer" }),
      sendButton,
    ),
  );
  const element = h(
    "aside",
    {
      class: "meeting-ask",
      "aria-label": "Ask about this meeting",
      hidden: true,
      keydown(event: KeyboardEvent) {
        if (event.key !== "Escape" || event.isComposing) return;
        event.stopPropagation();
        close();
      },
    },
    h(
      "header",
      {},
      iconElement("sparkle"),
      h("h2", {}, "Ask"),
      model,
      iconButton("external", "Open in Agents", openInAgents),
      iconButton("x", here("Close (⌘J)"), close),
    ),
    body,
    composer,
  );

  const thread = (): Thread | undefined => (meeting ? threads.threadOf(meeting.id) : undefined);

  // ------------------------------------------------------------------------------------------------ who answers

  /** What is read afresh costs seconds, since it asks each CLI; the Agents view usually has it already. */
  function readCatalog(): Promise<void> {
    catalog = catalog.length > 0 ? catalog : home.modelChoices();
    if (catalog.length > 0) return Promise.resolve();
    reading ??= window.zpAgent
      .listModels()
      .then((answer) => {
        catalog = "choices" in answer ? answer.choices : [];
      })
      .catch(() => {})
      .then(() => {
        hasFailedToRead = catalog.length === 0;
        reading = undefined;
      });
    return reading;
  }

  /** Only agents that ask before they act: the text that they read here is what strangers said. */
  function usable(): ListedModel[] {
    return catalog.filter((choice) => choice.available && supports(choice.cli, "ask"));
  }

  function chosen(): ListedModel | undefined {
    const choices = usable();
    const wanted = [readStored(MODEL_KEY), home.lastModels().coderChoiceId];
    return wanted.map((id) => choices.find((choice) => choice.id === id)).find(Boolean) ?? choices[0];
  }

  function drawModel(): void {
    const unread = hasFailedToRead ? "Choose agent" : "Loading models";
    model.replaceChildren(
      h("span", {}, catalog.length > 0 ? (chosen()?.label ?? "Choose agent") : unread),
      iconElement("chevron-down", 12),
    );
  }

  async function openModels({ detail }: MouseEvent): Promise<void> {
    await readCatalog();
    drawModel();
    const current = chosen()?.id;
    let cli = "";
    const items = usable().flatMap((choice): MenuItem[] => {
      const item = {
        label: choice.label,
        checked: choice.id === current,
        act() {
          writeStored(MODEL_KEY, choice.id);
          drawModel();
        },
      };
      const isNewCli = choice.cli !== cli;
      cli = choice.cli;
      return isNewCli ? [{ header: true, label: choice.cliLabel }, item] : [item];
    });
    if (items.length > 0)
      menu.toggle(model, () =>
        menu.open({ anchor: model, placement: "bottom-end", items, keyboard: detail === 0 }),
      );
  }

  // ------------------------------------------------------------------------------------------------ the conversation

  function send(text: string): void {
    if (!meeting || !text.trim()) return;
    box.value = "";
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

  /** Words may come many times within a frame. */
  function redraw(): void {
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(draw);
  }

  function draw(): void {
    if (!isOpen || !meeting) return;
    const current = threads.threadOf(meeting.id);
    const isFollowing =
      current.isRunning || body.scrollHeight - body.scrollTop - body.clientHeight < NEAR_END_PX;
    const isAllowed = readStored(CONSENT_KEY) === "1";
    composer.hidden = !isAllowed;
    drawModel();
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
    const { turns, isLoading, isRunning, live, approval } = current;
    const about = kept.keep("about", [id, title], () =>
      h(
        "p",
        { class: "meeting-ask-about" },
        iconElement("meetings", 14),
        h("span", {}, "Asking about ", h("b", {}, title || "Untitled meeting")),
      ),
    );
    if (isLoading) return [about];
    if (turns.length === 0) return [about, kept.keep("start", [], suggestions)];
    return [
      about,
      ...turns.map((turn, index) => {
        const isLast = index === turns.length - 1;
        const runs = isRunning && isLast;
        const { question, steps, answer, error } = turn;
        const sources = [id, question, steps.length, answer, error, runs, runs && live, runs && approval];
        return kept.keep(`turn ${index}`, sources, () => turnElement(turn, runs ? current : null));
      }),
    ];
  }

  /** `running` is the thread while it answers this turn. */
  function turnElement({ question, steps, answer, error }: AskTurn, running: Thread | null): HTMLElement {
    const { live = "", approval = null } = running ?? {};
    return h(
      "section",
      { class: "meeting-ask-turn" },
      h("p", { class: "meeting-ask-question" }, question),
      ...steps.map((step) => h("p", { class: "meeting-ask-step" }, iconElement("check", 12), step)),
      answer ? markdown(answer) : null,
      live ? markdown(live, true) : null,
      approval && running ? approvalCard(running, approval) : null,
      running && !live && !approval
        ? h(
            "p",
            { class: "meeting-ask-dots", role: "status", "aria-label": "Working" },
            h("i"),
            h("i"),
            h("i"),
          )
        : null,
      error ? h("p", { class: "meeting-ask-error", role: "alert" }, error) : null,
      answer && !running
        ? h(
            "div",
            { class: "meeting-ask-buttons" },
            iconButton("copy", "Copy", () => copyAnswer(answer)),
            iconButton("external", "Open in Agents", openInAgents),
          )
        : null,
    );
  }

  function markdown(text: string, isStreaming = false): HTMLElement {
    const showLink = ({ target }: MouseEvent) => {
      // A link opens in the column beside the chats.
      if (target instanceof Element && target.closest(".agent-md-link, .agent-md-path"))
        void dashboard.showView("agents");
    };
    return h("div", { class: "agent-msg-text", click: showLink }, home.renderMarkdown(text, isStreaming));
  }

  /** What the agent may not do without the user, such as writing a file. */
  function approvalCard(current: Thread, request: ApprovalRow): HTMLElement {
    const answer = async (decision: "allow" | "deny") => {
      if (!(await threads.answerApproval(current, request, decision)))
        showToast("Tamsel could not send your answer. Try again.", "error");
    };
    return h(
      "div",
      { class: "t-card meeting-ask-approval" },
      h("b", {}, request.title || "Approve an action"),
      ...approvalDetail(request),
      h(
        "div",
        {},
        h(
          "button",
          { type: "button", class: "t-btn t-btn--sm t-btn--primary", click: () => answer("allow") },
          "Allow",
        ),
        h("button", { type: "button", class: "t-btn t-btn--sm", click: () => answer("deny") }, "Deny"),
        h(
          "button",
          { type: "button", class: "t-btn t-btn--sm t-btn--plain", click: openInAgents },
          "See it in Agents",
        ),
      ),
    );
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
    const allow = h("button", { type: "button", class: "t-btn t-btn--primary" }, "Allow and continue");
    allow.addEventListener("click", async () => {
      allow.disabled = true;
      // The chat works without it too, and the agent then says that it can't read.
      if (!switches.agentMeetings) await setSwitch("agentMeetings", true).catch(() => {});
      writeStored(CONSENT_KEY, "1");
      draw();
      box.focus();
    });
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

  async function copyAnswer(text: string): Promise<void> {
    if (!(await copyDictation(text, "Answer copied"))) showToast("Could not copy. Try again.", "error");
  }

  function openInAgents(): void {
    const { chatId = "" } = thread() ?? {};
    if (!chatId) return;
    void dashboard.showView("agents");
    void home.openChat(chatId);
  }

  // ------------------------------------------------------------------------------------------------ the panel

  function show(): void {
    if (!meeting) return;
    void threads.loadHistory(meeting.id);
    void readCatalog().then(drawModel);
    draw();
  }

  function open(): void {
    if (!meeting || isOpen) return;
    isOpen = true;
    element.hidden = false;
    show();
    (composer.hidden ? body.querySelector("button") : box)?.focus();
    toggled();
  }

  function close(): void {
    if (!isOpen) return;
    isOpen = false;
    element.hidden = true;
    toggled();
  }

  return {
    element,
    isOpen: () => isOpen,
    open,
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

function iconButton(icon: IconName, label: string, click: () => unknown): HTMLElement {
  return h(
    "button",
    {
      type: "button",
      class: "t-icon-btn t-icon-btn--sm",
      "data-tip": label,
      "aria-label": label,
      click: () => void click(),
    },
    iconElement(icon, 14),
  );
}
