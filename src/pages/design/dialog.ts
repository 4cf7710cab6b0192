/** One modal dialog at a time: a sheet for input, or an alert to confirm something. */
import { buttonSpinner, isBusy } from "./busy.ts";
import { h } from "./elements.ts";
import { cycleFocus, focusStops } from "./focus-stops.ts";
import { type IconName, iconElement } from "./icons.ts";
import { type Content, classNames, contentNode } from "./markup-text.ts";
import { after, motionScale, reducedMotion, settle } from "./motion.ts";
import { type Layer, openLayers, setOpenLayer } from "./open-layer.ts";
import { tooltips } from "./tooltips.ts";
import { keysOfWriting } from "./writing.ts";

export interface DialogAction {
  label: string;
  primary?: boolean;
  danger?: boolean;
  /** Return presses this button. It must be the safe choice, so never a dangerous one. */
  default?: boolean;
  /** Escape presses this button. */
  cancel?: boolean;
  disabled?: boolean;
  /** A result of exactly false keeps the dialog open. */
  act?: (button: HTMLButtonElement, api: DialogApi) => unknown;
  analyticsId?: string;
}

export type DialogButton = DialogAction | { spacer: true };

export interface DialogOptions {
  kind?: "sheet" | "alert";
  title: string;
  text?: string | undefined;
  body?: Content | undefined;
  buttons?: DialogButton[];
  icon?: IconName | undefined;
  /**
   * Whether a click beside the dialog closes it. Otherwise such a click only nudges the dialog. A form gives
   * a function, which is true while the form is still as it was opened, so that no click loses what the user
   * has filled in.
   */
  dismissible?: boolean | (() => boolean);
  onOpen?: (api: DialogApi) => unknown;
  /** What has the focus at first, in place of the first field or the safe button. */
  firstFocus?: () => HTMLElement;
  /** Runs once, however it was closed. */
  onClose?: () => unknown;
  container?: HTMLElement;
}

export interface DialogApi {
  el: HTMLElement;
  scrim: HTMLElement;
  /** In order, without the spacers. */
  buttons: HTMLButtonElement[];
  /** Closes this dialog, never one that has taken its place. */
  close(): void;
}

/** The buttons that Return and Escape stand for. */
type KeyButtons = Record<"default" | "cancel", HTMLButtonElement | undefined>;

const CLOSING_MS = 220;
const NUDGE_MS = 260;

export const dialog = {
  open,
  close: (instant = false): void => openLayers.dialog?.close(instant),
  isOpen: (): boolean => openLayers.dialog !== null,
};

function open(options: DialogOptions): DialogApi {
  // Closing the open menu and dialog gives the focus back to the control that opened them. This dialog will
  // then return it to that control as well.
  openLayers.menu?.close(true);
  dialog.close(true);
  tooltips.hide();

  const { el, scrim, actions } = build(options);
  const listening = new AbortController();
  const { signal } = listening;
  signal.addEventListener("abort", () => options.onClose?.());
  const isStillWriting = keysOfWriting();
  const layer = claimLayer(el, scrim, listening, (event) => {
    if (isStillWriting(event)) event.preventDefault();
    else onKey(event, api, keyButtons);
  });
  const buttons = [...actions.keys()];
  const api: DialogApi = { el, scrim, buttons, close: () => layer.close() };
  const marked = (mark: keyof KeyButtons) => buttons.find((button) => actions.get(button)?.[mark]);
  const keyButtons = { default: marked("default"), cancel: marked("cancel") };

  for (const [button, action] of actions)
    button.addEventListener("click", runner(button, action, api), { signal });
  const { dismissible } = options;
  const mayDismiss = () => (typeof dismissible === "function" ? dismissible() : dismissible === true);
  onClickBeside(scrim, () => mayDismiss() && api.close(), signal);
  scrim.addEventListener("pointerdown", ({ target }) => target === scrim && !mayDismiss() && nudge(el), {
    signal,
  });
  // A press beside the dialog would take the keyboard from it, and what is typed next would be lost.
  const keepFocus = (event: MouseEvent) => event.target === scrim && event.preventDefault();
  scrim.addEventListener("mousedown", keepFocus, { signal });

  (options.container ?? document.body).append(scrim);
  settle(scrim);
  requestAnimationFrame(() => scrim.classList.toggle("is-on", !signal.aborted));
  const takeFocus = () =>
    signal.aborted || el.contains(document.activeElement) || focusFirst(api, keyButtons, options);
  options.onOpen?.(api);
  // The focus must be in the dialog before the next key, or the first letters would go to what is under it.
  // It is set in a microtask, so that the caller has its `api` before `firstFocus` is called.
  queueMicrotask(takeFocus);
  return api;
}

