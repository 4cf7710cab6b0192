/** The Agents section of the sidebar can give its room to the projects, and leave one line behind. */
import { motionScale, reducedMotion } from "../../../../design/motion.ts";
import { readStored, writeStored } from "../../../../shared/page-store.ts";

const AGENTS_MINIMISED_KEY = "tamsel_agent_agents_minimised";

const MOTION_MS = 320;
const EASING = "cubic-bezier(0.22, 1, 0.36, 1)";

export function bindAgentsMinimise(workspace: HTMLElement): void {
  const find = (selector: string) => workspace.querySelector<HTMLElement>(selector)!;
  const button = find("#agentMinimiseBtn");
  const bar = find("#agentBar");
  const projects = find(".agent-pane-section");
  const section = find(".agent-sessions-section");
  let motions: Animation[] = [];

  function choose(minimised: boolean): void {
    for (const motion of motions) motion.cancel();
    const before = { section: section.getBoundingClientRect(), projects: projects.offsetHeight };
    setAgentsMinimised(workspace, minimised);
    writeStored(AGENTS_MINIMISED_KEY, minimised ? "1" : null);
    // The control that was pressed has just left the page.
    (minimised ? bar : button).focus();
    if (!reducedMotion()) motions = minimised ? slideAway(before.section, before.projects) : [riseIn()];
  }

  function riseIn(): Animation {
    return play(section, { opacity: [0, 1], translate: ["0 12px", "0 0"] });
  }

  function slideAway(box: DOMRect, projectsHeight: number): Animation[] {
    const distance = projects.offsetHeight - projectsHeight;
    const heights = [`${projectsHeight}px`, `${projects.offsetHeight}px`];
    const held = (value: string) => [value, value];
    section.style.setProperty(
      "--leaving-top",
      `${box.top - bar.offsetParent!.getBoundingClientRect().top}px`,
    );
    section.classList.add("is-leaving");
    const leaving = play(section, {
      opacity: [1, 0],
      height: held(`${box.height}px`),
      translate: ["0 0", `0 ${distance}px`],
    });
    leaving.onfinish = leaving.oncancel = () => section.classList.remove("is-leaving");
    return [
      leaving,
      play(projects, { minHeight: heights, maxHeight: heights }),
      // Against the growing list this keeps the bar still at the foot of the sidebar.
      play(bar, { opacity: [0, 1], translate: [`0 ${distance}px`, "0 0"] }),
    ];
  }

  button.addEventListener("click", () => choose(true));
  bar.addEventListener("click", () => choose(false));
}

export function restoreAgentsMinimised(workspace: HTMLElement): void {
  setAgentsMinimised(workspace, readStored(AGENTS_MINIMISED_KEY) === "1");
}

function setAgentsMinimised(workspace: HTMLElement, minimised: boolean): void {
  workspace.classList.toggle("agents-minimised", minimised);
  workspace.querySelector("#agentMinimiseBtn")!.ariaExpanded = String(!minimised);
  workspace.querySelector<HTMLElement>("#agentBar")!.hidden = !minimised;
}

function play(element: HTMLElement, frames: PropertyIndexedKeyframes): Animation {
  return element.animate(frames, { duration: MOTION_MS * motionScale(), easing: EASING });
}
