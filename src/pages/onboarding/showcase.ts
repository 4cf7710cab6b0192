/** What Tamsel does, in small pictures of the app beside the sign-in form. Nothing in them can be pressed. */

import { type AgentCli, CLI_FACTS } from "../../common/rules/clis/agent-clis.ts";
import { agentMarkElement } from "../design/agent-marks.ts";
import { h } from "../design/elements.ts";
import { type IconName, iconElement } from "../design/icons.ts";
import type { Slide } from "./carousel.ts";

type Computer = Pick<Window["zp"], "cloudIsLocal" | "dictationSupported">;

/** Connectors need the cloud service, so their slide is left out without it. */
export function showcaseSlides({ cloudIsLocal, dictationSupported }: Computer): Slide[] {
  const slides = cloudIsLocal
    ? [sideBySide(), page(), review()]
    : [agents(), connectors(), schedules(), reviewer()];
  return dictationSupported ? [...slides, dictation()] : slides;
}

/** For a user who knows the app, and waits for the speech model after an update. */
export function tourSlides(): Slide[] {
  return [agentsAtWork(), dictation(), alerts()];
}

function sideBySide(): Slide {
  const pane = (cli: AgentCli, branch: string, task: string, ...steps: Node[]) =>
    card(
      h("div", { class: "mock__title" }, agentMarkElement(cli), branch),
      h("p", { class: "mock__message" }, task),
      ...steps,
    );
  const step = (icon: IconName, text: string) =>
    h("div", { class: "mock__step" }, iconElement(icon, 12), text);
  return {
    name: "Side by side",
    title: "Several agents, side by side",
    body: "Claude Code, Codex and others work at once, each on a branch of its own.",
    picture: h(
      "div",
      { class: "mock-panes" },
      pane("claude", "prices", "Show prices in euros", step("check", "shop.ts +24 -6"), badge("Done")),
      pane("codex", "search", "Add a search", step("terminal", "npm test"), badge("Working", "accent")),
    ),
  };
}

function page(): Slide {
  const line = (name: string, price: string) => h("div", { class: "mock__line" }, name, h("b", {}, price));
  return {
    name: "Page",
    title: "See the change at once",
    body: "The page that your agent works on stands beside the chat, and follows each edit.",
    picture: h(
      "div",
      { class: "mock-stack" },
      h("p", { class: "mock mock--said" }, "The total is a cent too high."),
      card(
        h("div", { class: "mock__search" }, iconElement("globe", 14), "localhost:5173"),
        line("Mug, speckled", "€29.97"),
        line("Enamel pin", "€4.20"),
        line("Total", "€34.17"),
      ),
    ),
  };
}

function review(): Slide {
  return {
    name: "Review",
    title: "A second pair of eyes",
    body: "Another model reads what has changed, and your agent mends what it finds.",
    picture: card(
      h("div", { class: "mock__title" }, "1 thing to fix", badge("Ask agent to fix", "accent")),
      h("p", { class: "mock__message" }, "Books are taxed at 7 %, so their total is now too high."),
      h("code", { class: "mock__code is-removed" }, "- return net * 1.19;"),
      h("code", { class: "mock__code" }, "+ return net * (1 + line.tax);"),
    ),
  };
}

function agentsAtWork(): Slide {
  return {
    name: "Agents",
    title: "Several agents at once",
    body: "Each works in a chat of its own, and you see at a glance how far they are.",
    picture: card(
      row(agentMarkElement("claude"), "Fix the checkout test", "shop", badge("Working", "accent")),
      row(agentMarkElement("codex"), "Speed up the search", "docs", badge("Needs you", "amber")),
      row(agentMarkElement("kimi"), "Update dependencies", "shop", badge("Done")),
    ),
  };
}

function alerts(): Slide {
  return {
    name: "Alerts",
    title: "Told when you are needed",
    body: "Go on with something else. Tamsel calls you when an agent has finished or has a question.",
    picture: card(
      row(iconElement("bell"), "Speed up the search", "Asks to run a command", badge("Needs you", "amber")),
    ),
  };
}

