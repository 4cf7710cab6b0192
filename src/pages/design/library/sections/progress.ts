/*
 * Demonstrates progress indicators and settings rows, with timers standing in for real work. The
 * markup is built from small helpers, and the wiring then finds the live parts by id or class
 * under the section's root. The transfer bar keeps its fraction and state in a closure and redraws
 * through one function, while the level meter runs on a timer of its own. Downloads and the slow
 * button are handed to shared demo helpers.
 */
import { ring, spinner } from "../../markup.ts";
import { simulatedDownload, wireSlowButton } from "../demos.ts";
import {
  between,
  button,
  caption,
  columns,
  each,
  find,
  findAll,
  onClick,
  row,
  type Section,
  sample,
} from "../section.ts";

const WHOLE_MB = 1600;
const METER_BARS = 24;
/**
 * Each share is a fraction of the whole bar. These add up to 0.68, so part of it stays unfilled.
 * The position picks the chart colour, and the bar and legend both use it, so they agree.
 */
const SHARES = [
  ["Chats", 0.34],
  ["Worktrees", 0.22],
  ["Meetings", 0.12],
] as const;

/**
 * With no id the attribute is left out altogether, so bars that are not wired do not share an
 * empty one.
 */
const bar = (classes: string, id = "") =>
  `<div class="t-bar ${classes}" ${id && `id="${id}"`}><span class="t-bar__fill"></span></div>`;

const titled = (title: string, markup: string) =>
  `<div class="stack stack--wide titled">${caption(title)}${markup}</div>`;

export const progress: Section = {
  id: "progress",
  label: "Progress",
  icon: "download",
  about: "Say how far along it is whenever that is known, and spin only when it isn’t.",
  samples: () => [
    sample(
      `<div>${bar("", "demo-bar")}<div class="t-bar-nums"><span id="demo-size"></span><span id="demo-left"></span></div></div>
      ${row(
        button("Pause", "t-btn--sm", "demo-pause"),
        button("Simulate a failure", "t-btn--sm t-btn--plain", "demo-fail"),
        button("Reset", "t-btn--sm t-btn--plain", "demo-reset"),
      )}`,
      '<div class="t-bar is-active" style="--p: 0.4"><span class="t-bar__fill"></span></div>',
    ),
    sample(
      columns(
        titled(
          "Rings and spinners",
          row(ring(0.25), ring(0.6), ring(1), spinner("sm"), spinner(), spinner("lg")),
        ),
        titled("Shimmer", row('<span class="t-shimmer">Reading the project</span>')),
        titled(
          "Download",
          row('<span class="download"></span>', button("Reset", "t-btn--link bare", "demo-again")),
        ),
      ) +
        columns(
          titled("Indeterminate", bar("t-bar--indet")),
          titled("Skeleton", '<div><div class="t-skeleton"></div></div>'),
          titled("Level", `<div class="t-meter">${"<i></i>".repeat(METER_BARS)}</div>`),
        ) +
        titled(
          "Storage",
          `<div>
            <div class="t-storage">${each(SHARES, ([, share], at) => `<i style="--p: ${share}; --c: var(--chart-${at + 1})"></i>`)}</div>
            <div class="t-legend">${each(SHARES, ([name], at) => `<span style="--c: var(--chart-${at + 1})">${name}</span>`)}</div>
          </div>`,
        ),
      'spinnerElement("sm");\nringElement(0.6);\ndownloadButton(slot, { onStart, onCancel, onDone });',
    ),
  ],
  wire(root) {
    wireBar(root);
    wireMeter(findAll(root, ".t-meter > *"));
    simulatedDownload(find(root, ".download"));
    // Reset starts the demo again on the same slot, looked up afresh at each click.
    onClick(root, "#demo-again", () => simulatedDownload(find(root, ".download")));
  },
};

type Transfer = "active" | "paused" | "failed";

/**
 * Runs the fake transfer. fraction and transfer live in this closure, and show is the one place
 * that sets transfer and draws both, so the bar, the figures and the button label stay in step.
 */
