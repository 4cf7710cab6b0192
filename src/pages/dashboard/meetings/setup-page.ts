/**
 * Leads through the two permissions that a recording needs. It can't be skipped, and closes by itself when
 * both are given.
 */
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { here } from "../../shared/platform-words.ts";
import type { MeetingsModel } from "./model.ts";
import { allowMicrophone, isGranted, isMissing, openCaptureSettings } from "./permission-requests.ts";

const POLL_MS = 1600;

interface Step {
  title: string;
  text: string;
  on: string;
  off: string;
}

const STEPS: Record<"microphone" | "screen", Step> = {
  microphone: {
    title: "Let Tamsel hear you",
    text: "Your side of the call comes from your microphone. macOS asks once; click Allow.",
    on: "Microphone is on. Moving on…",
    off: "Microphone is off",
  },
  screen: {
    title: "Let Tamsel hear the whole call",
    text: "Your microphone only hears you. To take notes for everyone on the call, Tamsel needs to record the Mac’s own audio too.",
    on: "System audio is on. Moving on…",
    off: "System audio is off",
  },
};

export interface SetupPage {
  element: HTMLElement;
  isDue(): boolean;
  /** The permissions are read again and again while the page is shown. */
  show(isShown: boolean): void;
}

export function createSetupPage(model: MeetingsModel): SetupPage {
  const { state } = model;
  let hasAskedForMicrophone = false;
  let isCompleting = false;
  let poll: number | undefined;

  const picture = h("div", { class: "meetings-setup-picture", "aria-hidden": "true" });
  const dots = h("div", { class: "meetings-setup-dots", "aria-hidden": "true" }, h("i"), h("i"));
  const title = h("h2", {});
  const text = h("p", {});
  const status = h("p", { class: "meetings-setup-state", role: "status" }, "Checking system audio…");
  const allow = button("Allow microphone", () => allowMicrophone(model));
  const openSettings = button(
    "Open System Settings",
    () => openCaptureSettings(model),
    "Opening System Settings…",
  );
  const element = h(
    "div",
    { class: "meetings-setup", hidden: true },
    picture,
    dots,
    title,
    text,
    h(
      "p",
      { class: "meetings-setup-private" },
      iconElement("lock", 14),
      here("Speech recognition stays on this Mac. Recordings and transcripts stay here too."),
    ),
    status,
    allow,
    openSettings,
  );

  const isIncomplete = () => state.settings?.setup_complete !== true;
  const isDue = () =>
    isIncomplete() || isMissing(state.permissions.microphone) || isMissing(state.permissions.screen);

  function draw(): void {
    if (!isDue()) return;
    const { permissions } = state;
    if (isGranted(permissions.microphone) && isGranted(permissions.screen)) void complete();
    const current = isGranted(permissions.microphone) ? "screen" : "microphone";
    const isOn = isGranted(permissions[current]);
    hasAskedForMicrophone ||= current === "microphone";
    dots.hidden = !hasAskedForMicrophone;
    dots.dataset.step = current;
    setText(title, STEPS[current].title);
    setText(text, STEPS[current].text);
    const words = isOn ? STEPS[current].on : STEPS[current].off;
    if (status.textContent !== words)
      status.replaceChildren(
        isOn ? iconElement("check", 14) : h("i", { class: "t-dot t-dot--amber" }),
        words,
      );
    allow.hidden = current !== "microphone";
    openSettings.hidden = current !== "screen" || isOn;
    if (picture.dataset.step !== current) {
      picture.dataset.step = current;
      picture.replaceChildren(...(current === "microphone" ? microphonePicture() : audioPicture()));
    }
    picture.classList.toggle("is-on", isOn);
  }

  /** Saves that the set-up is done. If that fails, the next reading of the permissions tries again. */
  async function complete(): Promise<void> {
    if (isCompleting || !isIncomplete()) return;
    isCompleting = true;
    await model.changeSettings({ setup_complete: true }).catch(() => {});
    isCompleting = false;
  }

  model.on(["setup"], draw);
  return {
    element,
    isDue,
    show(isShown) {
      element.hidden = !isShown;
      if (!isShown) {
        clearInterval(poll);
        poll = undefined;
      } else poll ??= window.setInterval(() => void model.readPermissions(), POLL_MS);
    },
  };
}

function button(label: string, act: () => Promise<void>, busyLabel = label): HTMLButtonElement {
  const element = h("button", { type: "button", class: "t-btn t-btn--primary", click }, label);
  async function click(): Promise<void> {
    element.disabled = true;
    element.textContent = busyLabel;
    await act();
    element.disabled = false;
    element.textContent = label;
  }
  return element;
}

/** A picture of the question that the system will ask, with the answer that Tamsel needs. */
function microphonePicture(): HTMLElement[] {
  return [
    h(
      "div",
      { class: "meetings-alert" },
      h("img", { src: "/icon.svg", alt: "" }),
      h("b", {}, "“Tamsel” would like to access the microphone."),
      h("span", {}, "Tamsel uses your microphone for dictation and meeting transcription."),
      h("div", {}, h("i", {}, "Don’t Allow"), h("i", { class: "is-marked" }, "Allow")),
    ),
    h("span", { class: "meetings-callout" }, "Click Allow"),
  ];
}

function audioPicture(): HTMLElement[] {
  const app = (name: string, icon: Element, cls = "") =>
    h("div", {}, icon, h("span", {}, name), h("i", { class: `meetings-drawn-switch ${cls}` }));
  return [
    h(
      "div",
      { class: "meetings-system-pane" },
      h("b", {}, "Screen & System Audio Recording"),
      app("Zoom", iconElement("meetings"), "is-on"),
      app("Tamsel", h("img", { src: "/icon.svg", alt: "" }), "is-own"),
    ),
    h("span", { class: "meetings-callout" }, "Turn on Tamsel"),
  ];
}
