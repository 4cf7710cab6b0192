/** What the "/" picker draws: its rows, the footer, and what it says when it has no row. */
import type { AgentCli, Skill } from "../../../../../common/contract/records/clis.ts";
import type { Match, Offer, Ranking } from "../../../../../common/rules/composer/skill-match.ts";
import {
  type NamedSpan,
  ownerLabel,
  ownersOf,
  withArticle,
} from "../../../../../common/rules/composer/skill-names.ts";
import { h } from "../../../../design/elements.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";

export interface Row extends Offer {
  icon?: IconName;
}

export function rowElements({ groups }: Ranking<Row>): HTMLElement[] {
  return groups.flatMap(({ label, matches }) => [
    ...(label ? [h("div", { class: "t-menu__label", "aria-hidden": "true" }, label)] : []),
    ...matches.map(option),
  ]);
}

export function footer({ total }: Ranking<Row>, shown: number, query: string): HTMLElement {
  const key = (sign: string, does: string) => h("span", {}, h("kbd", {}, sign), ` ${does}`);
  const matches =
    shown < total ? `Best ${shown} of ${total} matches` : `${total} ${total === 1 ? "match" : "matches"}`;
  const count = query ? matches : `${total} skills and commands. Type to narrow.`;
  return h(
    "div",
    { class: "agent-slash__foot" },
    h("span", { class: "agent-slash__count" }, shown > 0 && count),
    ...(shown > 0 ? [key("↑↓", "move"), key("⏎", "use")] : []),
    key("esc", "close"),
  );
}

export function lookingMessage(): HTMLElement {
  return message(["Looking for skills…"]);
}

/** `builtIn` is the best match among the skills that only another agent can run. */
export function noMatchMessage(query: string, builtIn: Skill | undefined): HTMLElement {
  if (!builtIn)
    return message(
      ["No skill matches ", h("code", {}, `/${query}`)],
      "Press Return to send it as plain text, or delete to see all skills.",
    );
  const owner = ownersOf(builtIn);
  return message(
    [h("code", {}, `/${builtIn.name}`), ` is built into ${owner}, so it only works in ${owner} chats`],
    "Press Return to send your text as it is, or switch this chat's model.",
  );
}

export function noteContent(skill: Skill, cli: AgentCli): Node[] {
  const words = ` is ${withArticle(ownersOf(skill))} skill. ${ownerLabel(cli)} will be given its instructions for this message.`;
  return [iconElement("sparkle", 12), h("span", {}, h("strong", {}, skill.name), words)];
}

/** The invisible character at the end gives a last line break its height. */
export function tintedText(text: string, names: NamedSpan[]): (Node | string)[] {
  const pieces = names.flatMap(({ start, end }, at) => [
    text.slice(names[at - 1]?.end ?? 0, start),
    h("mark", {}, text.slice(start, end)),
  ]);
  return names.length > 0 ? [...pieces, `${text.slice(names.at(-1)!.end)}\u200b`] : [];
}

function option({ row, marks }: Match<Row>): HTMLElement {
  const letters = [...row.name].map((letter, at) => (marks.includes(at) ? h("b", {}, letter) : letter));
  return h(
    "div",
    { class: "agent-slash__row", role: "option" },
    iconElement(row.icon ?? "sparkle", 14),
    h("span", { class: "agent-slash__name" }, "/", ...letters),
    h("span", { class: "agent-slash__about" }, row.description),
    h("span", { class: "agent-slash__source" }, ownersOf(row)),
  );
}

function message(words: (Node | string)[], advice = ""): HTMLElement {
  return h("div", { class: "agent-slash__message", role: "status" }, h("div", {}, ...words), advice);
}
