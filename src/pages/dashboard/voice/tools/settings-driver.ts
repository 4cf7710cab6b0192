/**
 * Works the app's settings as a person does: it finds a control by the words beside it and clicks it, and the page's own
 * code saves. So an option that a page gets later works too.
 */

import type { Refusal } from "../../../../common/contract/answers.ts";
import { oneLine } from "../../../../common/rules/one-line.ts";
import { findChat } from "../../../../common/rules/voice/find-named.ts";
import { offeredBy } from "../../../shared/settings-rows.ts";
import { showScreen } from "../../agents/index.ts";
import { refuse } from "./tool-call.ts";

/** The pages that only the user may change. Wren opens them and says so. */
const LOCKED_PAGES: Readonly<Record<string, string>> = {
  account: "Account settings are yours to change. The page is open.",
  permissions: "macOS permissions are given in System Settings by you. The page is open.",
};
const SKIPPED = "#agentLoginsList";
/**
 * Wren's own switch, key, sight and voice lock. Wren only reads their names, since otherwise any voice in the
 * room could change them.
 */
const OWN_CARDS = "#voiceKeyCard, #voiceScreenCard, #voiceEnabledCard, #voiceLockCard";
const CONTROLS = "[role=switch], [role=radiogroup], .t-popup, select, textarea, input";

const SETTLE_MS = 400;
const OPEN_MS = 50;
const FLASH_MS = 1600;
const ABOUT_CHARS = 140;
const TEXT_CHARS = 300;

const ON = /^(on|true|yes|enabled?|turn on|switch on|start)$/i;
const OFF = /^(off|false|no|disabled?|turn off|switch off|stop)$/i;

interface SettingsPage {
  id: string;
  name: string;
}

interface Choice {
  name: string;
  pick(): unknown;
}

interface Option {
  name: string;
  kind: "switch" | "choice" | "text";
  value: string;
  choices?: Choice[];
  locked: boolean;
  about: string;
  page: SettingsPage;
  control: HTMLElement;
}

/** `theirsOn` is the page of an option that only the user may change. */
type FoundOption = { ok: true; option: Option } | (Refusal & { theirsOn?: SettingsPage });

export interface DriverParts {
  /** Opens Settings, at the page that was open last if none is given. */
  open(pageId?: string): Promise<void>;
  wait(ms: number): Promise<void>;
}

const PAGE: DriverParts = {
  open: (pageId) => showScreen("settings", pageId),
  wait: (ms) => new Promise((done) => setTimeout(done, ms)),
};

