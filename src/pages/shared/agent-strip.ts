/** The line over a page that an agent opened, with the button that takes it from the agent or hands it back. */
import "./agent-strip.css";
import {
  type AgentOwner,
  type AgentStripWords,
  agentStripText,
} from "../../common/rules/preview/agent-strip.ts";
import { h, setText } from "../design/elements.ts";

export function createAgentStrip(changeHands: (command: AgentStripWords["command"]) => unknown) {
  let command: AgentStripWords["command"] = "take-over";
  const dot = h("span", { class: "t-dot agent-tab-dot" });
  const text = h("span", { class: "agent-strip__text" });
  const button = h("button", {
    type: "button",
    class: "t-btn t-btn--sm t-btn--secondary",
    click: () => changeHands(command),
  });
  const element = h("div", { class: "agent-strip", hidden: true }, dot, text, button);

  return {
    element,
    /** Hidden for a tab of the user's own. */
    draw(owner: AgentOwner | null | undefined): void {
      const words = agentStripText(owner);
      element.hidden = !words;
      if (!owner || !words) return;
      command = words.command;
      dot.dataset.state = dotOf(owner);
      text.dataset.tip = words.text;
      setText(text, words.text);
      setText(button, words.action);
    },
  };
}

export function dotOf({ busy, takenOver }: AgentOwner): "taken" | "busy" | "idle" {
  if (takenOver) return "taken";
  return busy ? "busy" : "idle";
}
