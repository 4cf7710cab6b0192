/**
 * Turns sharing on and off, lets phones in and sends them away. The main process holds all of this state. The
 * dialog polls it, and draws each answer as a whole.
 */
import "./remote-dialog.css";
import type { RemotePairing, RemoteProject, RemoteStatus } from "../../../common/contract/remote.ts";
import { busy } from "../../design/busy.ts";
import { copyConfirm } from "../../design/copy-button.ts";
import { type DialogApi, dialog } from "../../design/dialog.ts";
import { h, setText } from "../../design/elements.ts";
import { iconElement } from "../../design/icons.ts";
import { spinnerElement } from "../../design/markup.ts";
import { copyText } from "../../shared/clipboard.ts";
import { here } from "../../shared/platform-words.ts";
import { fillOnce } from "../agents/index.ts";
import { phoneCards, phoneRows } from "./phone-lists.ts";
import { setupSteps } from "./setup-steps.ts";
import { errorOf, stateLine } from "./status-words.ts";

const POLL_MS = 2000;
const COPIED_MS = 1600;
const UNREACHABLE = "Could not reach remote access. Try again.";
const NOT_STARTED = "The app could not start remote access. Try again.";

export interface RemoteDialogParts {
  /** The project that is shared when sharing starts. */
  project(): RemoteProject | null;
  /** Called with every answer. */
  changed(status: RemoteStatus): void;
}

export function openRemoteDialog({ project, changed }: RemoteDialogParts): void {
  const { zpRemote } = window;
  const section = (classes = "", live = "") => h("div", { class: classes, "aria-live": live || null });
  const line = h("p", { class: "remote-state", role: "status" });
  const [cards, setup, allowed, local] = [section("", "polite"), section(), section(), section()];
  const note = h("p", { class: "remote-quiet" });
  const error = h("p", { class: "remote-error", role: "alert" });

  let latest: RemotePairing | null = null;
  /**
   * Whether a request of the user's is under way. No poll runs then, since its older answer would be drawn
   * over the result.
   */
  let isAsking = false;
  let link = "";
  let pageQr = "";
  let isClosed = false;

  const api = dialog.open({
    title: "Remote access",
    body: h("div", { class: "remote-dialog" }, line, cards, setup, allowed, local, error, note),
    buttons: [
      { label: "Stop sharing", danger: true, act: (button) => ask(button, zpRemote.stop) },
      { label: "Copy pairing link", act: copyLink },
      { label: "New link", act: (button) => ask(button, zpRemote.renew) },
      { spacer: true },
      { label: "Start sharing", primary: true, act: startSharing },
      { label: "Try again", primary: true, act: startSharing },
      { label: "Done", cancel: true },
    ],
    onClose() {
      clearInterval(poll);
      isClosed = true;
    },
  });
  const [stop, copy, renew, start, retry, done] = api.buttons as Buttons;
  const poll = setInterval(() => !isAsking && void read(zpRemote.status), POLL_MS);
  void open();

  async function open(): Promise<void> {
    await read(zpRemote.pairing);
    // A user who closes the dialog at once has opened it by mistake.
    if (latest?.state === "off" && !isClosed) await startSharing();
    mainAction(api)?.focus({ preventScroll: true });
  }

  async function read(request: () => Promise<RemotePairing>): Promise<void> {
    try {
      const answer = await request();
      draw(lacksCode(answer) ? await zpRemote.pairing() : answer);
    } catch {
      setText(error, UNREACHABLE);
    }
  }

  /**
   * Whether the code for pairing is missing. Polls don't bring it, such as when sharing was still starting as
   * the dialog opened.
   */
  function lacksCode({ state, mode, pairingAvailable, ...answer }: RemotePairing): boolean {
    if (state !== "on") return false;
    return mode === "relay" ? !pageQr && !answer.pageQr : pairingAvailable && !link && !answer.url;
  }

  /** For a button's `act`. Returns false, so that the dialog stays open. */
  async function ask(button: HTMLElement, request: () => Promise<RemotePairing>): Promise<false> {
    isAsking = true;
    await busy(button, () => read(request));
    isAsking = false;
    return false;
  }

  async function startSharing(): Promise<false> {
    const chosen = project();
    const before = latest;
    if (!before) return false;
    if (!chosen) {
      draw({ ...before, state: "error", error: "Select a project with a folder in Agents first." });
      return false;
    }
    isAsking = true;
    const starting = { ...before, error: "", projectName: chosen.name };
    draw({ ...starting, state: "starting" });
    const failed = (): RemotePairing => ({ ...starting, state: "error", error: NOT_STARTED });
    await read(() => zpRemote.start(chosen).catch(failed));
    isAsking = false;
    return false;
  }

  async function copyLink(button: HTMLElement): Promise<false> {
    if (await copyText(link)) {
      const label = button.firstElementChild;
      setText(label, "Copied");
      setTimeout(setText, COPIED_MS, label, "Copy pairing link");
    } else setText(error, "Copy failed. Try again.");
    return false;
  }

  function draw(status: RemotePairing): void {
    latest = status;
    changed(status);
    const { state, mode, pending, approved } = status;
    const isOn = state === "on";
    const isRelay = mode === "relay";
    pageQr = status.pageQr ?? pageQr;
    link = isOn ? (status.url ?? link) : "";
    const hasLink = isOn && status.pairingAvailable && link !== "";

    const { text, tone, lead } = stateLine(status);
    line.dataset.tone = tone;
    fillOnce(line, lead, () => [...leadOf(lead), h("span")]);
    setText(line.lastElementChild, text);
    setText(error, errorOf(status));

    const wereAsking = cards.dataset.showing;
    fillOnce(cards, JSON.stringify(isOn && pending), () => (isOn ? phoneCards(pending, decide) : []));
    const isReachable = isOn && isRelay && status.connected;
    const hasPhones = approved.length > 0 || pending.length > 0 || status.clients > 0;
    fillOnce(setup, JSON.stringify([isReachable, hasPhones, pageQr, status.page, status.account]), () =>
      isReachable ? setupSteps({ ...status, pageQr, hasPhones, copy: copyPage }) : [],
    );
    fillOnce(allowed, JSON.stringify(isOn && isRelay && approved), () =>
      isOn && isRelay ? phoneRows(approved, (button, id) => ask(button, () => zpRemote.revoke(id))) : [],
    );
    fillOnce(local, JSON.stringify([isOn && !isRelay, hasLink, hasLink && minutesLeft(status)]), () =>
      isOn && !isRelay ? localSteps(hasLink, minutesLeft(status)) : [],
    );
    setText(note, noteFor(status));

    stop.hidden = !isOn && state !== "starting";
    copy.hidden = !hasLink;
    renew.hidden = !isOn || isRelay || hasLink;
    start.hidden = state !== "off";
    retry.hidden = state !== "error";
    done.classList.toggle("t-btn--primary", start.hidden && retry.hidden && !(isOn && pending.length > 0));
    // The button that lets the phone in gets the focus, unless the user has moved to another button.
    const { activeElement } = document;
    const isFree = activeElement === document.body || activeElement === api.el || activeElement === done;
    if (cards.dataset.showing !== wereAsking && isFree) mainAction(api)?.focus({ preventScroll: true });
  }

  function decide(button: HTMLElement, { browserId, name }: RemoteStatus["pending"][number], allow: boolean) {
    void ask(button, () => zpRemote.approve(browserId, allow, name));
  }

  async function copyPage(button: HTMLElement, page: string): Promise<void> {
    if (await copyText(page)) await copyConfirm(button);
    else setText(error, "Copy failed. Type the address on your phone instead.");
  }
}

