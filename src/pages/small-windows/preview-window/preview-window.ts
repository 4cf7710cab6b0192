/** A web page under a toolbar, which acts on it as the panel's does. A sign-in window only names the page's site. */
import type { Answer } from "../../../common/contract/answers.ts";
import type {
  AgentTabOwner,
  NativePageState,
  PageCommand,
} from "../../../common/contract/records/preview.ts";
import {
  mayBeLocalFile,
  normalizeBrowserAddress,
  readableAddress,
  siteOf,
} from "../../../common/rules/preview/address.ts";
import { isAddressKey, zoomKey } from "../../../common/rules/preview/keys.ts";
import { describe, h, setText } from "../../design/elements.ts";
import { relabel } from "../../design/icon-button.ts";
import { type IconName, iconElement } from "../../design/icons.ts";
import { createAgentStrip } from "../../shared/agent-strip.ts";
import { createWebView } from "../../shared/web-view/index.ts";

export async function startPreviewWindow(place: HTMLElement): Promise<void> {
  const bridge = window.zpPreviewWindow;
  const state = { url: "", canGoBack: false, canGoForward: false, loading: false, error: "" };
  const view = createWebView();

  const back = iconButton("chevron-left", "Back", () => steer({ action: "back" }));
  const forward = iconButton("chevron-right", "Forward", () => steer({ action: "forward" }));
  const reload = iconButton("retry", "Reload", () => steer({ action: state.loading ? "stop" : "reload" }));
  const outside = iconButton("external", "Open in default browser", () => tell(bridge.openExternal()));
  const lock = iconElement("lock", 12);
  const field = h("input", {
    class: "t-field",
    "aria-label": "Web address or search",
    autocomplete: "off",
    spellcheck: "false",
    input: () => showNote(""),
    focus: () => field.select(),
    blur: () => draw(),
    keydown: ({ key, isComposing }: KeyboardEvent) => key === "Escape" && !isComposing && leaveField(),
  });
  const toolbar = h(
    "header",
    { class: "toolbar" },
    back,
    forward,
    reload,
    h("form", { class: "t-field-wrap", submit: navigate }, lock, field),
    outside,
    iconButton("dock", "Put back in panel", () => bridge.dock()),
  );
  // Names the page's site in a window without a toolbar. Otherwise the page could fill the window with what
  // looks like the app.
  const site = h("header", { class: "site" });
  const note = h("p", { class: "note", role: "status" });
  const strip = createAgentStrip(async (action) => {
    const answer = await bridge.agentControl({ action });
    if (!answer.ok) showNote(answer.error || "That did not work. Try again.");
  });
  const reason = h("p", { class: "t-empty__text" });
  const failure = h(
    "div",
    { class: "t-empty", role: "alert" },
    h("h1", { class: "t-empty__title" }, "Page could not be loaded"),
    reason,
    h("button", { type: "button", class: "t-btn", click: () => command({ action: "reload" }) }, "Reload"),
  );

  function take({ url, canGoBack, canGoForward, loading, error }: NativePageState): void {
    // A load that has just started names no address, and is a new try.
    state.url = url || state.url;
    state.error = error || (loading ? "" : state.error);
    state.canGoBack = canGoBack ?? state.canGoBack;
    state.canGoForward = canGoForward ?? state.canGoForward;
    state.loading = loading ?? state.loading;
    if (loading) showNote("");
    draw();
  }

  function draw(): void {
    const { url, loading, error } = state;
    back.disabled = !state.canGoBack;
    forward.disabled = !state.canGoForward;
    outside.disabled = !/^(?:https?|file):/.test(url);
    relabel(reload, loading ? "x" : "retry", loading ? "Stop loading" : "Reload");
    lock.classList.toggle("is-insecure", url !== "" && !url.startsWith("https:"));
    if (document.activeElement !== field) field.value = readableAddress(url);
    setText(site, siteOf(url));
    setText(reason, error);
    failure.hidden = !error;
    view.element.hidden = Boolean(error);
  }

  async function navigate(event: Event): Promise<void> {
    event.preventDefault();
    const typed = field.value.trim();
    const file = mayBeLocalFile(typed) ? await bridge.openFile(typed) : undefined;
    if (file?.ok && !file.url) {
      leaveField();
      return;
    }
    const address = normalizeBrowserAddress(file?.ok ? file.url : typed);
    if (!address.ok) {
      showNote(address.error);
      return;
    }
    Object.assign(state, { url: address.url, error: "" });
    leaveField();
    void command({ action: "navigate", url: address.url });
  }

  function leaveField(): void {
    showNote("");
    field.blur();
    view.focus();
  }

  /** Selects the whole address, so that the next one replaces it, also after one was refused. */
  function goToField(): void {
    field.focus();
    field.select();
  }

  const drawOwner = (owner: AgentTabOwner | null) => strip.draw(owner && { ...owner, name: owner.agent });
  const command = (asked: PageCommand) => tell(bridge.command(asked));
  /**
   * Runs a command that may leave the page. The page gets the focus, since it may ask what should become of a
   * form that is filled in.
   */
  function steer(asked: PageCommand): void {
    void command(asked);
    view.focus();
  }
  const showNote = (text: string) => setText(note, text);

  async function tell(asking: Promise<Answer>): Promise<void> {
    const answer = await asking;
    if (!answer.ok) showNote(answer.error);
  }

  bridge.onState(take);
  bridge.onAgent(drawOwner);
  bridge.onNotice(showNote);
  bridge.onFocusAddress(goToField);
  // In this window the keys zoom the page, also from the toolbar.
  document.body.dataset.takesZoomKeys = "true";
  window.addEventListener("keydown", (event) => {
    const step = zoomKey(event);
    if (isAddressKey(event)) goToField();
    else if (step) void command({ action: "zoom", step });
  });

  const first = await bridge.hello();
  if (!first.ok) return;
  place.append(first.hasToolbar ? toolbar : site, note, strip.element, h("main", {}, view.element, failure));
  drawOwner(first.agent);
  take(first.state);
  view.show(first.state.id);
  view.focus();
}

function iconButton(icon: IconName, label: string, click: () => unknown): HTMLButtonElement {
  return describe(h("button", { type: "button", class: "t-icon-btn", click }, iconElement(icon, 14)), label);
}
