/** What a user sees before their first message. A starter only fills the composer: they send it. */
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { messageBox } from "../../model/chats/message-box.ts";
import { endWelcome } from "../../model/chats/welcome-state.ts";
import { focusedPane, type Pane } from "../../model/panes.ts";
import type { PanePart } from "../../model/view-part.ts";
import { viewOf } from "../pane-view.ts";
import { deviceWords, type Starter, welcomeStarters } from "./welcome-starters.ts";

export const firstWelcome: PanePart = {
  bind: (pane) => messageBox(pane).addEventListener("input", () => markWelcomePick(pane)),
  hears: {
    "send-ended"({ outcome }) {
      if (outcome.ok) endWelcome();
    },
  },
};

export function paintWelcome(pane: Pane): void {
  const { empty } = viewOf(pane);
  if (!empty.classList.contains("is-welcome")) empty.replaceChildren(welcome(window.zpDash.platform));
  empty.classList.remove("is-cta");
  empty.classList.add("is-welcome");
  empty.hidden = false;
  markWelcomePick(pane);
}

/** A starter is marked for as long as the composer holds exactly its words. */
function markWelcomePick(pane: Pane): void {
  const { empty } = viewOf(pane);
  if (empty.hidden) return;
  const typed = messageBox(pane).value;
  for (const card of empty.querySelectorAll<HTMLButtonElement>(".agent-starter")) {
    card.classList.toggle("is-picked", card.value === typed);
    card.ariaPressed = String(card.value === typed);
  }
}

function pickStarter({ prompt }: Starter): void {
  const box = messageBox(focusedPane());
  box.value = prompt;
  box.dispatchEvent(new Event("input", { bubbles: true }));
  box.focus();
  box.setSelectionRange(prompt.length, prompt.length);
}

function welcome(platform: string): HTMLElement {
  const { device } = deviceWords(platform);
  return h(
    "div",
    { class: "agent-welcome" },
    h("h2", {}, "What should your first agent do?"),
    h("p", {}, `Agents do real work on your ${device}. Try one of these, or type your own.`),
    h("div", { class: "agent-starters-label", id: "agentStartersLabel" }, "Try one"),
    h(
      "div",
      { class: "agent-starters", role: "group", "aria-labelledby": "agentStartersLabel" },
      ...welcomeStarters(platform).map(starterCard),
    ),
  );
}

function starterCard(starter: Starter): HTMLElement {
  return h(
    "button",
    {
      type: "button",
      class: "agent-starter",
      value: starter.prompt,
      "data-analytics-id": `welcome_starter_${starter.name}`,
      click: () => pickStarter(starter),
    },
    iconElement(starter.icon),
    h("span", { class: "agent-starter-title" }, starter.title),
    h("span", { class: "agent-starter-sub" }, starter.sub),
  );
}
