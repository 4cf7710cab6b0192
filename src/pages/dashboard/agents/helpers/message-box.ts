/** The box at the foot of a helper's view. A note is queued at once, and travels on from there. */

import type { MessageAddress } from "../../../../common/contract/chats.ts";
import type { MailboxMessage } from "../../../../common/contract/records/chat-work.ts";
import { h, setText } from "../../../design/elements.ts";
import { belongsToInputMethod } from "../../../shared/key-presses.ts";
import { ownState } from "../model/own-state.ts";

const MOST_CHARS = 32_000;

/** The words of each box, and the id that they go under. The same words sent again are then the same note. */
const drafts = ownState(() => ({ byHelper: new Map<string, { text: string; id: string }>() }));

export type MessageBox = ReturnType<typeof messageBox>;

export function messageBox(address: MessageAddress, onList: (messages: MailboxMessage[]) => void) {
  const key = JSON.stringify(address);
  const draft = drafts.byHelper.get(key) ?? { text: "", id: "" };
  drafts.byHelper.set(key, draft);
  let isAvailable = false;
  let isSending = false;
  let isReading = false;
  let wantsReading = false;
  /** How many notes were sent. A list that was asked for before a send is older than the answer to that. */
  let sends = 0;

  const field = h("textarea", {
    class: "t-field",
    rows: 3,
    maxlength: MOST_CHARS,
    placeholder: "For example: also check Europe",
    "aria-label": "Message this helper",
    enterkeyhint: "send",
    input: onInput,
    keydown: onKey,
  });
  field.value = draft.text;
  const send = h("button", { type: "submit", class: "t-btn t-btn--sm t-btn--primary" });
  const status = h("p", { role: "status" }, "Loading messages...");
  const form = h(
    "form",
    { class: "agent-helper-box", submit: onSubmit },
    field,
    h(
      "div",
      {},
      h("span", { class: "agent-helper-hint" }, "Messages wait here until they can be delivered."),
      send,
    ),
    status,
  );
  sync();
  void refresh();

  function onInput(): void {
    Object.assign(draft, { text: field.value, id: "" });
    sync();
  }

  function onKey(event: KeyboardEvent): void {
    if (event.key !== "Enter" || event.shiftKey || belongsToInputMethod(event)) return;
    event.preventDefault();
    if (!send.disabled) form.requestSubmit();
  }

  function sync(): void {
    const isEmpty = field.value.trim() === "";
    send.disabled = isSending || !isAvailable || isEmpty;
    const why = isAvailable
      ? isEmpty && "Write a message first"
      : "Waiting for this helper to have a delivery address";
    if (why && !isSending) send.dataset.tip = why;
    else delete send.dataset.tip;
    setText(send, isSending ? "Saving..." : "Send");
    field.readOnly = isSending;
  }

  async function onSubmit(event: Event): Promise<void> {
    event.preventDefault();
    if (send.disabled) return;
    isSending = true;
    sends++;
    draft.id ||= crypto.randomUUID();
    sync();
    const payload = { ...address, id: draft.id, text: field.value };
    const answer = await window.zpAgent.helperSend(payload).catch(() => null);
    isSending = false;
    if (answer?.ok && answer.available) {
      field.value = "";
      Object.assign(draft, { text: "", id: "" });
      onList(answer.messages);
    }
    const failure = answer?.error || "The message could not be queued.";
    setText(status, answer?.ok && answer.available ? "Message queued." : failure);
    sync();
    field.focus();
    if (wantsReading) void refresh();
  }

  async function refresh(): Promise<void> {
    wantsReading = isReading || isSending;
    if (wantsReading) return;
    isReading = true;
    const before = sends;
    const answer = await window.zpAgent.helperList(address).catch(() => null);
    isReading = false;
    if (sends === before) {
      if (answer?.ok) {
        isAvailable = answer.available;
        onList(answer.messages);
      }
      setText(status, answer?.ok ? (answer.error ?? "") : answer?.error || "Messages could not be loaded.");
      sync();
    }
    if (wantsReading) void refresh();
  }

  return { form, refresh };
}
