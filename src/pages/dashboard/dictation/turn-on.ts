/**
 * The permissions that macOS has to give before dictation can be turned on, and the button that then turns it
 * on.
 */
import "./turn-on.css";
import { busy } from "../../design/busy.ts";
import { h, setText } from "../../design/elements.ts";
import { permissionRows } from "../../shared/dictation/permission-rows.ts";
import { createDictationPermissions } from "../../shared/dictation/permissions.ts";
import { answerOf } from "../../shared/main-answers.ts";
import { onMac } from "../../shared/platform-words.ts";

export interface TurnOn {
  element: HTMLElement;
  /** Reads the permissions again, which never makes the system ask the user. */
  read(): Promise<void>;
  hasAll(): boolean;
}

/** `turnedOn` runs when the main process has turned dictation on. */
export function createTurnOn(turnedOn: () => void): TurnOn {
  const { zpDash } = window;
  const permissions = createDictationPermissions({
    needed: onMac() ? ["microphone", "accessibility"] : [],
    status: zpDash.permStatus,
    request: { microphone: zpDash.requestMic, accessibility: zpDash.openAccessibility },
  });
  const { hasAll, read } = permissions;
  const hint = h("p", { role: "status" });
  const button = h(
    "button",
    { type: "button", class: "t-btn t-btn--primary", click: turnOn },
    "Turn on dictation",
  );

  function draw(): void {
    button.disabled = !hasAll();
    const start = hasAll() ? "Ready." : "Allow both, then turn dictation on.";
    setText(
      hint,
      `${start} ${onMac() ? "Apple's on-device speech" : "The speech engine"} sets up in the background.`,
    );
  }

  async function turnOn(): Promise<void> {
    const answer = await busy(button, () => answerOf(zpDash.enableDictation()));
    if (answer?.ok) turnedOn();
    else if (answer) setText(hint, answer.error || "Could not turn dictation on. Try again.");
  }

  permissions.onChange(draw);
  draw();
  return {
    read,
    hasAll,
    element: h(
      "div",
      { class: "dictation-turn-on" },
      ...permissionRows(permissions),
      h("div", { class: "dictation-turn-on__foot" }, hint, button),
    ),
  };
}
