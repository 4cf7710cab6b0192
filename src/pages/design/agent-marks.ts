/**
 * Each agent CLI's mark. A mark with colours is written twice, as `is-color` and `is-mono`, and the style
 * sheet shows the one that fits the theme. So a change of theme needs no redraw.
 */
import { AGENT_CLIS, CLI_FACTS } from "../../common/rules/clis/agent-clis.ts";
import { COPY_ID, colourMarks, monoMarks } from "./agent-mark-paths.ts";
import { classNames, parseMarkup } from "./markup-text.ts";

export const TamselAgentMarks = createAgentMarks();

/** The mark as an icon that follows the theme, by the CLI's id or its shown name. Empty for any other agent. */
export const agentMarkElement = (agent: string | null | undefined, cls?: string): DocumentFragment =>
  parseMarkup(TamselAgentMarks.markup(agent, classNames("t-icon t-mark", cls)));

function createAgentMarks() {
  // Gradients are found by id, and one inside a hidden copy would paint nothing, so every copy has its own.
  let copies = 0;

  function markup(agent: string | null | undefined, className?: string): string {
    const cli = AGENT_CLIS.find((id) => agent === id || agent === CLI_FACTS[id].label);
    if (!cli) return "";
    const colour = colourMarks[cli];
    const monoClasses = classNames(className, colour && "is-mono");
    const mono = `<svg class="${monoClasses}" viewBox="0 0 24 24" fill-rule="evenodd" aria-hidden="true"><path d="${monoMarks[cli]}"/></svg>`;
    if (!colour) return mono;
    copies += 1;
    const drawing = colour.replaceAll(COPY_ID, `agent-mark-${copies}`);
    return `<svg class="${classNames(className, "is-color")}" viewBox="0 0 24 24" aria-hidden="true">${drawing}</svg>${mono}`;
  }

  return { markup };
}
