/**
 * Shown after an update that brought a new speech engine, until its model is there. The backend owns the
 * download and its retries.
 */
import { h } from "../design/elements.ts";
import { iconElement } from "../design/icons.ts";
import { spinnerElement } from "../design/markup.ts";
import { type ModelStatus, readModelStatus, statusLine } from "../shared/model-status.ts";
import { buildCarousel } from "./carousel.ts";
import { createDownloadAnalytics } from "./download-analytics.ts";
import { forThisComputer } from "./rewording.ts";
import { tourSlides } from "./showcase.ts";

const POLL_MS = 800;
/** Long enough to read that the model is ready. */
const HAND_OVER_MS = 1000;

const LEDE =
  "Dictation now runs on Apple's on-device speech. Its model for your language downloads once, then Tamsel is ready again.";
const NOTE = "You can keep using your Mac. Tamsel opens when this is done.";

/** Follows the download from now on, until the model is ready. */
export function openModelsScreen(): HTMLElement {
  const { zp, zpBackend } = window;
  const analytics = createDownloadAnalytics();
  const progress = createProgress();
  const enterDashboard = () => void zp.enterDashboard().catch(() => {});
  const retryButton = h("button", { type: "button", class: "t-btn t-btn--lg", click: retry }, "Try again");
  const fallback = h(
    "div",
    { class: "models-fallback", hidden: true },
    retryButton,
    h(
      "button",
      { type: "button", class: "t-btn t-btn--lg t-btn--primary", click: enterDashboard },
      "Continue to Tamsel",
    ),
  );

  async function look(): Promise<void> {
    const answer = await zpBackend.request("GET", "/api/model/status").catch(() => null);
    const status = answer?.status === 200 && answer.data ? readModelStatus(answer.data) : null;
    progress.show(status);
    if (status) {
      analytics.hear(status);
      fallback.hidden = !status.isFallback;
    }
    if (status?.isReady) setTimeout(enterDashboard, HAND_OVER_MS);
    else setTimeout(look, POLL_MS);
  }

  async function retry(): Promise<void> {
    if (retryButton.ariaDisabled) return;
    retryButton.ariaDisabled = "true";
    analytics.retried();
    await zpBackend.request("POST", "/api/model/download").catch(() => {});
    retryButton.ariaDisabled = null;
  }

  void look();
  const panel = h(
    "div",
    { class: "auth" },
    h("header", {}, h("h1", {}, "New speech engine"), h("p", {}, LEDE)),
    progress.element,
    h("p", { class: "models-note" }, forThisComputer(NOTE)),
    fallback,
  );
  return h(
    "section",
    { id: "screen-models", class: "wizard-screen" },
    h("div", { class: "auth-side" }, panel),
    buildCarousel("A tour of Tamsel", tourSlides()),
  );
}

function createProgress() {
  const spinner = spinnerElement("sm");
  const sign = h("span", { class: "models-sign" }, spinner);
  const line = h("span", { role: "status" }, "Downloading Apple's speech model");
  const percent = h("span", { class: "models-percent", "aria-hidden": "true" }, "0%");
  const bar = h(
    "div",
    { class: "t-bar t-bar--lg", role: "progressbar", "aria-label": "Download" },
    h("span", { class: "t-bar__fill" }),
  );

  return {
    element: h("div", {}, h("p", { class: "models-status" }, sign, line, percent), bar),
    /** Null while the backend is starting. */
    show(status: ModelStatus | null): void {
      const text = status ? statusLine(status) : "Starting…";
      // Only written when it changes, since a screen reader reads out each write.
      if (line.textContent !== text) line.textContent = text;
      if (!status) return;
      percent.textContent = `${Math.round(status.percent)}%`;
      bar.ariaValueNow = String(status.percent);
      bar.style.setProperty("--p", String(status.percent / 100));
      sign.hidden = status.isFallback && !status.isDownloading;
      if (status.isReady) spinner.replaceWith(iconElement("check", 14));
    },
  };
}
