/** What the update on offer brings, and the button that installs it. */
import "./notes.css";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { menu } from "../../design/menu.ts";
import { GAP } from "../../design/placement.ts";
import { onUpdateChange, startUpdate, update } from "./update-state.ts";

const TITLE_ID = "updateNotesTitle";

const cue = () => document.getElementById("updateCue");

/** For a click on the cue: opens the release notes, or closes them. */
export function toggleUpdateNotes(): void {
  const anchor = cue();
  if (anchor) menu.toggle(anchor, openUpdateNotes);
}

/** The release notes stand beside the cue, whatever opens them. */
export function openUpdateNotes(): void {
  const anchor = cue();
  if (!anchor || !update.version) return;
  const shown = offer();
  const listening = new AbortController();
  const close = () => menu.close(true);
  const stopFollowing = onUpdateChange(() => {
    // Every check brings the same offer again, which must not close the notes.
    if (update.stage !== "available" || offer() !== shown) close();
  });
  window.addEventListener("resize", close, { signal: listening.signal });

  const { right, bottom } = anchor.getBoundingClientRect();
  const popover = menu.open({
    anchor,
    point: { x: right + GAP, y: bottom },
    content: content(),
    className: "update-notes",
    onClose() {
      stopFollowing();
      listening.abort();
    },
  });
  popover.setAttribute("aria-labelledby", TITLE_ID);
  popover.querySelector<HTMLElement>(".update-notes__foot button")?.focus();
}

const offer = () => JSON.stringify([update.version, update.notes]);

function content(): HTMLElement {
  const { stage, version, notes, error } = update;
  const hasFailed = stage === "failed";
  const button = (label: string, look: string, click: () => unknown) =>
    h("button", { type: "button", class: `t-btn ${look}`.trim(), click }, label);
  const close = () => menu.close();
  const why = hasFailed && (error || "Something stopped the update. Try again.");
  return h(
    "div",
    { class: hasFailed ? "is-failed" : "" },
    h(
      "div",
      { class: "update-notes__head" },
      iconElement(hasFailed ? "warning" : "download", 20),
      h(
        "div",
        {},
        h("p", {}, hasFailed ? "Update interrupted" : "Update available"),
        h("h2", { id: TITLE_ID }, hasFailed ? "The update could not be installed" : "What's new in Tamsel"),
        h("p", {}, `Version ${version}`),
      ),
      h(
        "button",
        {
          type: "button",
          class: "t-icon-btn t-icon-btn--sm",
          "aria-label": "Close release notes",
          click: close,
        },
        iconElement("x"),
      ),
    ),
    h(
      "div",
      { class: "update-notes__body" },
      why && h("p", { class: "update-notes__failure" }, why),
      notes.length > 0 && h("ul", {}, ...notes.map((note) => h("li", {}, note))),
      !why && notes.length === 0 && h("p", {}, "Release notes are not available for this update."),
    ),
    h(
      "div",
      { class: "update-notes__foot" },
      h("p", {}, "Tamsel will download, install and restart."),
      button("Close", "", close),
      button(hasFailed ? "Try again" : "Update now", "t-btn--primary", () => {
        menu.close(true);
        void startUpdate();
      }),
    ),
  );
}
