/** How many tokens a chat has used, and how they divide between its models. */
import type { Answer } from "../../../../common/contract/answers.ts";
import type { ChatProperties, ModelShare } from "../../../../common/contract/records/usage.ts";
import { shownName } from "../../../../common/rules/chats/agent-chat-name.ts";
import { roundTokens } from "../../../../common/rules/chats/format-tokens.ts";
import { h } from "../../../design/elements.ts";
import { countLabel, dateAndTime, oldReviewsNote } from "../../../shared/formats.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { productEvent } from "../../../shared/product-events.ts";
import { agentIsBusy } from "../model/chats/chat-activity.ts";
import { addressOf, findChat } from "../model/chats/listed-chats.ts";
import { FIGURES_UNREAD, iconLine, panelHead, panelNote, repaint } from "./panel-parts.ts";
import { openSidePanel } from "./side-panel.ts";

/** A smaller share of the ring would not be seen. The legend has the true figure. */
const LEAST_SLICE = 0.02;
const SLICE_GAP = 0.006;

export async function prepareProperties(anchor: HTMLElement, chatId: string): Promise<() => void> {
  const content = h("div");
  async function refresh(): Promise<void> {
    const answer = await answerOf(window.zpAgent.chatProperties(addressOf(chatId)!));
    const chat = findChat(chatId);
    repaint(content, propertiesOf(answer, chat !== null && agentIsBusy(chat)));
  }

  await refresh();
  return () => {
    const label = `Properties of ${shownName(findChat(chatId))}`;
    openSidePanel({ anchor, label, className: "agent-chat-props", content, refresh });
    productEvent("usage_details_viewed", { report_kind: "chat_properties" });
  };
}

function propertiesOf(answer: Answer<{ properties: ChatProperties }>, live: boolean): (Node | false)[] {
  if (!answer.ok) return [panelHead("Properties"), iconLine("warning", answer.error || FIGURES_UNREAD)];
  const { input, output, cacheRead, answers, startedAt, models, oldReviews } = answer.properties;
  const answerWords = countLabel(answers, "answer");
  const started = startedAt > 0 && dateAndTime(startedAt);
  const noAnswers = live ? "Working on the first answer" : "No answers yet";
  const counting =
    live && h("span", { class: "t-badge t-badge--accent" }, h("span", { class: "t-dot" }), "Counting");
  const head = panelHead(
    "Properties",
    answers ? `${answerWords}${started && ` · started ${started}`}` : noAnswers,
  );

  if (models.length === 0) {
    const why = answers
      ? "This chat was saved without token counts."
      : "Token counts show here after the first answer.";
    return [head, figures(figure("Input", 0, counting), figure("Output", 0)), iconLine("info", why)];
  }
  return [
    head,
    figures(
      figure("Input", input, `${roundTokens(input - cacheRead)} new`),
      figure("Output", output, counting || answerWords),
    ),
    panelNote(`${roundTokens(cacheRead)} of the input was read from cache.`),
    ...(models.length === 1 ? [onlyModel(models[0]!)] : shareByModel(answer.properties)),
    oldReviews > 0 && panelNote(oldReviewsNote(oldReviews)),
  ];
}

function figures(...boxes: HTMLElement[]): HTMLElement {
  return h("dl", { class: "agent-chat-figures" }, ...boxes);
}

function figure(name: string, tokens: number, under?: Node | string | false): HTMLElement {
  return h("div", {}, h("dt", {}, name), h("dd", {}, h("b", {}, roundTokens(tokens)), under));
}

function onlyModel({ label, role }: ModelShare): HTMLElement {
  return iconLine(
    "cube",
    role === "Reviewer" ? `All tokens by ${label}, the reviewer` : `All answers by ${label}`,
  );
}

function shareByModel({ models, total }: ChatProperties): HTMLElement[] {
  const ring = h(
    "div",
    { class: "agent-chat-ring", "aria-hidden": "true" },
    h("b", {}, roundTokens(total)),
    "tokens",
  );
  ring.style.setProperty("--slices", slices(models, total));
  return [
    panelHead("Share by model", "input + output"),
    h("div", { class: "agent-chat-shares" }, ring, h("ul", {}, ...models.map(legendRow))),
  ];
}

/** The stops of a conic gradient, with a gap after each slice. */
function slices(models: ModelShare[], total: number): string {
  const seen = models.map((model) => Math.max(LEAST_SLICE, model.total / total));
  const whole = seen.reduce((sum, share) => sum + share);
  let end = 0;
  const stops = seen.map((share, at) => {
    end += share / whole;
    return `${colourAt(at)} 0 ${end - SLICE_GAP}turn, transparent 0 ${end}turn`;
  });
  return stops.join();
}

function legendRow({ label, role, pct, total }: ModelShare, at: number): HTMLElement {
  const percent = pct === 0 ? "<1%" : `${pct}%`;
  const tokens = `${roundTokens(total)} tokens`;
  return h(
    "li",
    { "aria-label": `${label}, ${role}, ${percent} of this chat, ${tokens}` },
    h("div", { class: "agent-side-row", style: `--c: ${colourAt(at)}` }, h("span", {}, label), percent),
    panelNote(h("span", { class: "t-badge" }, role), ` ${tokens}`),
  );
}

function colourAt(place: number): string {
  return `var(--chart-${Math.min(place + 1, 3)})`;
}
