/** Records the mouse button or the keys that open the neighbouring tabs. */
import type { ChatNavigationPrefs } from "../../../../common/contract/records/app.ts";
import {
  actionFor,
  bindingLabel,
  DEFAULT_NAVIGATION,
  fromKey,
  fromMouse,
  NAVIGATION_ACTIONS,
  type NavigationAction,
  type Recorded,
} from "../../../../common/rules/chats/chat-navigation.ts";
import { setText } from "../../../design/elements.ts";
import { readNavigation, writeNavigation } from "../../../shared/chat-navigation.ts";
import { hasCommandKey } from "../../../shared/key-presses.ts";
import type { CreateCard } from "../../../shared/settings-card.ts";
import { group, resultLine, row, rowButton } from "../../../shared/settings-rows.ts";

const RECORDING_LIMIT_MS = 15_000;
const WORDS = "shortcut mouse button previous next chat navigation";
const TEXTS = {
  previous: { title: "Previous chat", description: "Open the tab to the left.", words: WORDS },
  next: { title: "Next chat", description: "Open the tab to the right.", words: WORDS },
};
const HINT = "Click a binding to change it. These work in Agents and go round the ends of the tab row.";
const RECORDING_HINT =
  "Press a shortcut with Cmd, Ctrl or Alt, an F key, or a middle/side mouse button. Escape cancels.";

interface Recording {
  action: NavigationAction;
  /** Whether the main process has stopped the app's menu from taking keys. */
  isReady: boolean;
  listening: AbortController;
}

export const chatNavigation: CreateCard = () => {
  let recording: Recording | null = null;
  const rows = NAVIGATION_ACTIONS.map(buildRow);
  const restore = rowButton("Restore defaults", () => save(DEFAULT_NAVIGATION));
  const restoreRow = row(
    { title: "Restore mouse buttons", description: "Back for previous, Forward for next.", words: WORDS },
    restore,
  );
  const hint = resultLine(restoreRow);
  hint.classList.add("t-set-row__sub");
  const error = resultLine(restoreRow, "alert");
  error.classList.add("t-inline-err");

  function buildRow(action: NavigationAction) {
    const record = rowButton("", () => recording ?? begin(action));
    const clear = rowButton("Clear", () => save({ ...readNavigation(), [action]: null }), "t-btn--plain");
    const cancel = rowButton("Cancel", () => end(), "t-btn--plain");
    clear.ariaLabel = `Clear ${TEXTS[action].title} binding`;
    record.dataset.records = action;
    return { action, record, clear, cancel, element: row(TEXTS[action], record, clear, cancel) };
  }

  function draw(): void {
    const prefs = readNavigation();
    for (const { action, record, clear, cancel } of rows) {
      const records = recording?.action === action;
      const asking = recording?.isReady ? "Press a key or button..." : "Getting ready...";
      setText(record, records ? asking : bindingLabel(prefs[action]));
      record.ariaLabel = `${TEXTS[action].title}: ${record.textContent}`;
      record.ariaPressed = String(records);
      record.disabled = recording !== null && !records;
      clear.hidden = records;
      clear.disabled = recording !== null || prefs[action] === null;
      cancel.hidden = !records;
    }
    restore.disabled = recording !== null;
    setText(hint, recording ? RECORDING_HINT : HINT);
  }

  function showError(text: string): void {
    setText(error, text);
    error.hidden = !text;
  }

  async function begin(action: NavigationAction): Promise<void> {
    const own: Recording = { action, isReady: false, listening: new AbortController() };
    const { signal } = own.listening;
    recording = own;
    window.addEventListener("keydown", onKey, { capture: true, signal });
    window.addEventListener("mousedown", onPress, { capture: true, signal });
    window.addEventListener("blur", () => end(), { signal });
    showError("");
    draw();

    const answer = await window.zpDash.setChatNavigationCapture(true).catch(() => null);
    if (signal.aborted) return;
    if (!answer) return end("Couldn't start recording. Try again.");
    if (answer.unavailable.length > 0)
      showError("Couldn't capture Ctrl + Left or Right. Use another shortcut or mouse button.");
    own.isReady = true;
    draw();
    const timer = setTimeout(
      end,
      RECORDING_LIMIT_MS,
      "No shortcut received. Click the binding to try again.",
    );
    signal.addEventListener("abort", () => clearTimeout(timer));
  }

  function end(message?: string): void {
    if (message !== undefined) showError(message);
    if (recording) window.zpDash.setChatNavigationCapture(false).catch(() => {});
    recording?.listening.abort();
    recording = null;
    draw();
  }

  function onKey(event: KeyboardEvent): void {
    const movesOn = event.key === "Tab" && !hasCommandKey(event);
    if (!movesOn) swallow(event);
    if (movesOn) end();
    else if (event.key === "Escape") end("");
    else if (!event.repeat) accept(fromKey(event));
  }

  function onPress(event: MouseEvent): void {
    if (event.button === 0) {
      if (!(event.target as Element).closest("[data-records]")) end();
      return;
    }
    swallow(event);
    // A mouse's Back button goes back when it is let go. The recording is over by then, so that is prevented
    // here.
    for (const type of ["mouseup", "auxclick"])
      window.addEventListener(type, (later) => later.preventDefault(), { capture: true, once: true });
    accept(fromMouse(event));
  }

  function accept(input: Recorded): void {
    if (!recording?.isReady || "pending" in input) return;
    const prefs = readNavigation();
    const holder = actionFor(prefs, input);
    if ("error" in input) showError(input.error);
    else if (holder && holder !== recording.action)
      showError(`That binding is already used for ${TEXTS[holder].title}. Choose another.`);
    else save({ ...prefs, [recording.action]: input.binding });
  }

  function save(prefs: ChatNavigationPrefs): void {
    if (writeNavigation(prefs)) end("");
    else showError("Couldn't save the shortcut. Try again.");
  }

  end("");
  return {
    element: group("Chat navigation", ...rows.map(({ element }) => element), restoreRow),
    show: draw,
    hide: () => end(),
  };
};

function swallow(event: Event): void {
  event.preventDefault();
  event.stopImmediatePropagation();
}
