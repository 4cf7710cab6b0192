/** For every login, how much of each allowance is used and when it resets. */

import type { LoginUsage, UsageLogin, UsageWindow } from "../../../common/contract/records/usage.ts";
import { capitalised } from "../../../common/rules/capitalised.ts";
import { resetTime } from "../../../common/rules/clis/reset-time.ts";
import { agentMarkElement } from "../../design/agent-marks.ts";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { clockTime } from "../../shared/formats.ts";
import { cliName, dotted, fmtElapsed, fmtResetAt } from "./formats.ts";
import { cutText, oBar } from "./pieces.ts";

const WARNING_PERCENT = 75;
const OUT_PERCENT = 95;
const NOT_READ = "Could not read the usage windows.";

export function createUsageCard(picked: () => UsageLogin | null) {
  const placeholders = [1, 2, 3].map(() => h("div", { class: "t-skeleton" }));
  const body = h(
    "div",
    { class: "t-group home-usage" },
    h("div", { class: "home-usage-loading", role: "img", "aria-label": "Loading usage" }, ...placeholders),
  );
  const element = h(
    "section",
    { "aria-label": "Usage windows per login" },
    h("header", { class: "home-heading" }, h("h2", {}, "Usage")),
    body,
  );
  let accounts: LoginUsage[] | null = null;
  let isBusy = false;
  let askedAt = 0;
  /** Whether a turn has ended since the last reading began. */
  let isStale = true;

  /** Reads the allowances, unless a reading is under way. */
  async function refresh(): Promise<void> {
    if (isBusy) return;
    // The main process may have read a minute ago, and would answer with what held before the reset.
    const force = isStale || hasReset();
    isBusy = true;
    isStale = false;
    askedAt = Date.now();
    const answer = await window.zpAgent.usageWindows({ force }).catch(() => {
      isStale ||= force;
      return { ok: false, error: "" } as const;
    });
    isBusy = false;
    if (answer.ok) accounts = answer.accounts;
    else if (!accounts?.length) body.replaceChildren(note(answer.error || NOT_READ));
    if (answer.ok) draw();
  }

  function draw(): void {
    if (!accounts) return;
    const blocks = accounts.map((row) => loginBlock(row, isPicked(row, picked())));
    body.replaceChildren(...(blocks.length > 0 ? blocks : [note("No agent logins yet.")]));
  }

  function markStale(): void {
    isStale = true;
  }

  /** Whether an allowance has been reset since the last reading began. */
  function hasReset(): boolean {
    const now = Date.now();
    const hasPassed = (resetsAt = 0) => resetsAt > askedAt && resetsAt <= now;
    return (accounts ?? []).some(
      ({ at, resetsAt, windows }) =>
        hasPassed(resetsAt) ||
        windows.some((each) => hasPassed(each.resetsAt || resetTime(each.resetText, at || askedAt))),
    );
  }

  /** A Home that stays on screen overnight would otherwise still show an allowance as used up. */
  function followResets(): void {
    if (hasReset()) void refresh();
  }

  return { element, refresh, draw, markStale, followResets };
}

const note = (text: string) => h("p", { class: "home-usage-note" }, text);

function isPicked(row: LoginUsage, picked: UsageLogin | null): boolean {
  if (row.cli !== picked?.cli) return false;
  return picked.account ? row.account.trim().toLowerCase() === picked.account : row.id === picked.id;
}

function loginBlock(row: LoginUsage, picked: boolean): HTMLElement {
  const plan = homePlanName(row.plan);
  const who = dotted(row.id !== "default" && row.label, row.account);
  const remark = remarkOn(row);
  return h(
    "div",
    { class: picked ? "home-login is-picked" : "home-login" },
    h(
      "div",
      { class: "home-login-who" },
      agentMarkElement(row.cli),
      h("h3", {}, cliName(row.cli)),
      plan && h("span", { class: "t-badge", "data-tip": `${plan} plan` }, plan),
      who && cutText(who),
    ),
    h("div", { class: "home-windows" }, ...row.windows.map(windowLine), remark && note(remark)),
  );
}

function homePlanName(plan: string): string {
  const word = plan.trim().toLowerCase();
  return word === "api" ? "API" : capitalised(word);
}

function remarkOn({ windows, error, at, resetsAt = 0 }: LoginUsage): string {
  if (windows.length > 0) return error && `Last read ${fmtElapsed(Date.now() - at)} ago. ${error}`;
  const reset = fmtResetAt(resetsAt);
  return `${error || "No usage reported."}${reset && ` Resets ${reset}.`}`;
}

function windowLine({ label, usedPercent: used, resetsAt, resetText, info }: UsageWindow): HTMLElement {
  const level = used >= OUT_PERCENT ? "is-out" : used >= WARNING_PERCENT ? "is-warning" : "";
  const clock = resetTime(resetText, Date.now());
  const reset = fmtResetAt(resetsAt) || (clock ? clockTime(clock) : resetText);
  // A model's name must not break at its hyphen.
  const infoIcon =
    info &&
    h(
      "span",
      { role: "img", "aria-label": info, "data-tip": info.replaceAll("-", "\u2011") },
      iconElement("info", 12),
    );
  return h(
    "div",
    { class: `home-window ${level}` },
    h("span", { class: "home-window-name" }, cutText(capitalised(label)), infoIcon),
    oBar(used / 100),
    h("span", { class: "home-percent" }, `${used}%`),
    cutText(reset && `Resets ${reset}`, "home-reset"),
  );
}
