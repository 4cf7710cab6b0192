/** Settings > Dictation. While dictation is off, only the row that turns it on is shown. */

import { type Fields, fieldsOf } from "../../../common/rules/loose-json.ts";
import { h } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { apiSend, getJSON } from "../../shared/backend-calls.ts";
import { dictationKeyName } from "../../shared/dictation/dictation-key.ts";
import { answerOf } from "../../shared/main-answers.ts";
import { backendSeesScreen, watchWhileShown } from "../../shared/permission-watch.ts";
import { onMac } from "../../shared/platform-words.ts";
import type { Dashboard } from "../../shared/screen.ts";
import type { CreateCard } from "../../shared/settings-card.ts";
import {
  grantRow,
  group,
  groups,
  type RowText,
  row,
  rowButton,
  rowValue,
  setDescription,
  storedSwitchRow,
  switchButton,
  switchRow,
} from "../../shared/settings-rows.ts";
import { showToast } from "../../shared/toast.ts";
import { agyRow } from "./agy-row.ts";
import { dictationKeyRow } from "./dictation-key-row.ts";
import { dictionaryShortcutRow } from "./dictionary-shortcut-row.ts";
import { speechEngineRow } from "./speech-engine-row.ts";
import { createTurnOn } from "./turn-on.ts";
import { windowsKeyRow } from "./windows-key-row.ts";

const LEVEL = "Keeps your input volume right.";

export const dictation: CreateCard = (dashboard) => {
  const { zpDash } = window;
  const use = useDictationRow(dashboard);
  const warning = accessibilityWarning();
  // Windows dictates without the backend program, so the rows that set something there are left out.
  const hasBackend = zpDash.platform !== "win32";
  const key = hasBackend ? dictationKeyRow() : windowsKeyRow();
  const agy = hasBackend ? null : agyRow(dashboard);
  const engine = onMac() ? speechEngineRow(() => dashboard.appFeatures?.dictation === true) : null;
  const handsFree = backendSwitch("/api/continuous", {
    title: "Hands-free dictation",
    description: "Double-tap to keep the mic open. Press once to finish.",
  });
  const level = backendSwitch(
    "/api/mic-auto-level",
    { title: "Keep my microphone at a good level", description: LEVEL },
    true,
  );
  const animation = switchRow(
    { title: "Show dictation animation", description: "The waveform at the bottom while you dictate." },
    true,
    (showWaveform) => zpDash.setOverlayPrefs({ showWaveform }),
  );
  const live = storedSwitchRow("liveTranscript", {
    title: "Live transcription",
    description: "See your words above the waveform as you speak.",
  });
  const context = screenContextRow();
  const noise = backendSwitch("/api/noise-reduction", {
    title: "Background noise cleaning",
    description: "Removes steady noise first.",
  });
  const enter = backendSwitch("/api/auto-enter", {
    title: "Send with Return",
    description: "Presses Return after pasting. Careful in email.",
  });
  const shortcut = dictionaryShortcutRow();

  const talking = group("While you talk", animation.element, live);
  const output = group(
    "How your words come out",
    context.element,
    noise.element,
    enter.element,
    shortcut.element,
  );
  const isOn = () => dashboard.appFeatures?.dictation === true;
  const backendRows = [level, context, noise, shortcut];
  let isShown = false;

  async function readLevel(): Promise<void> {
    const { volume } = await level.read();
    if (Number.isFinite(volume)) setDescription(level.element, `${LEVEL} Now ${volume} of 100.`);
  }

  async function readPermissions(): Promise<void> {
    if (hasBackend) void context.read();
    const status = onMac() ? await zpDash.permStatus().catch(() => null) : null;
    // A backend that is restarting says "unknown", which is no denial.
    if (status) warning.hidden = !isOn() || status.accessibility !== "denied";
  }
  const watch = watchWhileShown(readPermissions);

  function read(): void {
    watch.hide();
    if (!isShown || !isOn()) return;
    watch.show();
    for (const one of [key, handsFree, enter, ...(hasBackend ? [noise, shortcut] : [])]) void one.read();
    if (hasBackend) void readLevel();
    zpDash.getOverlayPrefs().then(
      ({ showWaveform }) => animation.show(showWaveform === true),
      () => {},
    );
  }

  window.zpBackend.onEvent(({ type }) => {
    if (!isShown) return;
    if (type === "mic_level_adjusted" || type === "mic_level_paused") void readLevel();
    // Turning dictation on restarts the backend, so it may not have answered the first reading.
    if (type === "backend_ready") read();
  });

  return {
    element: groups(
      group(
        "Dictation",
        use.element,
        use.steps,
        warning,
        agy?.element,
        engine?.element,
        key.element,
        handsFree.element,
        level.element,
      ),
      talking,
      output,
    ),
    show() {
      isShown = true;
      agy?.show();
      engine?.show();
      read();
    },
    hide() {
      isShown = false;
      watch.hide();
      agy?.hide();
      use.hide();
      engine?.hide();
      key.cancel();
    },
    featuresChanged() {
      use.paint();
      for (const element of [key.element, handsFree.element, talking, output]) element.hidden = !isOn();
      for (const { element } of backendRows) element.hidden = !isOn() || !hasBackend;
      if (!isOn()) warning.hidden = true;
      read();
    },
  };
};

