/** The pieces that the forms of sign-in are made of. */
import { h } from "../design/elements.ts";
import { iconElement } from "../design/icons.ts";
import { forTheseAccounts } from "./rewording.ts";
import { checkCode, checkEmail, checkPassword, TRY_AGAIN } from "./sign-in-checks.ts";

export interface Field {
  element: HTMLElement;
  input: HTMLInputElement;
  /** What is wrong with what is typed; empty when nothing is. */
  problem(): string;
}

interface FieldOptions {
  id: string;
  label: string;
  check(typed: string): string;
  attributes: Record<string, string | number>;
}

export function field({ id, label, check, attributes }: FieldOptions): Field {
  const input = h("input", { id, class: "t-field", spellcheck: "false", autocomplete: "off", ...attributes });
  input.addEventListener("input", () => input.removeAttribute("aria-invalid"));
  const element = h("div", { class: "auth-field" }, h("label", { class: "t-label", for: id }, label), input);
  return { element, input, problem: () => check(input.value) };
}

export function emailField(id: string): Field {
  return field({
    id,
    label: "Email",
    check: checkEmail,
    attributes: { type: "email", placeholder: "sam@example.com" },
  });
}

export function passwordField(id: string, label: string): Field {
  const attributes = { type: "password", placeholder: "At least 8 characters", autocomplete: "new-password" };
  const made = field({ id, label, check: checkPassword, attributes });
  const { input } = made;
  const reveal = h("button", { type: "button", class: "auth-reveal", "aria-label": "Show password" }, "Show");
  reveal.addEventListener("click", () => {
    input.type = input.type === "password" ? "text" : "password";
    reveal.textContent = input.type === "password" ? "Show" : "Hide";
    reveal.ariaLabel = `${reveal.textContent} password`;
    input.focus();
  });
  made.element.append(reveal);
  return made;
}

export function codeField(id: string): Field {
  const attributes = {
    inputmode: "numeric",
    maxlength: 6,
    placeholder: "6-digit code",
    autocomplete: "one-time-code",
  };
  const made = field({ id, label: "Code", check: checkCode, attributes });
  made.element.classList.add("auth-field--code");
  // A code that is copied from a terminal may have blanks around it. They count towards the field's limit,
  // which would then cut off the last digits.
  made.input.addEventListener("paste", (event) => {
    const code = event.clipboardData
      ?.getData("text")
      .match(/\b\d{6}\b/g)
      ?.at(-1);
    if (!code) return;
    event.preventDefault();
    made.input.value = code;
    made.input.dispatchEvent(new Event("input", { bubbles: true }));
  });
  return made;
}

export function link(text: string, click: () => void): HTMLButtonElement {
  return h("button", { type: "button", class: "t-btn t-btn--link auth-link", click }, text);
}

/** A note for users of local accounts, who get no emails. With the cloud service there is none. */
export function localServiceNote(...words: (Node | string)[]): HTMLElement | false {
  return (
    window.zp.cloudIsLocal &&
    h("p", { class: "auth-local" }, iconElement("terminal"), h("span", {}, ...words))
  );
}

export interface MessageLine {
  element: HTMLElement;
  /** Shows a text. An empty one clears the line. */
  say(text: string, tone?: "error" | "news"): void;
}

export function messageLine(): MessageLine {
  const element = h("p", { class: "auth-message", role: "alert" });
  return {
    element,
    say(text, tone = "error") {
      element.textContent = forTheseAccounts(text);
      element.dataset.tone = tone;
    },
  };
}

interface FormOptions {
  /** Checked in this order. Hidden fields are left out. */
  fields: Field[];
  labels(): [ready: string, waiting: string];
  message: MessageLine;
  /** Returns what went wrong; empty when nothing did. */
  send(): Promise<string>;
}

export function authForm({ fields, labels, message, send }: FormOptions) {
  const button = h("button", { class: "t-btn t-btn--primary t-btn--lg t-btn--block" });
  const element = h("form", { novalidate: true, submit }, ...fields.map((one) => one.element), button);
  let isWaiting = false;
  // The message about a wrong field goes as soon as the user edits that field.
  element.addEventListener(
    "input",
    ({ target }) => {
      if ((target as HTMLInputElement).ariaInvalid) message.say("");
    },
    { capture: true },
  );

  // `aria-disabled` and not `disabled`, which would take the focus off the button.
  function relabel(): void {
    button.textContent = labels()[isWaiting ? 1 : 0];
    button.ariaDisabled = String(isWaiting);
  }

  async function submit(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    if (isWaiting) return;
    const wrong = fields.find((one) => !one.element.hidden && one.problem());
    for (const one of fields) one.input.ariaInvalid = one === wrong ? "true" : null;
    message.say(wrong?.problem() ?? "");
    wrong?.input.focus();
    // If the password is refused, the next one takes its place. Nobody would see that it was added to the old one.
    const focused = fields.find(({ input }) => input === document.activeElement)?.input;
    if (focused?.type === "password") focused.select();
    if (wrong) return;

    isWaiting = true;
    relabel();
    message.say(await send().catch(() => TRY_AGAIN));
    isWaiting = false;
    relabel();
  }

  relabel();
  return { element, relabel };
}
