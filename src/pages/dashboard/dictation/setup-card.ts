/** The card over the Dictation page until dictation works: first the way to turn it on, then its speech model's download. */

import { fieldsOf } from "../../../common/rules/loose-json.ts";
import { busy } from "../../design/busy.ts";
import { h, setText } from "../../design/elements.ts";
import { dictationKeyName } from "../../shared/dictation/dictation-key.ts";
import { readModelStatus } from "../../shared/model-status.ts";
import { watchWhileShown } from "../../shared/permission-watch.ts";
import { here } from "../../shared/platform-words.ts";
import type { Dashboard } from "../../shared/screen.ts";
import { createTurnOn } from "./turn-on.ts";

/** If the download has not begun after this time, it counts as failed. */
const BEGINS_MS = 20_000;
const STATUS_MS = 2000;
const DOWNLOAD_MS = 4000;

export interface SetupCard {
  element: HTMLElement;
  show(): void;
  hide(): void;
  featuresChanged(): void;
}

export function createSetupCard(dashboard: Dashboard, changed: (isShown: boolean) => void): SetupCard {
  let askedAt: number | null = null;
  const turnOn = createTurnOn(() => {
    askedAt = Date.now();
  });
  const title = h("h2", { class: "dictation-row__title" });
  const percent = h("span", {});
  const text = h("p", { class: "dictation-row__sub" });
  const fill = h("i", { class: "t-bar__fill" });
  const note = h("p", { role: "status" });
  const again = h("button", { type: "button", class: "t-btn t-btn--sm", click: tryAgain }, "Try again");
  const download = h(
    "div",
    { class: "dictation-download" },
    h("div", { class: "t-bar" }, fill),
    h("div", { class: "dictation-turn-on__foot" }, note, again),
  );
  const element = h(
    "section",
    { class: "t-card dictation-setup", hidden: true },
    h("header", {}, title, percent),
    text,
    turnOn.element,
    download,
  );
  const watch = watchWhileShown(look);
  let isOnScreen = false;

  function showCard(isShown: boolean): void {
    element.hidden = !isShown;
    changed(isShown);
  }

  async function look(): Promise<void> {
    const features = dashboard.appFeatures;
    // On Windows agy hears the words, and needs no download.
    if (!features?.dictationOffered || window.zpDash.platform === "win32") return showCard(false);
    turnOn.element.hidden = features.dictation;
    download.hidden = !features.dictation;
    if (!features.dictation) return choose();
    const answer = await window.zpBackend
      .request("GET", "/api/model/status", undefined, STATUS_MS)
      .catch(() => null);
    // The backend may still be starting.
    if (answer?.status === 200 && dashboard.appFeatures?.dictation) drawDownload(answer.data);
  }

  async function choose(): Promise<void> {
    await turnOn.read();
    setText(title, "Set up dictation");
    setText(percent, "");
    setText(
      text,
      here(
        `Hold ${await dictationKeyName()} and speak in any app. Your voice is turned into text on this Mac.`,
      ),
    );
    showCard(dashboard.appFeatures?.dictation === false);
  }

  function drawDownload(data: unknown): void {
    const status = readModelStatus(data);
    const isPresent = fieldsOf(data).onboardingPresent === true;
    if (fieldsOf(data).ready === true) {
      watch.hide();
      showCard(false);
      return;
    }
    askedAt ??= Date.now();
    const neverBegan = !status.isDownloading && !isPresent && Date.now() - askedAt > BEGINS_MS;
    const hasFailed = status.hasFailed || neverBegan;
    const done = Math.min(100, Math.max(0, Math.round(status.percent)));
    setText(title, hasFailed ? "Dictation is not ready yet" : "Setting up dictation");
    setText(percent, hasFailed ? "" : `${done}%`);
    if (!hasFailed) fill.style.setProperty("--p", String(done / 100));
    const doing = isPresent
      ? "Setting up Apple's on-device speech"
      : `Downloading ${status.modelName.replace(/model$/, "$& for your language")}`;
    setText(
      text,
      hasFailed
        ? "The download of Apple's speech model stopped."
        : here(`${doing} so dictation works on this Mac, even offline.`),
    );
    setText(
      note,
      hasFailed
        ? "Check your internet connection, then try again."
        : "You can keep using agents while this finishes.",
    );
    again.hidden = !hasFailed;
    showCard(true);
  }

  async function tryAgain(): Promise<void> {
    await busy(again, () =>
      window.zpBackend.request("POST", "/api/model/download", undefined, DOWNLOAD_MS).catch(() => null),
    );
    askedAt = Date.now();
    watch.show();
  }

  return {
    element,
    show() {
      isOnScreen = true;
      watch.show();
    },
    hide() {
      isOnScreen = false;
      watch.hide();
    },
    featuresChanged() {
      if (isOnScreen) watch.show();
    },
  };
}