export function createSettingsDriver({ open, wait }: DriverParts = PAGE) {
  let last: { page: SettingsPage; option: string; before: string } | null = null;

  /**
   * The pages of Settings. The screen is opened first if it has never been shown, since it is only built
   * then.
   */
  async function pages(): Promise<SettingsPage[]> {
    if (!document.querySelector(".settings")) await open();
    const tabs = document.querySelectorAll<HTMLElement>(".settings [role=tab][aria-controls]");
    return [...tabs]
      .filter(({ hidden }) => !hidden)
      .map((tab) => ({
        id: tab.getAttribute("aria-controls")!.replace("settings-", ""),
        name: cleanText(tab),
      }));
  }

  async function findPage(words: string) {
    const all = await pages();
    const found = findChat(all, words);
    if (found.ok) return { ok: true, page: found.chat } as const;
    const error = words ? `No settings page called "${words}".` : "No settings page was named.";
    return refuse(error, { matches: all.map(({ name }) => name) });
  }

  async function list(words: string): Promise<object> {
    const found = await findPage(words);
    if (!found.ok) return found;
    const { page } = found;
    await open(page.id);
    await wait(SETTLE_MS);
    const note = LOCKED_PAGES[page.id];
    if (note) return { ok: true, page: page.name, options: [], note };
    return { ok: true, page: page.name, options: optionsOn(page).map(told) };
  }

  async function findOption(words: string, pageWords: string): Promise<FoundOption> {
    const within = pageWords ? await findPage(pageWords) : null;
    if (within && !within.ok) return within;
    const scope = within ? [within.page] : await pages();
    const locked = scope.filter(({ id }) => Object.hasOwn(LOCKED_PAGES, id));
    const own = locked.find((page) => findChat([page], words).ok);
    if (own) return { ok: false, error: LOCKED_PAGES[own.id]!, theirsOn: own };
    if (!words) return refuse("No option was named.");

    const readable = scope.filter((page) => !locked.includes(page));
    const named = (name: string, page: SettingsPage) => ({ name, project: page.name, page });
    const options = [
      ...readable.flatMap(optionsOn).map((option) => ({ ...named(option.name, option.page), option })),
      // Wren's own cards are found too. Otherwise words that mean one of them would fit another option.
      ...readable.flatMap((page) => ownNamesOn(page).map((name) => ({ ...named(name, page), option: null }))),
    ];
    const found = findChat(options, words);
    if (found.ok) {
      const { name, page, option } = found.chat;
      if (option) return { ok: true, option };
      return { ok: false, error: `${name} is yours to change. The page is open.`, theirsOn: page };
    }
    const isTie = found.error.startsWith("More");
    const error = isTie
      ? `More than one option matches "${words}". Ask the user which one.`
      : `No option matches "${words}".`;
    const names = locked.map(({ name }) => name).join(" and ");
    const elsewhere = names && ` Options on ${names} are the user's to change there.`;
    return refuse(error + elsewhere, { matches: found.matches });
  }

  async function set(
    words: string,
    value: string,
    { page: pageWords = "", remember = true } = {},
  ): Promise<object> {
    const found = await findOption(words, pageWords);
    if (!found.ok) {
      const { theirsOn: page, error } = found;
      if (!page) return found;
      await open(page.id);
      return refuse(error, { page: page.name });
    }

    const { page, control } = found.option;
    await open(page.id);
    await wait(OPEN_MS);
    // Read again, since the page may have read new values when it opened.
    const option = describe(control, page) ?? found.option;
    const { name, value: before, about } = option;
    const facts = { page: page.name, option: name };
    flash(control);
    if (option.locked) {
      const why = about && ` It says: ${about}`;
      return refuse(`${name} cannot be changed right now.${why}`, { ...facts, value: before });
    }
    const applied = apply(option, value.trim());
    if (!applied.ok) return { ...applied, ...facts, value: before };
    if (applied.unchanged) return { ok: true, ...facts, value: before, unchanged: true };

    const now = await valueAfter(control, page, before);
    if (now === before) {
      const error = `${name} did not change. The page may need something first; tell the user to look at it.`;
      return refuse(error, { ...facts, value: now });
    }
    if (remember) last = { page, option: name, before };
    return { ok: true, ...facts, was: before, now };
  }

  /** Waits for the new value, since some options only show it when it is saved. */
  async function valueAfter(control: HTMLElement, page: SettingsPage, before: string): Promise<string> {
    for (let tries = 0; tries < 3; tries++) {
      await wait(SETTLE_MS);
      const now = describe(control, page)?.value ?? before;
      if (now !== before) return now;
    }
    return before;
  }

  async function undo(): Promise<object> {
    if (!last) return refuse("There is no settings change to undo.");
    const { page, option, before } = last;
    last = null;
    return set(option, before, { page: page.name, remember: false });
  }

  return {
    pages,
    list,
    set,
    undo,
    async open(words: string): Promise<object> {
      const found = await findPage(words);
      if (!found.ok) return found;
      await open(found.page.id);
      return { ok: true, page: found.page.name };
    },
  };
}

function controlsOn({ id }: SettingsPage): HTMLElement[] {
  const panel = document.getElementById(`settings-${id}`);
  return [...(panel?.querySelectorAll<HTMLElement>(CONTROLS) ?? [])].filter((control) => {
    const hidden = control.closest("[hidden]");
    const isShown = !hidden || !panel!.contains(hidden) || hidden === panel;
    const isPart = control.parentElement!.closest("[role=radiogroup]") !== null;
    return isShown && !isPart && !control.closest(SKIPPED);
  });
}

function optionsOn(page: SettingsPage): Option[] {
  return controlsOn(page).flatMap(
    (control) => (!control.closest(OWN_CARDS) && describe(control, page)) || [],
  );
}

function ownNamesOn(page: SettingsPage): string[] {
  return controlsOn(page).flatMap((control) => (control.closest(OWN_CARDS) && nameOf(control)) || []);
}

/** The words beside a control, or "". */
function nameOf(control: HTMLElement): string {
  const card = cleanText(control.closest(".settings-group")?.querySelector(".settings-group-title"));
  if (control.role === "radiogroup") return control.ariaLabel || card;
  const title = cleanText(control.closest(".settings-row")?.querySelector(".settings-row-title"));
  return title || control.ariaLabel || card;
}

