/** Every figure of Home that comes from the saved chats. One answer of the main process fills them all. */
import type { AgentUsageSummary } from "../../../common/contract/records/usage.ts";
import { accountKey, loginFilter } from "../../../common/rules/usage/usage-keys.ts";
import { h, setText } from "../../design/elements.ts";
import { countLabel, fmtInt } from "../../shared/formats.ts";
import { createAccountPicker } from "./account-picker.ts";
import { cliName, dotted, fmtTokens } from "./formats.ts";
import { createInsightBlocks, type Insights } from "./insight-blocks.ts";
import { figureCard, type HomeRange } from "./pieces.ts";

const PERIODS = { "7d": "week", "30d": "month", all: "totals" } as const;
const NOTHING: Insights = {
  daily: [],
  chartDays: 0,
  hours: [],
  models: [],
  projects: [],
  durations: [],
  totals: { durationMs: 0 },
};

export interface FigureParts {
  projectFolders(): string[];
  range(): HomeRange;
  onAccountChosen(): void;
}

export function createAgentFigures({ projectFolders, range, onAccountChosen }: FigureParts) {
  const tokens = figureCard("Tokens");
  const turns = figureCard("Agent turns");
  const note = h("p", { class: "home-note", hidden: true });
  const blocks = createInsightBlocks();
  const picker = createAccountPicker(() => {
    onAccountChosen();
    void refresh();
  });
  let summary: AgentUsageSummary | null = null;
  let isBusy = false;
  let isAskedAgain = false;
  setText(tokens.line, "Input and output, every project");

  /**
   * Runs one request at a time. If more are asked for in the meantime, one follows, so that the figures fit
   * the last choice.
   */
  async function refresh(): Promise<void> {
    isAskedAgain = isBusy;
    if (isBusy) return;
    isBusy = true;
    const login = loginFilter(picker.picked());
    const answer = await window.zpAgent
      .usageSummary({ repoPaths: projectFolders(), login })
      .catch(() => null);
    if (answer?.ok) picker.setList(answer.logins, answer.summary.accounts);
    isBusy = false;
    if (accountKey(picker.picked()) === accountKey(login)) {
      if (answer?.ok) draw(answer.summary);
      else if (!summary) drawUnavailable();
    }
    if (isAskedAgain) await refresh();
  }

  function draw(next: AgentUsageSummary): void {
    // Nothing is drawn when nothing has changed, which is mostly so: Home is opened all day long.
    if (JSON.stringify(next) === JSON.stringify(summary)) return;
    const isFirst = !summary;
    summary = next;
    drawRange({ countUp: isFirst });
    blocks.draw(next, { whose: picker.picked()?.name ?? "", grow: isFirst });
    setText(note, untrackedNote(next));
    note.hidden = !note.textContent;
  }

  function drawRange({ countUp = false } = {}): void {
    if (!summary) return;
    const period = summary[PERIODS[range()]];
    if (countUp) {
      tokens.animateVal(period.tokens, fmtTokens);
      turns.animateVal(period.turns, fmtInt);
    } else {
      tokens.setVal(fmtTokens(period.tokens));
      turns.setVal(fmtInt(period.turns));
    }
    setText(tokens.line, `${fmtTokens(period.input)} in · ${fmtTokens(period.output)} out`);
    setText(turns.line, dotted(countLabel(period.chats, "chat"), countLabel(period.projects, "project")));
  }

  /** Shows dashes. Zeros would claim that nothing was used. */
  function drawUnavailable(): void {
    blocks.draw(NOTHING, { whose: "", grow: false });
    tokens.setVal("-");
    turns.setVal("-");
    setText(tokens.line, "Could not read the saved chats");
  }

  return {
    picker,
    note,
    cards: [tokens.element, turns.element],
    insights: blocks.element,
    refresh,
    drawRange,
  };
}

function untrackedNote({ login }: AgentUsageSummary): string {
  if (!login?.untracked) return "";
  const turns = countLabel(login.untracked, `older ${cliName(login.cli)} turn`);
  const verb = login.untracked === 1 ? "counts" : "count";
  return `Tamsel records which account ran each turn from this update on. ${turns} ${verb} under All accounts only.`;
}
