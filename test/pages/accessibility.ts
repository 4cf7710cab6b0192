/** Checks a page with axe-core. A screen's page test calls this once for each state that shows something new. */
import axe from "axe-core";
import { type AppTheme, getTheme } from "../../src/common/rules/looks/agent-appearance.ts";
import { frame } from "./harness.ts";

const THEMES: AppTheme[] = ["tamsel", "light"];

const RULES: axe.RuleObject = {
  // Somebody who controls the computer by voice says the words that they see, so a control's name must have
  // them. By itself axe doesn't check this.
  "label-content-name-mismatch": { enabled: true },
  // A test may show a screen without the page around it, and menus and tooltips lie outside every landmark.
  "landmark-one-main": { enabled: false },
  "page-has-heading-one": { enabled: false },
  region: { enabled: false },
};

/** Fails with every finding on what the page shows now, in the dark and in the light theme. */
export async function assertAccessible(what: string): Promise<void> {
  const { dataset } = document.documentElement;
  const before = { agentTheme: dataset.agentTheme ?? THEMES[0], theme: dataset.theme ?? "dark" };
  const findings: string[] = [];
  for (const theme of THEMES) {
    Object.assign(dataset, { agentTheme: theme, theme: getTheme(theme).tone });
    await finishMotion();
    const { violations } = await axe.run(document, { rules: RULES, resultTypes: ["violations"] });
    findings.push(...violations.flatMap((violation) => describe(violation, theme)));
  }
  Object.assign(dataset, before);
  // Otherwise a picture taken next would show colours halfway between two themes.
  await finishMotion();
  if (findings.length > 0) throw new Error(`Not accessible: ${what}\n${findings.join("\n")}`);
}

/** Brings all motion to its end. Colours are judged as they end up, not halfway through a fade. */
async function finishMotion(): Promise<void> {
  await frame();
  for (const animation of document.getAnimations()) {
    if (Number.isFinite(animation.effect?.getComputedTiming().endTime)) animation.finish();
    // A pulse never ends. Its colours are at their fullest where it begins.
    else Object.assign(animation, { currentTime: 0 }).pause();
  }
  await frame();
}

function describe({ id, impact, nodes }: axe.Result, theme: AppTheme): string[] {
  return nodes.map(({ target, any, all, none }) => {
    const reasons = [...any, ...all, ...none].map(({ message }) => message).join("; ");
    return `  ${id} (${impact}, ${theme}) at ${target.join(" ")}: ${reasons}`;
  });
}
