/** The permissions that macOS has to give for the features that are turned on. */

import { permissionNeeds } from "../../../shared/permission-needs.ts";
import { backendSeesScreen, watchWhileShown } from "../../../shared/permission-watch.ts";
import type { CreateCard } from "../../../shared/settings-card.ts";
import { grantRow, group, setDescription } from "../../../shared/settings-rows.ts";

const AFTER_PROMPT_MS = 600;

export const permissions: CreateCard = (dashboard) => {
  const { zpDash } = window;
  const microphone = grantRow(
    { title: "Microphone", description: "To hear you. Whispers may be missed." },
    { button: "Allow", mark: "Granted" },
    () => zpDash.requestMic().then(() => setTimeout(read, AFTER_PROMPT_MS), ignore),
  );
  const inSettings = { button: "Open settings", mark: "Granted" };
  const accessibility = grantRow(
    { title: "Accessibility", description: "To type text into any app." },
    inSettings,
    () => zpDash.openAccessibility().catch(ignore),
  );
  const screen = grantRow({ title: "Screen Recording" }, inSettings, () =>
    zpDash.openScreenRecordingSettings().catch(ignore),
  );

  async function read(): Promise<void> {
    const status = await zpDash.permStatus().catch(ignore);
    if (!status) return;
    microphone.show(status.microphone === "granted");
    accessibility.show(status.accessibility === "granted");
    screen.show(status.screen === "granted" || (await backendSeesScreen().catch(() => false)));
  }

  return {
    element: group("Permissions", microphone.element, accessibility.element, screen.element),
    ...watchWhileShown(read),
    featuresChanged() {
      const needs = permissionNeeds(dashboard.appFeatures);
      microphone.element.hidden = !needs.microphone;
      accessibility.element.hidden = !needs.accessibility;
      screen.element.hidden = !needs.screen;
      setDescription(
        screen.element,
        dashboard.appFeatures?.meetings === false
          ? "Optional. Helps spell names and code."
          : "Optional. Hears others in meetings, spells names.",
      );
    },
  };
};

/** A failed request needs no message: the next reading shows the true state. */
function ignore(): undefined {}
