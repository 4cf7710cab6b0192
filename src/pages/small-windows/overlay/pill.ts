/** The small capsule that shows while the user dictates. Its state follows the events of whatever dictates. */
import type { BackendEvent } from "../../../common/contract/records/backend.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { spinnerElement } from "../../design/markup.ts";
import { afterResize } from "../../design/motion.ts";
import { buildWave } from "./wave.ts";

type State = "idle" | "listening" | "locked" | "formatting" | "error" | "starting";

const ERROR_MS = 1700;
/** A message that says what to do takes longer to read. */
const LONG_ERROR_MS = 6000;
const STARTING_MS = 2400;
/** The room that the window keeps around the pill for its shadow. */
const STAGE_PAD = 16;
const KEEPS_WORDS: readonly State[] = ["listening", "locked", "formatting"];

const NOT_HEARD = "Didn't catch that. Try again.";
const GETTING_READY = "Getting Tamsel ready…";

export function buildPill(): HTMLElement {
  const { pallmoor: host, zpBackend: backend } = window;
  let state: State = "idle";
  let isShown = true;
  let hearsWords = true;
  let ending: number | undefined;

  const stop = (cancel: boolean) => () =>
    void backend.request("POST", `/api/dictation/stop?cancel=${cancel}`).catch(() => {});
  const wave = buildWave((strength) => pill.style.setProperty("--zp-glow", strength.toFixed(2)));
  const hint = (name: string, text: string) => h("span", { class: `pill__hint pill__hint--${name}` }, text);
  const errorLine = h("span", { class: "pill__line" }, NOT_HEARD);
  const startingLine = h("span", { class: "pill__line" }, GETTING_READY);

  const pill = h(
    "main",
    { class: "pill", "aria-label": "Tamsel dictation" },
    button("cancel", "Cancel", "x", stop(true)),
    h(
      "span",
      { class: "pill__listening" },
      wave.element,
      spinnerElement("sm", "pill__formatting"),
      hint("battery", "Plug in charger"),
      hint("mic", "Check your mic"),
    ),
    h("span", { class: "pill__error" }, iconElement("warning", 14), errorLine),
    h("span", { class: "pill__starting" }, spinnerElement("sm"), startingLine),
    button("finish", "Finish and paste", "check", stop(false)),
  );

  function button(name: string, label: string, icon: "x" | "check", press: () => void): HTMLElement {
    return h(
      "button",
      {
        type: "button",
        class: `pill__button pill__button--${name}`,
        title: label,
        "aria-label": label,
        click: press,
        mousedown: ({ button }: MouseEvent) => button === 0 && host.overlayPressStamp(),
      },
      iconElement(icon, 12),
    );
  }

  function setState(next: State): void {
    if (!KEEPS_WORDS.includes(next)) host.overlaySetTranscript("");
    state = next;
    pill.dataset.state = next;
    wave.setLive(next === "listening" || next === "locked");
    // The window must have its size before it is shown. A hidden page draws no frame, so `afterResize` can't
    // report the change.
    reportSize();
    host.overlaySetVisible(next !== "idle" && isShown);
  }

  function reportSize(): void {
    const { width, height } = pill.getBoundingClientRect();
    if (width > 0)
      host.overlaySetSize({
        width: Math.ceil(width) + 2 * STAGE_PAD,
        height: Math.ceil(height) + 2 * STAGE_PAD,
      });
  }

  /**
   * Hides the pill after some time, or not at all if `ms` is null. Either way, an earlier plan to hide it is
   * dropped.
   */
  function endAfter(ms: number | null): void {
    clearTimeout(ending);
    if (ms !== null) ending = window.setTimeout(() => setState("idle"), ms);
  }

  function go(next: State): void {
    endAfter(null);
    setState(next);
  }

  /** If `ms` is null, the line stays until the backend is ready or offline. */
  function showStarting(line: string, ms: number | null): void {
    setText(startingLine, line.replace(/\.\.\.$/, "…"));
    endAfter(ms);
    setState("starting");
  }

  function showError(line: string, ms: number): void {
    setText(errorLine, line);
    endAfter(ms);
    setState("error");
  }

  const hears: { [Event in BackendEvent as Event["type"]]?: (event: Event) => void } = {
    backend_recovering: ({ message }) => showStarting(message || "Restarting the speech engine…", null),
    backend_starting: ({ message }) => showStarting(message || "Starting the speech engine…", null),
    backend_ready: () => state === "starting" && go("idle"),
    backend_offline: () => go("idle"),
    // The words now stand where the user wanted them, so nothing has to confirm them.
    dictation: () => go("idle"),
    state: (event) => followDictation(event.state),
    level: ({ value }) => Number.isFinite(value) && wave.hear(value),
    mic_silence({ active }) {
      pill.classList.toggle("mic-silent", active === true);
      reportSize();
    },
    transcript_partial({ text }) {
      if (hearsWords && (state === "listening" || state === "locked")) host.overlaySetTranscript(text || "");
    },
    error({ reason, message, windowsDictation }) {
      if (reason === "model_not_ready") showStarting(GETTING_READY, STARTING_MS);
      else if (windowsDictation) showError(message || NOT_HEARD, LONG_ERROR_MS);
      else showError(NOT_HEARD, ERROR_MS);
    },
  };

  function followDictation(now: string): void {
    if (now === "recording") {
      pill.classList.remove("mic-silent");
      go("listening");
    } else if (now === "locked") go("locked");
    else if (now === "transcribing") setState("formatting");
    else if (now === "model_loading") showStarting(GETTING_READY, STARTING_MS);
    // An error and a notice end by themselves.
    else if (now === "idle" && state !== "error" && state !== "starting") setState("idle");
  }

  pill.dataset.state = state;
  host.onOverlayPrefs(({ showWaveform }) => {
    isShown = showWaveform;
    setState(state);
  });
  host.onLiveTranscript((isOn) => {
    hearsWords = isOn !== false;
    if (!hearsWords) host.overlaySetTranscript("");
  });
  host.onBatteryWarning(({ active }) => {
    pill.classList.toggle("low-battery", active);
    reportSize();
  });
  host.overlaySetVisible(false);
  backend.onEvent((event) => (hears[event.type] as ((event: BackendEvent) => void) | undefined)?.(event));
  afterResize(pill, reportSize);
  return pill;
}