function agents(): Slide {
  const agent = (cli: AgentCli, account: string) =>
    row(agentMarkElement(cli), CLI_FACTS[cli].label, account, badge("Signed in", "accent"));
  return {
    name: "Agents",
    title: "Your agents, without the terminal",
    body: "Tamsel finds the coding agents on this Mac and runs them as chats inside your projects, just as you set them up.",
    picture: card(
      agent("claude", "sam@example.com"),
      agent("codex", "sam@work.example"),
      agent("opencode", "sam@example.com"),
      foot(...["Logins", "Settings", "Skills"].map((kept) => h("span", {}, iconElement("check", 12), kept))),
    ),
  };
}

function connectors(): Slide {
  const apps: [IconName, string][] = [
    ["calendar", "Calendar"],
    ["chat", "Team chat"],
    ["bug", "Issues"],
    ["note", "Docs"],
    ["table", "Sheets"],
    ["branch", "Code"],
  ];
  return {
    name: "Connectors",
    title: "Connect the apps you work in",
    body: "Let an agent read the ticket, check the calendar or post the update. You choose the accounts for each chat.",
    picture: card(
      h("div", { class: "mock__search" }, iconElement("search", 14), "Search apps"),
      h(
        "div",
        { class: "mock__apps" },
        ...apps.map(([icon, name]) => h("div", {}, tile(iconElement(icon, 20)), name)),
      ),
    ),
  };
}

function schedules(): Slide {
  return {
    name: "Schedules",
    title: "Work that starts by itself",
    body: "Give an instruction a time or a rhythm, and find the result waiting in a chat.",
    picture: card(
      row(iconElement("bug"), "Triage new issues", "Weekdays at 9:00", badge("Running", "accent")),
      row(iconElement("cube"), "Update dependencies", "Monday at 7:30", badge("Scheduled")),
      row(iconElement("note"), "Draft release notes", "Friday at 16:00", badge("Needs you", "amber")),
    ),
  };
}

function reviewer(): Slide {
  const option = (cli: AgentCli, mark: Node | string = "") =>
    h("div", { class: "mock__option" }, agentMarkElement(cli), h("span", {}, CLI_FACTS[cli].label), mark);
  return {
    name: "Reviewer",
    title: "A second pair of eyes",
    body: "Pick another model to review each turn's changes, and let the first one mend what it finds.",
    picture: h(
      "div",
      { class: "mock-stack" },
      h(
        "div",
        { class: "mock mock--menu" },
        option("claude"),
        option("codex", iconElement("check", 14)),
        option("kimi"),
      ),
      composer(
        "Move the search into its own process",
        badge("Claude Code"),
        badge("Reviewer: Codex", "accent"),
      ),
    ),
  };
}

function dictation(): Slide {
  const bars = [6, 12, 18, 10, 16, 8, 14, 6].map((height) => h("i", { style: `height: ${height}px` }));
  return {
    name: "Dictation",
    title: "Say it instead",
    body: "Hold a key and speak. Your words are recognised on this Mac and typed wherever the cursor is.",
    picture: h(
      "div",
      { class: "mock-stack" },
      h("div", { class: "mock mock--listening" }, iconElement("mic", 14), ...bars),
      composer("Find out why the checkout test fails on Fridays", badge("Claude Code")),
    ),
  };
}

const card = (...content: Node[]) => h("div", { class: "mock" }, ...content);
const tile = (picture: Node) => h("span", { class: "mock__tile" }, picture);
const foot = (...content: Node[]) => h("div", { class: "mock__foot" }, ...content);
const badge = (text: string, tone?: "accent" | "amber") =>
  h("span", { class: tone ? `t-badge t-badge--${tone}` : "t-badge" }, text);

function row(picture: Node, name: string, detail: string, state: Node): HTMLElement {
  return h("div", { class: "mock__row" }, tile(picture), h("div", {}, name, h("small", {}, detail)), state);
}

function composer(message: string, ...choices: Node[]): HTMLElement {
  const send = h("span", { class: "mock__send" }, iconElement("arrow-up", 14));
  return card(
    h("p", { class: "mock__message" }, message),
    h("div", { class: "mock__bar" }, ...choices, send),
  );
}