interface UseDictation {
  element: HTMLElement;
  /** The permissions that macOS still has to give. Shown when the user turns dictation on without them. */
  steps: HTMLElement;
  paint(): void;
  hide(): void;
}

function useDictationRow(dashboard: Dashboard): UseDictation {
  const isWindows = window.zpDash.platform === "win32";
  const atRest = isWindows
    ? "Hold a key and speak in any app. agy sends your voice to Google."
    : "Hold a key and speak in any app. Off frees memory.";
  const title = "Use dictation";
  const button = switchButton(title, false, press);
  const unavailable = rowValue("Not available");
  const element = row({ title }, button, unavailable);
  const turnOn = createTurnOn(() => showSteps(false));
  const watch = watchWhileShown(turnOn.read);
  const steps = h("div", { class: "settings-dictation-steps", hidden: true }, turnOn.element);

  function showSteps(isShown: boolean): void {
    steps.hidden = !isShown;
    button.ariaExpanded = String(isShown);
    if (isShown) watch.show();
    else watch.hide();
  }

  function paint(): void {
    const features = dashboard.appFeatures;
    const isOffered = features?.dictationOffered !== false;
    button.disabled = !features;
    button.hidden = !isOffered;
    button.ariaChecked = String(features?.dictation === true);
    unavailable.hidden = isOffered;
    if (!isOffered || features?.dictation) showSteps(false);
    const why =
      features?.dictationUnavailableReason ||
      "Dictation needs macOS 26 or later on a Mac with Apple silicon.";
    setDescription(element, isOffered ? atRest : why);
  }

  async function press(on: boolean): Promise<void> {
    if (button.ariaBusy) return;
    if (!steps.hidden) return showSteps(false);
    if (on && onMac()) {
      await turnOn.read();
      if (!turnOn.hasAll()) return showSteps(true);
    }
    await turn(on);
  }

  /** The new features then come as a push, which paints the row. */
  async function turn(on: boolean): Promise<void> {
    button.ariaBusy = "true";
    button.ariaChecked = String(on);
    const answer = await answerOf(on ? window.zpDash.enableDictation() : window.zpDash.disableDictation());
    button.ariaBusy = null;
    if (answer.ok) setDescription(element, on ? await onText() : OFF);
    else {
      button.ariaChecked = String(!on);
      setDescription(element, answer.error || "Could not change dictation. Try again.");
    }
  }

  const OFF = isWindows
    ? "Off. Your history and words stay."
    : "Off. The speech engine is out of memory. Your history and words stay.";
  const onText = async () =>
    isWindows
      ? `On. Hold ${await dictationKeyName()} and speak in any app.`
      : "On. The speech engine sets up in the background; the Dictation page shows its progress.";

  return { element, steps, paint, hide: () => showSteps(false) };
}

/** A switch whose setting the backend program keeps. `read` returns the whole answer, or an empty record. */
function backendSwitch(
  path: string,
  text: RowText,
  byDefault = false,
): { element: HTMLElement; read(): Promise<Fields> } {
  const { element, show } = switchRow(text, byDefault, (on) => apiSend("POST", `${path}?enabled=${on}`));
  return {
    element,
    async read() {
      const answer = fieldsOf(await getJSON(path).catch(() => null));
      if (typeof answer.enabled === "boolean") show(answer.enabled);
      return answer;
    },
  };
}

function screenContextRow(): { element: HTMLElement; read(): Promise<void> } {
  const { element, show } = grantRow(
    { title: "Screen context", description: "Reads the active window to spell names. Stays on this Mac." },
    { button: "Enable", mark: "Enabled" },
    enable,
  );

  function read(): Promise<void> {
    return Promise.all([getJSON("/api/screen-context"), backendSeesScreen()]).then(
      ([setting, isAllowed]) => show(fieldsOf(setting).enabled === true && isAllowed),
      () => show(false),
    );
  }

  async function enable(): Promise<void> {
    if (element.ariaBusy) return;
    element.ariaBusy = "true";
    try {
      await apiSend("POST", "/api/screen-context?enabled=true");
      if (!(await backendSeesScreen())) await window.zpDash.openScreenRecordingSettings();
    } catch {
      showToast("Could not enable Screen context", "error");
    }
    element.ariaBusy = null;
    await read();
  }

  return { element, read };
}

function accessibilityWarning(): HTMLElement {
  return h(
    "div",
    { class: "t-alert t-alert--amber settings-warning", hidden: true },
    iconElement("warning"),
    h(
      "div",
      {},
      h("div", { class: "t-alert__title" }, "Dictation key needs Accessibility"),
      "macOS is not letting Tamsel hear your dictation key. Turn on Tamsel in Privacy & Security > Accessibility. Already on? Remove it with the minus button, then add it again.",
    ),
    rowButton("Open settings", () => window.zpDash.openAccessibility().catch(() => {})),
  );
}