type Buttons = [
  stop: HTMLButtonElement,
  copy: HTMLButtonElement,
  renew: HTMLButtonElement,
  start: HTMLButtonElement,
  retry: HTMLButtonElement,
  done: HTMLButtonElement,
];

function leadOf(lead: ReturnType<typeof stateLine>["lead"]): Node[] {
  if (lead === "spinner") return [spinnerElement("sm")];
  if (lead === "warning") return [iconElement("warning", 14)];
  return lead === "dot" ? [h("span", { class: "t-dot t-dot--live" })] : [];
}

/**
 * The button that gets the focus, so that Return presses it: the one that lets a phone in, or else the
 * primary one.
 */
function mainAction({ el, buttons }: DialogApi): HTMLElement | undefined {
  const allow = el.querySelector<HTMLElement>(".remote-card .t-btn--primary");
  return allow ?? buttons.find((button) => !button.hidden && button.matches(".t-btn--primary"));
}

const minutesLeft = ({ expires }: RemoteStatus) => Math.max(0, Math.ceil((expires - Date.now()) / 60_000));

function localSteps(hasLink: boolean, minutes: number): Node[] {
  const text = hasLink
    ? `Copy the pairing link and open it in a browser on ${here("this Mac")}. It works once, and expires in ${minutes} min.`
    : "The link expired or was used. Make a new one to pair a browser.";
  const why =
    "A phone can't connect yet: that takes the relay of a Tamsel account service, and your account is on this computer only.";
  return [h("p", {}, text), h("p", { class: "remote-quiet" }, why)];
}

function noteFor({ state, mode }: RemoteStatus): string {
  if (state === "starting" && mode === "relay") return "Setting up the link through the Tamsel relay";
  if (state === "off") return here("Your phone cannot see or control the agents on this Mac.");
  if (state !== "on" || mode === "local") return "";
  return "Only browsers you allow can see your agents. Stop sharing to cut every one of them off.";
}
