import "./relay-line.css";
import type { RelayLine } from "../../../../../common/contract/records/chat-work.ts";
import { oneLine } from "../../../../../common/rules/one-line.ts";
import { h } from "../../../../design/elements.ts";
import { iconElement } from "../../../../design/icons.ts";
import { announce } from "../../model/view-events.ts";

const WORDS_UNKNOWN = "a note (this agent does not show the words it sent)";
const WHY_UNSURE =
  "The main agent's message tool reported an error. The note may not have reached the helper. Open its chat to check.";

/** A note that the main agent passed to one of its helpers by itself. */
export function relayLine(line: RelayLine, chatId: string): HTMLElement {
  const { helperMessageId: messageId, state, textKnown } = line;
  const name = line.helperName.trim() || "a helper";
  const text = oneLine(line.text) || WORDS_UNKNOWN;
  const delivered = state === "delivered";
  const open = () => announce({ kind: "helper-asked", chatId, messageId });
  return h(
    "div",
    { class: "agent-relay" },
    iconElement("chat", 14),
    h(
      "span",
      { class: "agent-relay-words", "data-tip": `To ${name}: ${text}` },
      "To ",
      h("b", {}, name),
      ": ",
      h("span", { class: textKnown ? null : "is-unknown" }, text),
    ),
    h(
      "span",
      { class: `t-badge ${delivered ? "" : "t-badge--amber"}` },
      iconElement(delivered ? "check" : "warning", 12),
      delivered ? "Delivered" : "Delivery unknown",
    ),
    messageId !== "" &&
      h(
        "button",
        {
          type: "button",
          class: "t-btn t-btn--sm t-btn--link",
          "aria-label": `Open ${name}'s chat`,
          click: open,
        },
        "Open chat",
      ),
    !delivered && h("p", { class: "agent-relay-why" }, WHY_UNSURE),
  );
}