/** Reads an option. Undefined for any other control: a button, a key field, or one without a name. */
function describe(control: HTMLElement, page: SettingsPage): Option | undefined {
  const row = control.closest(".settings-row");
  const name = nameOf(control);
  const state = name && stateOf(control);
  if (!state) return undefined;
  const about = cleanText(row?.querySelector(".t-set-row__sub")).slice(0, ABOUT_CHARS);
  const locked = control.matches(":disabled") || control.ariaDisabled === "true";
  return { ...state, name, locked, about, page, control };
}

function stateOf(control: HTMLElement): Pick<Option, "kind" | "value" | "choices"> | undefined {
  if (control.role === "switch")
    return { kind: "switch", value: control.ariaChecked === "true" ? "on" : "off" };
  if (control.role === "radiogroup") {
    const radios = [...control.querySelectorAll<HTMLElement>("[role=radio]")];
    const chosen = radios.find(({ ariaChecked }) => ariaChecked === "true");
    const choices = radios.map((radio) => ({ name: cleanText(radio), pick: () => radio.click() }));
    return { kind: "choice", value: cleanText(chosen), choices };
  }
  if (control instanceof HTMLSelectElement) {
    const usable = [...control.options].filter(({ disabled, hidden }) => !disabled && !hidden);
    const pick = (option: HTMLOptionElement) => () => {
      control.value = option.value;
      tell(control, "input", "change");
    };
    const choices = usable.map((option) => ({ name: cleanText(option), pick: pick(option) }));
    return { kind: "choice", value: cleanText(control.selectedOptions[0]), choices };
  }
  const offered = offeredBy.get(control)?.();
  if (offered) {
    const choices = offered.map(({ label, pick }) => ({ name: label, pick }));
    return { kind: "choice", value: cleanText(control), choices };
  }
  const isField =
    control instanceof HTMLTextAreaElement ||
    (control instanceof HTMLInputElement && control.type === "text");
  return isField ? { kind: "text", value: control.value } : undefined;
}

function apply(
  { name, kind, value, choices = [], control }: Option,
  words: string,
): { ok: true; unchanged: boolean } | { ok: false; error: string; choices?: string[] } {
  const unchanged = { ok: true, unchanged: true } as const;
  if (kind === "choice") {
    const found = findChat(choices, words);
    if (!found.ok)
      return refuse(`${name} has no choice "${words}".`, { choices: choices.map((choice) => choice.name) });
    if (found.chat.name === value) return unchanged;
    found.chat.pick();
  } else if (kind === "switch") {
    const isToggled = /^toggle$/i.test(words);
    const wanted = ON.test(words) ? "on" : OFF.test(words) ? "off" : isToggled ? "other" : "";
    if (!wanted) return refuse(`${name} is a switch: say on or off.`);
    if (wanted === value) return unchanged;
    control.click();
  } else {
    const field = control as HTMLInputElement | HTMLTextAreaElement;
    const text = words.slice(0, field.maxLength > 0 ? field.maxLength : TEXT_CHARS);
    if (text === value) return unchanged;
    field.value = text;
    tell(field, "input", "change", "blur");
  }
  return { ok: true, unchanged: false };
}

function tell(field: HTMLElement, ...events: string[]): void {
  for (const type of events) field.dispatchEvent(new Event(type, { bubbles: true }));
}

function told({ name, kind, value, choices, locked, about }: Option) {
  return {
    name,
    kind,
    value,
    locked,
    ...(choices && { choices: choices.map((choice) => choice.name) }),
    ...(about && { about }),
  };
}

/** An element's text, without what is only decoration and without a choice's tag, such as "Default". */
function cleanText(element: Element | null | undefined): string {
  if (!element) return "";
  const copy = element.cloneNode(true) as Element;
  for (const extra of copy.querySelectorAll("[aria-hidden=true], .t-badge, svg")) extra.remove();
  return oneLine(copy.textContent);
}

function flash(control: HTMLElement): void {
  const row = control.closest(".settings-row, .settings-group") ?? control;
  row.scrollIntoView({ block: "center", behavior: "smooth" });
  row.classList.add("is-found");
  setTimeout(() => row.classList.remove("is-found"), FLASH_MS);
}
