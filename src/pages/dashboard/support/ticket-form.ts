/** The form for a new ticket. What is typed and picked stays until it is sent or cancelled. */
import type { NewTicket, SupportTicket } from "../../../common/contract/records/app.ts";
import { TICKET_ATTACH_MAX_BYTES, TICKET_ATTACH_TYPES } from "../../../common/rules/support/ticket-images.ts";
import { busy, isBusy } from "../../design/busy.ts";
import { h } from "../../design/elements.ts";
import { inlineResult } from "../../design/hud.ts";
import { iconElement } from "../../design/icons.ts";
import { sizeLabel } from "../../shared/formats.ts";
import { answerOf } from "../../shared/main-answers.ts";
import { choiceButton } from "../../shared/settings-rows.ts";
import { button } from "./support-parts.ts";

const INTRO = "Tell us what's going on. The more detail you add, the faster we can help.";
export const CAPPED_NOTE = "You’ve opened 2 tickets today, the daily limit. You can open another tomorrow.";

/** Each topic with the example that the Subject field shows. */
const TOPICS: Record<string, string> = {
  Agents: "Claude Code stops halfway through a task",
  Connectors: "Gmail shows as disconnected after signing in",
  Scheduler: "A scheduled task did not run this morning",
  Dictation: "Dictation stops after about 30 seconds",
  "Feature request": "Let me pin a chat to the top of the list",
  Other: "Tamsel takes a minute to open",
};
const FIRST_TOPIC = "Agents";

type Image = NonNullable<NewTicket["attachment"]>;

export interface TicketFormOwner {
  hasDictation(): boolean;
  leave(): void;
  /** Called when the cloud service has refused a ticket because today's are used up. */
  capped(): void;
  sent(answer: { ticket: SupportTicket | null; remainingToday: number | null }): void;
}

export function createTicketForm(owner: TicketFormOwner) {
  let category = FIRST_TOPIC;
  const topic = choiceButton(
    "Topic",
    () =>
      Object.keys(TOPICS)
        .filter((value) => value !== "Dictation" || owner.hasDictation())
        .map((value) => ({ value, label: value })),
    setTopic,
  );
  const subject = h("input", { type: "text", class: "t-field", maxlength: 200, autocomplete: "off" });
  const message = h("textarea", {
    class: "t-field",
    rows: 6,
    maxlength: 5000,
    spellcheck: "true",
    placeholder: "What happened, what you expected, and the steps that make it happen",
  });
  const image = imageField();
  const result = h("div", { class: "t-spacer", role: "alert" });
  const send = h("button", { type: "submit", class: "t-btn t-btn--primary" }, "Send ticket");
  const cancel = button("Cancel", () => {
    clear();
    owner.leave();
  });
  const element = h(
    "form",
    { class: "t-card help-form", input: checkFilled, submit },
    h(
      "div",
      {},
      h("h3", { class: "t-section-title" }, "Open a ticket"),
      h("p", { class: "t-page-sub" }, INTRO),
    ),
    h("div", {}, caption("Topic"), topic.element),
    h("label", {}, caption("Subject"), subject),
    h("label", {}, caption("Description"), message),
    h("div", {}, caption("Screenshot (optional)"), image.element),
    h("div", { class: "help-line" }, result, cancel, send),
  );

  function setTopic(name: string): void {
    category = name;
    topic.show(name);
    subject.placeholder = TOPICS[name]!;
  }

  function checkFilled(): void {
    send.disabled = !subject.value.trim() || !message.value.trim();
  }

  function clear(): void {
    element.reset();
    setTopic(FIRST_TOPIC);
    image.drop();
    result.replaceChildren();
    checkFilled();
  }

  async function submit(event: Event): Promise<void> {
    event.preventDefault();
    if (send.disabled || isBusy(send)) return;
    result.replaceChildren();
    const ticket = {
      subject: subject.value.trim(),
      message: message.value.trim(),
      priority: "Normal",
      category,
      attachment: image.picked(),
    };
    const answer = (await busy(send, answerOf(window.zpDash.helpCreateTicket(ticket))))!;
    if (answer.ok) {
      clear();
      owner.sent(answer);
      return;
    }
    const status = "status" in answer ? answer.status : 0;
    inlineResult(result, ticketErrorText(answer.error, status), { error: true });
    if (status === 429) owner.capped();
  }

  clear();
  return {
    element,
    open() {
      result.replaceChildren();
      subject.focus();
    },
  };
}

const caption = (text: string) => h("span", { class: "t-label" }, text);

function imageField(): { element: HTMLElement; picked(): Image | null; drop(): void } {
  let picked: Image | null = null;
  const picker = h("input", { type: "file", accept: TICKET_ATTACH_TYPES.join(), hidden: true, change: pick });
  const attach = button("Attach an image…", () => picker.click(), "t-btn--sm", "paperclip");
  const offer = h(
    "div",
    { class: "help-line" },
    attach,
    h("small", {}, "PNG, JPEG, WebP or GIF, up to 5 MB"),
  );
  const preview = h("div", { class: "help-line help-preview", hidden: true });
  const problem = h("div", { class: "t-field-msg", role: "alert" });

  async function pick(): Promise<void> {
    const file = picker.files?.[0];
    // Cleared, so that the same file can be chosen again.
    picker.value = "";
    problem.replaceChildren();
    if (!file) return;
    const fault = faultOf(file);
    const bytes = fault ? null : await file.bytes().catch(() => null);
    if (bytes)
      show({ name: file.name || "image", type: file.type.toLowerCase(), size: file.size, bytes }, file);
    else inlineResult(problem, fault || "Couldn’t read that image. Pick another one.", { error: true });
  }

  function show(image: Image, file: File): void {
    drop();
    picked = image;
    const click = () => {
      drop();
      attach.focus();
    };
    const remove = h(
      "button",
      { type: "button", class: "t-icon-btn", "aria-label": "Remove image", click },
      iconElement("x"),
    );
    const thumbnail = h("img", { src: URL.createObjectURL(file), alt: "Attached image preview" });
    preview.append(thumbnail, h("span", {}, image.name), h("small", {}, sizeLabel(image.size)), remove);
    preview.hidden = false;
    offer.hidden = true;
    remove.focus();
  }

  function drop(): void {
    URL.revokeObjectURL(preview.querySelector("img")?.src ?? "");
    picked = null;
    for (const part of [preview, problem]) part.replaceChildren();
    preview.hidden = true;
    offer.hidden = false;
  }

  return { element: h("div", {}, picker, offer, preview, problem), picked: () => picked, drop };
}

function faultOf({ type, size }: File): string {
  if (!TICKET_ATTACH_TYPES.includes(type.toLowerCase())) return "Pick a PNG, JPEG, WebP or GIF image.";
  if (size === 0) return "That image is empty. Pick another one.";
  return size > TICKET_ATTACH_MAX_BYTES ? `That image is ${sizeLabel(size)}. Pick one up to 5 MB.` : "";
}

/** The main process writes its errors for the user. Only those of the network need other words. */
function ticketErrorText(error: string, status: number | undefined): string {
  if (status === 429) return CAPPED_NOTE;
  if (status === 401 || /not signed in/i.test(error))
    return "Your sign-in ended. Sign in again in Settings, then send the ticket.";
  const isNetwork =
    !error || /^HTTP \d|timeout|ECONN|ENOTFOUND|EAI_AGAIN|ETIMEDOUT|UNREACH|socket|network/i.test(error);
  return isNetwork ? "Couldn’t send the ticket. Check your connection, then try again." : error;
}
