/** The effort slider. Every model is drawn on the same six steps, so a level always sits in the same place. */
import type { EffortLevel } from "../../../../../common/contract/records/clis.ts";
import { effortLabel } from "../../../../../common/rules/clis/effort-levels.ts";
import { h } from "../../../../design/elements.ts";
import { activeRole, type RoleState } from "../../model/settings/composer-settings.ts";
import { setEffort } from "../../model/settings/settings-changes.ts";

const LOWER_STEPS: EffortLevel[] = ["low", "medium", "high", "xhigh", "max"];
const KEY_STEPS: Record<string, number> = { ArrowRight: 1, ArrowUp: 1, ArrowLeft: -1, ArrowDown: -1 };

/** `levelWord` follows the knob while it moves; the level is saved when the knob is let go. */
export function effortSlider(role: RoleState, levelWord: HTMLElement): HTMLElement {
  const steps = stepsFor(role);
  const allowed = steps.flatMap((step, index) => (role.levels.includes(step) ? index : []));
  const snap = (index: number) => allowed.findLast((step) => step <= index) ?? allowed[0];
  const share = (index: number) => String(index / Math.max(1, steps.length - 1));

  const dots = steps.map((_, index) => {
    const dot = h("span", { class: "agent-effort__dot" });
    dot.style.setProperty("--at", share(index));
    dot.classList.toggle("is-locked", !allowed.includes(index));
    return dot;
  });
  const range = h("input", {
    type: "range",
    min: 0,
    max: steps.length - 1,
    value: 0,
    disabled: !role.on || allowed.length === 0 || steps.length === 1,
    "aria-label": role.role === "agent" ? "Agent effort" : "Reviewer effort",
    "aria-valuetext": "No effort setting",
    "data-focus": "slider",
  });
  const locked = h("span", { class: "agent-effort__locked", hidden: allowed.at(-1) === steps.length - 1 });
  locked.style.setProperty("--at", share(allowed.at(-1) ?? -steps.length));
  const fill = h("span", { class: "agent-effort__fill", hidden: !allowed.length });
  const knob = h("span", { class: "agent-effort__knob", hidden: !allowed.length });
  const track = h("span", { class: "agent-effort__track" }, locked, fill);
  const slider = h("div", { class: "agent-effort" }, track, ...dots, range, knob);

  function show(index: number | undefined): void {
    const step = index === undefined ? undefined : steps[index];
    if (index === undefined || !step) return;
    const isTop = step === "ultra" || step === "ultracode";
    range.valueAsNumber = index;
    range.ariaValueText = effortLabel(step);
    slider.style.setProperty("--at", share(index));
    slider.classList.toggle("is-top", isTop);
    for (const [place, dot] of dots.entries()) dot.classList.toggle("is-passed", place < index);
    if (!role.on) return;
    levelWord.textContent = effortLabel(step);
    levelWord.classList.toggle("is-top", isTop);
  }

  function commit(): void {
    const step = steps[range.valueAsNumber];
    if (step && step !== activeRole(role.role).effort) setEffort(role.role, step);
  }

  range.addEventListener("input", () => show(snap(range.valueAsNumber)));
  range.addEventListener("change", commit);
  // Snapping would pull an arrow key's step back from a level that the model lacks, and so bar the levels above.
  range.addEventListener("keydown", (event) => {
    const by = KEY_STEPS[event.key];
    if (!by) return;
    event.preventDefault();
    show(allowed[allowed.indexOf(range.valueAsNumber) + by]);
    commit();
  });
  const current = role.effort ? steps.indexOf(role.effort) : 0;
  show(snap(current));
  // A level below the first step keeps its own word until the knob is moved.
  if (current < 0 && role.on) levelWord.textContent = effortLabel(role.effort);
  return slider;
}

/** Cursor's levels are its model's variants, and follow no common ladder. */
function stepsFor({ choice, levels }: RoleState): EffortLevel[] {
  if (choice?.cli === "cursor" && levels.length) return levels;
  return [...LOWER_STEPS, levels.includes("ultra") ? "ultra" : "ultracode"];
}