function claimLayer(
  element: HTMLElement,
  scrim: HTMLElement,
  listening: AbortController,
  onKey: Layer["onKey"],
): Layer {
  const opener = document.activeElement;
  const places = opener ? placesOf(opener) : [];
  const layer: Layer = {
    element,
    onKey,
    close(instant) {
      if (openLayers.dialog !== layer) return;
      if (element.contains(openLayers.menu?.anchor ?? null)) openLayers.menu?.close(instant);
      openLayers.dialog = null;
      listening.abort();
      if (instant) scrim.remove();
      else {
        element.classList.add("is-closing");
        scrim.classList.remove("is-on");
        after(CLOSING_MS, () => scrim.remove());
      }
      if (opener instanceof HTMLElement) opener.focus({ preventScroll: true });
      // The dialog's action may have removed the opener from the page. Then the focus goes to the nearest
      // place around it that has a control.
      if (document.activeElement === opener) return;
      const next = places.find((place) => focusStops(place).length > 0);
      if (next) focusStops(next)[0]!.focus({ preventScroll: true });
    },
  };
  setOpenLayer("dialog", layer);
  return layer;
}

/** The elements around an element, the innermost first, without the body. */
function placesOf({ parentElement: place }: Element): HTMLElement[] {
  return place && place !== document.body && document.body.contains(place) ? [place, ...placesOf(place)] : [];
}

/** A press while the action still runs does nothing, so that a double click deletes or creates once. */
function runner(button: HTMLButtonElement, { act }: DialogAction, api: DialogApi): () => Promise<void> {
  let isRunning = false;
  return async () => {
    if (isRunning || isBusy(button)) return;
    isRunning = true;
    try {
      if (!act || (await act(button, api)) !== false) api.close();
    } finally {
      isRunning = false;
    }
  };
}

function onKey(event: KeyboardEvent, api: DialogApi, buttons: KeyButtons): void {
  if (event.key === "Tab") {
    cycleFocus(event, api.el);
  } else if (event.key === "Escape") {
    event.preventDefault();
    if (buttons.cancel) buttons.cancel.click();
    else api.close();
  } else if (event.key === "Enter" && buttons.default && !keepsReturn(event)) {
    event.preventDefault();
    buttons.default.click();
  }
}

function keepsReturn({ target }: KeyboardEvent): boolean {
  return target instanceof HTMLTextAreaElement || target instanceof HTMLButtonElement;
}

function focusFirst({ el, buttons }: DialogApi, keyButtons: KeyButtons, { firstFocus }: DialogOptions): void {
  const field = focusStops(el).find((stop) => stop.matches("input, textarea"));
  const first =
    firstFocus?.() ?? field ?? [keyButtons.default, ...buttons].find((button) => button && !button.disabled);
  first?.focus({ preventScroll: true });
}

/**
 * Calls `act` for a click beside the dialog. A drag out of the dialog, such as one that selects a field's
 * text, ends in a click on the scrim too, and doesn't count.
 */
function onClickBeside(scrim: HTMLElement, act: () => void, signal: AbortSignal): void {
  let beganBeside = false;
  scrim.addEventListener(
    "pointerdown",
    ({ target }) => {
      beganBeside = target === scrim;
    },
    { signal },
  );
  scrim.addEventListener("click", ({ target }) => beganBeside && target === scrim && act(), { signal });
}

function nudge(el: HTMLElement): void {
  if (reducedMotion()) return;
  el.animate(
    { transform: ["scale(1)", "scale(1.015)", "scale(1)"] },
    { duration: NUDGE_MS * motionScale(), easing: "cubic-bezier(0.22, 1, 0.36, 1)" },
  );
}

function build({ kind, title, text, body, buttons = [], icon }: DialogOptions) {
  const isAlert = kind === "alert";
  const titleId = `t-dlg-${Date.now()}`;
  const actions = new Map<HTMLButtonElement, DialogAction>();
  const foot = h("div", { class: "t-dialog__foot" });
  for (const button of buttons) {
    if ("spacer" in button) foot.append(h("span", { class: "t-spacer" }));
    else actions.set(foot.appendChild(actionButton(button)), button);
  }
  const el = h(
    "div",
    {
      class: classNames("t-dialog", isAlert && "t-dialog--alert"),
      role: isAlert ? "alertdialog" : "dialog",
      "aria-modal": "true",
      "aria-labelledby": titleId,
      "aria-describedby": text ? `${titleId}-text` : null,
    },
    icon && h("div", { class: "t-dialog__icon" }, iconElement(icon, 24)),
    h("h2", { class: "t-dialog__title", id: titleId }, title),
    text && h("p", { class: "t-dialog__text", id: `${titleId}-text` }, text),
    body && h("div", { class: "t-dialog__body" }, contentNode(body)),
    foot,
  );
  return { el, actions, scrim: h("div", { class: classNames("t-scrim", isAlert && "t-scrim--center") }, el) };
}

function actionButton({ label, primary, danger, disabled, analyticsId }: DialogAction): HTMLButtonElement {
  const classes = classNames("t-btn", primary && "t-btn--primary", danger && "t-btn--destructive");
  return h(
    "button",
    { type: "button", class: classes, disabled, "data-analytics-id": analyticsId },
    h("span", { class: "t-btn__label" }, label),
    buttonSpinner(),
  );
}
