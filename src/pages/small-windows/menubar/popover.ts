import type { BackendEvent } from "../../../common/contract/records/backend.ts";
import { h, setText } from "../../design/elements.ts";
import { type IconName, iconElement } from "../../design/icons.ts";
import { buildUsageStrip } from "./usage-strip.ts";

const STATUS_WORDS = {
  idle: "Ready",
  recording: "Listening…",
  transcribing: "Formatting…",
  offline: "Disconnected",
};

export function buildPopover(): HTMLElement {
  const { zpMenu, zpBackend } = window;
  const usage = buildUsageStrip();
  const status = h(
    "span",
    { class: "menubar-status", role: "status", "data-state": "offline" },
    "connecting…",
  );
  const action = (id: string, icon: IconName, label: string, click: () => unknown) =>
    h("button", { id, type: "button", class: "menubar-action", click }, iconElement(icon), label);

  const popover = h(
    "main",
    { class: "menubar" },
    h("h1", {}, h("img", { src: "/icon.svg", alt: "" }), "Tamsel"),
    usage.element,
    h(
      "nav",
      { "aria-label": "Actions" },
      action("aDash", "home", "Open dashboard", () => zpMenu.openDashboard()),
      action("aSetup", "settings", "Set up & permissions", () => zpMenu.setup()),
      action("aQuit", "log-out", "Quit Tamsel", () => zpMenu.quit()),
    ),
    h("footer", {}, status, "On-device"),
  );

  zpMenu.onOpen(({ side, x }) => {
    popover.dataset.side = side;
    popover.style.setProperty("--icon-x", `${x}px`);
    (document.activeElement as HTMLElement | null)?.blur();
    usage.refresh();
  });
  zpBackend.onEvent((event) => {
    const state = statusAfter(event);
    if (!state) return;
    status.dataset.state = state;
    setText(status, STATUS_WORDS[state]);
  });
  return popover;
}

function statusAfter(event: BackendEvent): keyof typeof STATUS_WORDS | undefined {
  if (event.type === "backend_ready") return "idle";
  if (event.type === "backend_offline") return "offline";
  return (["idle", "recording", "transcribing"] as const).find(
    (state) => event.type === "state" && event.state === state,
  );
}
