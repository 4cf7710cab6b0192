/**
 * The screen "Set up dictation". Dictation is off at first. Permissions are asked for only after the user
 * turns it on.
 */
import { busy } from "../design/busy.ts";
import { h, setText } from "../design/elements.ts";
import { iconElement } from "../design/icons.ts";
import { permissionRows } from "../shared/dictation/permission-rows.ts";
import {
  createDictationPermissions,
  type DictationPermission,
  type DictationPermissions,
} from "../shared/dictation/permissions.ts";
import { onMac } from "./rewording.ts";
import "./setup-screen.css";
import { track } from "./step-analytics.ts";
import { stepDots } from "./step-dots.ts";

const POLL_MS = 1200;

/** `finishSetup` ends the wizard. If it can't, it answers a sentence for the user. */
export function openDictationScreen(
  stage: HTMLElement,
  finishSetup: (choice: { dictation: boolean }) => Promise<string>,
): void {
  const { zp } = window;
  let isOn = false;
  let problem = "";

  const permissions = createDictationPermissions({
    needed: onMac() ? ["microphone", "accessibility"] : [],
    status: zp.permStatus,
    request: {
      microphone: () => asking("microphone", zp.requestMic),
      accessibility: () => asking("accessibility", zp.openAccessibility),
    },
  });
  const title = h("h1", { id: "dictationTitle", tabindex: -1 }, "Set up dictation");
  const choice = h("button", {
    type: "button",
    class: "t-switch",
    role: "switch",
    "aria-label": "Set up dictation",
    "aria-expanded": "false",
    click: choose,
  });
  const engine = onMac() ? "Apple's speech model" : "The speech model";
  const needs = h(
    "div",
    { class: "setup-needs" },
    ...permissionRows(permissions),
    !zp.dictationAssetsInstalled &&
      h(
        "p",
        { class: "setup-note" },
        iconElement("download", 14),
        `${engine} for your language downloads after you continue.`,
      ),
  );
  const main = h(
    "button",
    { type: "button", class: "t-btn t-btn--primary t-btn--lg setup-continue", click: finish },
    h("span", { class: "t-btn__label" }, "Continue"),
  );
  const hint = h("p", { class: "setup-hint", role: "status" });
  const screen = h(
    "section",
    { id: "screen-dictation", class: "setup", "aria-labelledby": "dictationTitle" },
    stepDots(3, 3),
    h(
      "header",
      {},
      title,
      h("p", {}, "Optional. Hold fn and speak in any app, and your words are typed where your cursor is."),
    ),
    h(
      "div",
      { class: "t-group" },
      h(
        "div",
        { class: "t-set-row" },
        iconElement("dictation"),
        h(
          "div",
          { class: "t-set-row__text" },
          h("div", {}, "Dictation ", h("span", { class: "t-badge" }, "Optional")),
          h("div", { class: "t-set-row__sub" }, "Hold fn and speak in any app."),
        ),
        choice,
      ),
      needs,
    ),
    h("p", { class: "setup-footnote" }, "Dictation runs on-device."),
    h(
      "footer",
      {},
      hint,
      h("div", {}, main),
      h(
        "p",
        { class: "setup-footnote" },
        iconElement("lock", 12),
        "You can change any of this later in Settings.",
      ),
    ),
  );

  function draw(): void {
    const isBlocked = isOn && !permissions.hasAll();
    choice.ariaChecked = choice.ariaExpanded = String(isOn);
    needs.hidden = !isOn;
    main.disabled = isBlocked;
    const news = isBlocked
      ? "Allow both to use dictation, or turn dictation off to skip it."
      : isOn && "Dictation finishes setting up in the background.";
    setText(hint, problem || news || "");
    hint.classList.toggle("is-error", problem !== "");
  }

  function choose(): void {
    isOn = !isOn;
    problem = "";
    track(isOn ? "dictation_chosen" : "dictation_skipped", {});
    draw();
    if (isOn) void permissions.read();
  }

  async function finish(): Promise<void> {
    const answer = await busy(main, () => finishSetup({ dictation: isOn })).catch(
      () => "Something went wrong. Try again.",
    );
    problem = answer ?? "";
    draw();
  }

  permissions.onChange(draw);
  permissions.onChange(reportDecisions(permissions));
  draw();
  stage.replaceChildren(screen);
  title.focus({ preventScroll: true });
  const poll = setInterval(() => {
    if (!screen.isConnected) clearInterval(poll);
    else if (isOn) void permissions.read();
  }, POLL_MS);
}

function asking(which: DictationPermission, request: () => Promise<boolean>): Promise<boolean> {
  track("permission_requested", { which, entry_point: "onboarding" });
  return request();
}

/** Reports the user's decision on each permission to analytics, once. */
function reportDecisions({ needed, state }: DictationPermissions): () => void {
  const told = new Set<string>();
  return () => {
    for (const which of needed) {
      const decision = state(which);
      if ((decision !== "granted" && decision !== "refused") || told.has(which + decision)) continue;
      told.add(which + decision);
      if (decision === "granted") track("permission_granted", { which });
      else track("permission_denied", { which, status: "denied" });
    }
  };
}
