/** What the chats of a project or a row have used, in its properties. */
import type { ProjectSpace } from "../../../../../common/contract/records/project.ts";
import type { ProjectProperties } from "../../../../../common/contract/records/usage.ts";
import { roundTokens } from "../../../../../common/rules/chats/format-tokens.ts";
import { h } from "../../../../design/elements.ts";
import { type IconName, iconElement } from "../../../../design/icons.ts";
import { countLabel, dateAndTime, oldReviewsNote } from "../../../../shared/formats.ts";
import { productEvent } from "../../../../shared/product-events.ts";
import { agentIsBusy } from "../../model/chats/chat-activity.ts";
import type { ChatRow } from "../../model/state.ts";
import { noteLine } from "./sheet-parts.ts";

/** A row's chats are saved in its project's folder, so they are counted there. */
export function usageBlock(space: ProjectSpace, chats: ChatRow[], kind: string): HTMLElement {
  const content = h("div", { "aria-live": "polite" });
  function say(icon: IconName, text: string): void {
    content.replaceChildren(
      h("p", { class: "agent-props-state", "data-icon": icon }, iconElement(icon, 14), text),
    );
  }

  async function count(): Promise<void> {
    say("clock", "Counting tokens...");
    productEvent("usage_details_viewed", { report_kind: "project_properties" });
    const request = { repoPath: space.path, chatIds: chats.map(({ id }) => id) };
    const answer = await window.zpAgent.projectProperties(request).catch(() => null);
    if (answer?.ok)
      content.replaceChildren(figures(answer.properties, chats), noteLine(noteOf(answer.properties)));
    else say("warning", answer?.error || "The figures could not be read.");
  }

  if (chats.length > 0) void count();
  else say("info", `No chats in this ${kind} yet.`);
  return h(
    "section",
    { class: "agent-props-usage" },
    h("div", { class: "agent-props-usage-head" }, h("h3", {}, "Usage"), `All chats in this ${kind}`),
    content,
  );
}

function figures({ input, output, cacheRead, answers }: ProjectProperties, chats: ChatRow[]): HTMLElement {
  const working = chats.filter(agentIsBusy).length;
  const figure = (name: string, value: string, ...under: (Node | string | false)[]) =>
    h("div", {}, h("dt", {}, name), h("dd", {}, h("b", {}, value), h("span", {}, ...under)));
  return h(
    "dl",
    { class: "agent-props-figures" },
    figure(
      "Chats",
      String(chats.length),
      working > 0 && h("span", { class: "t-dot t-dot--live" }),
      working > 0 ? `${working} working` : countLabel(chats.length, "chat"),
    ),
    figure("Input", roundTokens(input), `${roundTokens(input - cacheRead)} new`),
    figure("Output", roundTokens(output), countLabel(answers, "answer")),
  );
}

function noteOf({ total, cacheRead, lastActiveAt, unread, oldReviews }: ProjectProperties): string {
  const are = (count: number) => (count === 1 ? "is" : "are");
  return [
    total > 0
      ? `${roundTokens(cacheRead)} of the input was read from cache.`
      : "Token counts show here after the first answer.",
    lastActiveAt > 0 && `Last active ${dateAndTime(lastActiveAt)}.`,
    unread > 0 && `${countLabel(unread, "chat")} could not be read and ${are(unread)} not counted.`,
    oldReviews > 0 && oldReviewsNote(oldReviews),
  ]
    .filter(Boolean)
    .join(" ");
}
