/** What macOS has to allow before dictation can be turned on, and the button that then does it. */
import type { PermissionStatus } from "../../contract/records/app.ts";
import { busy } from "../../design/busy.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { spinnerElement } from "../../design/markup.ts";
import { answerOf } from "../shared/main-answers.ts";
import { onMac } from "../shared/platform-words.ts";
import { row, rowButton, setDescription, switchButton } from "../shared/settings-rows.ts";

type Permission = "microphone" | "accessibility";

/** The system's answer to a press comes a moment later. */
const ASKED_MS = 400;

const TEXTS = {
  microphone: {
    title: "Microphone",
    text: "So Tamsel can hear you while you hold the key.",
    refused: "macOS has the microphone turned off for Tamsel. Turn it on in System Settings.",
  },
  accessibility: {
    title: "Accessibility",
    text: "So Tamsel can type your words where your cursor is.",
    waiting: "Turn on Tamsel in System Settings, then come back.",
  },
} as const;

export interface TurnOn {
  element: HTMLElement;
  /** Looks at the permissions again. Nothing of this makes the system ask the user. */
  read(): Promise<void>;
  hasAll(): boolean;
}

/** `turnedOn` runs once the main process has done it. */
export function createTurnOn(turnedOn: () => void): TurnOn {
  let status: Pick<PermissionStatus, Permission> | null = null;
  const permissions = onMac()
    ? [permissionRow("microphone", read), permissionRow("accessibility", read)]
    : [];
  const hint = h("p", { class: "dictation-row__sub", role: "status" });
  const button = h(
    "button",
    { type: "button", class: "t-btn t-btn--primary", click: turnOn },
    "Turn on dictation",
  );
  const hasAll = () => permissions.every((one) => status?.[one.permission] === "granted");

  async function read(): Promise<void> {
    if (permissions.length > 0) status = await window.zpDash.permStatus().catch(() => null);
    draw();
  }

  function draw(): void {
    for (const one of permissions) one.draw(status?.[one.permission] ?? "unknown");
    button.disabled = !hasAll();
    const start = hasAll() ? "Ready." : "Allow both, then turn dictation on.";
    setText(
      hint,
      `${start} ${onMac() ? "Apple's on-device speech" : "The speech engine"} sets up in the background.`,
    );
  }

  async function turnOn(): Promise<void> {
    const answer = await busy(button, () => answerOf(window.zpDash.enableDictation()));
    if (answer?.ok) turnedOn();
    else if (answer) setText(hint, answer.error || "Could not turn dictation on. Try again.");
  }

  draw();
  return {
    read,
    hasAll,
    element: h(
      "div",
      { class: "dictation-turn-on" },
      ...permissions.map(({ element }) => element),
      h("div", { class: "dictation-turn-on__foot" }, hint, button),
    ),
  };
}

function permissionRow(permission: Permission, readAgain: () => unknown) {
  const { title, text, ...others } = TEXTS[permission];
  const isMicrophone = permission === "microphone";
  const ask = switchButton(`Allow ${isMicrophone ? "microphone" : title}`, false, request);
  const openSettings = rowButton("Open settings", request);
  const granted = h("span", { class: "t-badge t-badge--accent" }, iconElement("check", 12), "Allowed");
  const waits = h("span", {}, spinnerElement("sm"));
  const element = row({ title, description: text }, granted, waits, openSettings, ask);
  let hasAsked = false;
  let last = "unknown";

  function draw(state: string): void {
    last = state;
    const isGranted = state === "granted";
    const isRefused = isMicrophone && hasAsked && ["denied", "restricted"].includes(state);
    const isWaiting = !isGranted && !isRefused && hasAsked;
    granted.hidden = !isGranted;
    openSettings.hidden = !isRefused;
    ask.hidden = isGranted || isRefused;
    ask.ariaChecked = String(isWaiting);
    waits.hidden = isMicrophone || !isWaiting;
    const { refused, waiting } = others as { refused?: string; waiting?: string };
    setDescription(element, (isRefused && refused) || (isWaiting && waiting) || text);
  }

  function request(): void {
    hasAsked = true;
    draw(last);
    const { requestMic, openAccessibility } = window.zpDash;
    (isMicrophone ? requestMic() : openAccessibility()).catch(() => {});
    setTimeout(readAgain, ASKED_MS);
  }

  return { permission, element, draw };
}
