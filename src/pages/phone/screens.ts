/** The page's elements: the screen before it is connected, and the workspace with its list and its conversation. */
import { strokeOf } from "../../common/rules/strokes.ts";
import { h, setText } from "../design/elements.ts";
import { iconElement } from "../design/icons.ts";
import { keep, readKept } from "./storage.ts";

const LONGEST_TEXT = 16_000;
const THEME_KEY = "tamsel-remote-theme";

export interface ScreenActions {
  retry(): unknown;
  openPlace(id: string): void;
  startAgent(): void;
  openSettings(): void;
  back(): void;
  submit(): void;
  stop(): void;
  /** The message box has changed. */
  edited(): void;
}

export function buildScreens(actions: ScreenActions) {
  const button = (classes: string, click: () => unknown, ...content: (Node | string)[]) =>
    h("button", { type: "button", class: classes, click }, ...content);
  const text = (classes = "") => h("span", { class: classes });

  const pairTitle = h("h1");
  const pairText = h("p", { role: "status" });
  const retry = button("t-btn t-btn--primary t-btn--xl", actions.retry, "Try again");
  const pairing = h(
    "main",
    { class: "phone-pairing" },
    iconElement("phone", 28),
    pairTitle,
    pairText,
    retry,
    h("p", { class: "phone-quiet" }, "Remote access must be enabled in Tamsel on your Mac."),
  );

  const [device, connection] = [text("phone-device"), text("phone-connection")];
  const places = h("select", {
    class: "t-field",
    "aria-label": "Show agents in a project or worktree",
    change: () => actions.openPlace(places.value),
  });
  const newAgent = button(
    "t-btn t-btn--secondary phone-touch",
    actions.startAgent,
    iconElement("plus"),
    "New agent",
  );
  const chats = h("div", { class: "phone-chats" });
  const noChats = h("p", { class: "phone-quiet" }, "No agents yet. Use New agent to start one.");
  const list = h(
    "nav",
    { class: "phone-list", "aria-label": "Agents" },
    h("p", { class: "phone-computer" }, device, connection),
    h("h2", { class: "t-group-label" }, "Project"),
    places,
    h("header", {}, h("h1", { class: "t-section-title" }, "Agents"), newAgent),
    noChats,
    chats,
    h("p", { class: "phone-quiet phone-foot" }, "Running on your Mac"),
  );

  const title = h("h1", { tabindex: -1 }, "Choose an agent");
  const [crumb, runState] = [text("phone-crumb"), text("phone-run-state")];
  const backButton = button(
    "t-icon-btn phone-touch phone-back",
    actions.back,
    iconElement("chevron-left", 20),
  );
  backButton.ariaLabel = "Back to agents";
  const notice = h("p", { class: "phone-notice", role: "status" });
  const conversation = h(
    "div",
    { class: "phone-conversation", tabindex: 0, role: "log", "aria-label": "Conversation" },
    h(
      "div",
      { class: "phone-note" },
      h("h2", {}, "Choose a conversation"),
      h("p", {}, "Open a conversation or start a new agent."),
    ),
  );

  const target = h("p", { class: "phone-target" });
  const input = h("textarea", {
    rows: 1,
    maxlength: LONGEST_TEXT,
    "aria-label": "Message your agent",
    placeholder: "Ask your agent to work on something...",
    input: actions.edited,
    keydown(event: KeyboardEvent) {
      // Ctrl and Cmd both send. Computers open this page too, and it doesn't know their system.
      const { key, control, meta } = strokeOf(event, "");
      if (key !== "Enter" || !(control || meta)) return;
      event.preventDefault();
      actions.submit();
    },
  });
  const [settingsLabel, effort] = [text(), text("phone-effort")];
  const settingsButton = button("t-btn t-btn--plain phone-model", actions.openSettings, settingsLabel, " ▾");
  settingsButton.title = "Agent settings";
  const sendButton = button("t-send phone-touch", actions.submit, iconElement("arrow-up"));
  sendButton.ariaLabel = "Send message";
  const stopButton = button(
    "t-btn t-btn--destructive phone-touch",
    actions.stop,
    iconElement("stop"),
    "Stop",
  );
  const composerError = h("p", { class: "phone-error", role: "alert" });
  const composer = h(
    "div",
    { class: "phone-composer", hidden: true },
    target,
    h(
      "div",
      { class: "t-composer" },
      input,
      h("div", { class: "t-composer__bar" }, settingsButton, effort, sendButton, stopButton),
    ),
    composerError,
  );

  const workspace = h(
    "main",
    { class: "phone-workspace", "data-view": "list", hidden: true },
    list,
    h(
      "section",
      { class: "phone-pane", "aria-label": "Agent conversation" },
      h("header", {}, backButton, h("div", {}, crumb, title), runState),
      notice,
      conversation,
      composer,
    ),
  );

  return {
    element: h("div", { class: "phone-page" }, buildBar(), pairing, workspace),
    workspace,
    device,
    connection,
    places,
    chats,
    noChats,
    title,
    crumb,
    runState,
    notice,
    conversation,
    composer,
    target,
    input,
    settingsLabel,
    effort,
    sendButton,
    stopButton,
    composerError,
    /** The buttons that need a connection. */
    controls: [newAgent, settingsButton, sendButton, stopButton],

    isPairing: () => !pairing.hidden,
    showPairing(): void {
      setText(pairTitle, "Connecting to your Mac");
      setText(pairText, "Checking this browser's remote session.");
      retry.hidden = true;
      show(pairing);
    },
    failPairing(reason: string): void {
      setText(pairTitle, "Connect from your Mac");
      setText(pairText, reason || "In Tamsel, click Remote access and open its pairing link here.");
      retry.hidden = false;
      show(pairing);
    },
    showWorkspace: () => show(workspace),
  };

  function show(screen: HTMLElement): void {
    pairing.hidden = screen !== pairing;
    workspace.hidden = screen !== workspace;
  }
}

function buildBar(): HTMLElement {
  const theme = h("button", {
    type: "button",
    class: "t-icon-btn phone-touch",
    click: () => apply(document.documentElement.dataset.agentTheme === "light" ? "dark" : "light"),
  });
  function apply(chosen: string): void {
    const other = chosen === "light" ? "dark" : "light";
    document.documentElement.dataset.agentTheme = chosen === "light" ? "light" : "tamsel";
    theme.ariaLabel = `Switch to ${other} theme`;
    theme.replaceChildren(iconElement(chosen === "light" ? "moon" : "sun"));
    keep(localStorage, THEME_KEY, chosen);
  }
  apply(readKept(localStorage, THEME_KEY));
  const mark = h("img", { src: "/mark.svg", alt: "", width: 24, height: 24 });
  return h("header", { class: "phone-bar" }, mark, h("strong", {}, "Tamsel"), h("span", {}, "Agents"), theme);
}