function wireBar(root: HTMLElement): void {
  let fraction = 0.35;
  let transfer: Transfer = "active";

  function show(next: Transfer): void {
    transfer = next;
    const element = find(root, "#demo-bar");
    // Replacing the whole class list drops the previous state class without having to know which
    // it was. A class added to this bar elsewhere would be lost at the next redraw.
    element.className = `t-bar is-${transfer}`;
    element.style.setProperty("--p", String(fraction));
    // At the starting fraction of 0.35 this reads "560 MB of 1.6 GB".
    find(root, "#demo-size").textContent = `${size(fraction * WHOLE_MB)} of ${size(WHOLE_MB)}`;
    find(root, "#demo-left").textContent = timeLeft(transfer, fraction);
    // The label is written into the button's inner span, which leaves the button element and its
    // click listener in place.
    find(root, "#demo-pause > span").textContent = { active: "Pause", paused: "Resume", failed: "Try again" }[
      transfer
    ];
  }

  setInterval(() => {
    // The timer keeps running while paused or failed; this check makes its ticks do nothing, so
    // resuming goes on from the same fraction.
    if (transfer !== "active") return;
    // The sum is capped at exactly 1, so a full bar is drawn for one tick, about 120 ms, before
    // the next one starts over at 0.
    fraction = fraction >= 1 ? 0 : Math.min(1, fraction + between(0.004, 0.018));
    show("active");
  }, 120);
  // Every state but active leads back to active, so the same button serves as Pause, Resume and
  // Try again. After a failure the transfer continues from where it stopped.
  onClick(root, "#demo-pause", () => show(transfer === "active" ? "paused" : "active"));
  onClick(root, "#demo-fail", () => show("failed"));
  // Also sets the bar going again when it was paused or had failed.
  onClick(root, "#demo-reset", () => {
    fraction = 0;
    show("active");
  });
  // Draws the first state at once, so the empty size and time labels do not wait for the first
  // tick.
  show("active");
}

/**
 * Steps of 1000, not 1024: 1600 becomes "1.6 GB" and 560 stays "560 MB".
 */
const size = (mb: number) => (mb >= 1000 ? `${(mb / 1000).toFixed(1)} GB` : `${Math.round(mb)} MB`);

/**
 * The state is tested before the fraction, so a transfer that failed at the very end does not read
 * as done. While active, a full bar takes 20 seconds by this estimate, so half way gives "About 10
 * seconds left".
 */
function timeLeft(transfer: Transfer, fraction: number): string {
  if (transfer === "failed") return "Stopped: the connection dropped";
  if (transfer === "paused") return "Paused";
  return fraction >= 1 ? "Done" : `About ${Math.max(1, Math.ceil((1 - fraction) * 20))} seconds left`;
}

function wireMeter(bars: HTMLElement[]): void {
  let level = 0.5;
  setInterval(() => {
    // Each tick moves the level a little from where it was, so the meter wanders. The limits keep
    // it from going quite empty or full: with 24 bars, 0.05 lights 1 and 0.95 lights 23.
    level = Math.max(0.05, Math.min(level + between(-0.2, 0.2), 0.95));
    for (const [index, one] of bars.entries())
      one.classList.toggle("is-on", index < Math.round(level * bars.length));
  }, 90);
}

const settingsRow = (label: string, sub: string, control: string) =>
  `<div class="t-set-row"><div class="t-set-row__text">${label}<div class="t-set-row__sub">${sub}</div></div>${control}</div>`;

/**
 * The visible label is repeated as aria-label because the button has no text of its own. The
 * boolean is written out as "true" or "false", the form that aria-checked expects.
 */
const switchRow = (label: string, sub: string, on: boolean) =>
  settingsRow(
    label,
    sub,
    `<button type="button" class="t-switch" role="switch" aria-checked="${on}" aria-label="${label}"></button>`,
  );

export const settings: Section = {
  id: "settings",
  label: "Settings rows",
  icon: "settings",
  about: "What it is on the left, its control on the right, and its result beside the control.",
  samples: () => [
    sample(
      `<div class="t-group">
        ${switchRow("Open at login", "Tamsel is ready when you sit down.", true)}
        ${switchRow("Keep awake while agents work", "The display may still sleep.", false)}
        ${settingsRow("Updates", "Checked every few minutes.", `<span class="result"></span>${button("Check for updates", "t-btn--sm", "demo-updates")}`)}
        ${settingsRow("Speech model", "1.6 GB, kept on this computer.", '<span class="download"></span>')}
      </div>`,
      '<div class="t-group"><div class="t-set-row"><div class="t-set-row__text">…</div>…</div></div>',
    ),
  ],
  // The sample must keep the demo-updates id and the download slot, since both are looked up here
  // under this section's own root.
  wire(root) {
    wireSlowButton(root, "#demo-updates", { ms: 1300, result: "Tamsel is up to date" });
    simulatedDownload(find(root, ".download"));
  },
};
