/** How much memory the app and its agents take. Each reading also says how many chats the view may keep loaded. */
import type { MemoryUsage } from "../../../../common/contract/memory-usage.ts";
import { h, setText } from "../../../design/elements.ts";
import { iconElement } from "../../../design/icons.ts";
import { menu } from "../../../design/menu.ts";
import { motionRest } from "../../../design/resting-motion.ts";
import { loaded } from "../model/chats/loaded-chats.ts";
import { element, viewIsShown } from "../model/frame.ts";
import { ownState } from "../model/own-state.ts";

const RAM_POLL_MS = 5000;
/** A reading starts a program, which the start of the app can do without. */
const FIRST_READING_MS = 2000;
/** While the user works in another window, only one tick in so many reads. */
const UNFOCUSED_TICKS = 6;
/** While nothing happens at all, only one tick in so many reads. */
const RESTING_TICKS = 12;
const LABEL = "Memory used by Tamsel and its agents";
const INACTIVE_CHATS = { normal: 8, warning: 2, critical: 0 };

const memory = ownState(() => ({ latest: null as Extract<MemoryUsage, { ok: true }> | null }));

export function buildMemoryChip(): HTMLElement {
  const chip: HTMLElement = h(
    "button",
    {
      id: "agentNavRam",
      type: "button",
      "aria-haspopup": "dialog",
      "aria-expanded": "false",
      "aria-label": LABEL,
      click: () => menu.toggle(chip, () => openPanel(chip)),
    },
    iconElement("chip", 14),
    h("span", { class: "agent-nav-ram-text" }),
  );
  return chip;
}

export function pollMemoryUsage(): void {
  let ticks = 0;
  function readWhileSeen(): void {
    const every = motionRest.isResting ? RESTING_TICKS : document.hasFocus() ? 1 : UNFOCUSED_TICKS;
    if (ticks++ % every === 0 && viewIsShown() && !document.hidden) void refreshMemoryUsage();
  }
  setTimeout(() => {
    readWhileSeen();
    setInterval(readWhileSeen, RAM_POLL_MS);
  }, FIRST_READING_MS);
}

/** A reading that fails leaves the last figure standing. */
export async function refreshMemoryUsage(): Promise<void> {
  const reading = await window.zpAgent.memoryUsage().catch(() => null);
  if (reading?.memoryPressure) {
    loaded.chatById.inactiveLimit = INACTIVE_CHATS[reading.memoryPressure];
    loaded.chatById.trim();
  }
  if (!reading?.ok) return;
  memory.latest = reading;
  const total = formatBytes(reading.totalBytes);
  const chip = element("agentNavRam")!;
  setText(chip.lastElementChild, total);
  chip.ariaLabel = `${LABEL}: ${total}`;
  element("agentRamPop")?.replaceChildren(...panelContent());
}

function openPanel(anchor: HTMLElement): void {
  const content = h("div", { id: "agentRamPop" }, ...panelContent());
  menu.open({ anchor, content, className: "t-menu--panel" }).ariaLabel = LABEL;
  if (!memory.latest) void refreshMemoryUsage();
}

function panelContent(): (Node | string)[] {
  if (!memory.latest) return ["Reading memory..."];
  const { totalBytes, appBytes, agentBytes } = memory.latest;
  const rows = Object.entries({ Total: totalBytes, "Tamsel app": appBytes, Agents: agentBytes });
  const figures = rows.flatMap(([name, bytes]) => [h("dt", {}, name), h("dd", {}, formatBytes(bytes))]);
  return [h("h2", {}, "Memory"), h("dl", {}, ...figures)];
}

function formatBytes(bytes: number): string {
  return bytes >= 1024 ** 3 ? `${(bytes / 1024 ** 3).toFixed(1)} GB` : `${Math.round(bytes / 1024 ** 2)} MB`;
}
