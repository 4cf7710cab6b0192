/** Settings > Meetings: what a recording needs, and who writes about it. */
import { here, onMac } from "../../shared/platform-words.ts";
import type { CreateCard } from "../../shared/settings-card.ts";
import { group, row, rowButton, rowValue, switchRow } from "../../shared/settings-rows.ts";
import { meetings } from "./model.ts";
import { allowMicrophone, isGranted, openCaptureSettings } from "./permission-requests.ts";

export const meetingSettings: CreateCard = () => {
  const { state } = meetings;
  const detection = switchRow(
    {
      title: "Ask when a call starts",
      description: "Offers to take notes in Zoom, Meet, Teams and Slack.",
      words: "detect meeting prompt",
    },
    true,
    (on) => meetings.changeSettings({ detection: on ? "notify" : "off" }),
  );
  const microphone = permissionRow(
    "Microphone",
    "Captures your side of a recorded meeting.",
    rowButton("Allow", () => allowMicrophone(meetings)),
  );
  const sound = permissionRow(
    "Speaker and system audio",
    "Captures everyone else on the call.",
    rowButton("Open settings", () => openCaptureSettings(meetings)),
  );

  function draw(): void {
    const { permissions, settings } = state;
    if (settings) detection.show(settings.detection !== "off");
    microphone.show(permissions.microphone, isGranted(permissions.microphone));
    sound.show(permissions.screen, isGranted(permissions.screen) && !settings?.detection_error);
  }

  meetings.on(["setup"], draw);
  return {
    element: group(
      { title: "Meeting", words: "recording transcript" },
      detection.element,
      microphone.element,
      sound.element,
      row({
        title: "Notes and titles",
        description:
          "Written by your agent, without any tools. It gets the transcript when you ask for a summary or for names, and to name a meeting.",
      }),
    ),
    show: () => void meetings.loadSettings(),
  };
};

/** The button only shows on macOS, since other systems have no such permission. */
function permissionRow(title: string, description: string, button: HTMLButtonElement) {
  const value = rowValue("Checking");
  button.hidden = true;
  return {
    element: row({ title, description: here(description) }, value, button),
    show(permission: string, isFine: boolean): void {
      value.textContent = permission === "unknown" ? "Checking" : isFine ? "Granted" : "Not granted";
      value.classList.toggle("is-missing", permission !== "unknown" && !isFine);
      button.hidden = permission === "unknown" || isFine || !onMac();
    },
  };
}
