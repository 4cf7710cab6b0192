/** The question before an account is deleted. */
import "./delete-account.css";
import type { AccountUser } from "../../../../common/contract/records/app.ts";
import { busy } from "../../../design/busy.ts";
import { type DialogApi, dialog } from "../../../design/dialog.ts";
import { h, setText } from "../../../design/elements.ts";
import { inlineResult } from "../../../design/hud.ts";
import { type IconName, iconElement } from "../../../design/icons.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { here } from "../../../shared/platform-words.ts";

const WORD = "Delete";

/** Whether the history stays. On Windows it belongs to the computer, and not to an account. */
export const keepsHistory = (): boolean => window.zpDash.platform === "win32";

/** `result` is a line outside the dialog, which shows the outcome after it has closed. */
export function confirmDeletion(
  user: AccountUser,
  { history, result }: { history: string; result: HTMLElement },
): void {
  const field = h("input", {
    id: "deleteAccountWord",
    type: "text",
    class: "t-field",
    placeholder: WORD,
    autocomplete: "off",
    spellcheck: "false",
    input: () => lock(false),
  });
  const status = h("p", { class: "t-field-msg", role: "status" });
  const historyStays = keepsHistory() && history;
  const lost = [
    "Your Tamsel account",
    ...(history && !historyStays ? [history] : []),
    here("Saved connector access on this Mac"),
    "Running agents stop",
  ];
  const body = h(
    "div",
    {},
    h(
      "div",
      { class: "deletion-lists" },
      list("Deleted for good", "x", lost),
      list("Kept", "check", ["Project files", "Shared project chats", ...(historyStays ? [history] : [])]),
    ),
    h(
      "label",
      { class: "t-label", for: field.id },
      "Type ",
      h("kbd", { class: "t-keycap" }, WORD),
      " to confirm",
    ),
    field,
    status,
  );
  const box: DialogApi = dialog.open({
    kind: "alert",
    icon: "trash",
    title: "Delete your account?",
    text: user.email || "This account",
    body,
    buttons: [
      { label: "Delete account", danger: true, disabled: true, act: deleteAccount },
      { label: "Cancel", primary: true, cancel: true },
    ],
  });
  box.el.classList.add("deletion-dialog");

  function lock(isDeleting: boolean): void {
    const [confirm, cancel] = box.buttons as [HTMLButtonElement, HTMLButtonElement];
    field.disabled = isDeleting;
    cancel.disabled = isDeleting;
    confirm.disabled = isDeleting || field.value !== WORD;
    setText(confirm.firstChild, isDeleting ? "Deleting..." : "Delete account");
  }

  async function deleteAccount(button: HTMLButtonElement): Promise<boolean> {
    lock(true);
    status.textContent = "Deleting your account and local account data...";
    const answer = await busy(
      button,
      answerOf(window.zpDash.deleteAccount({ confirmation: "DELETE", userId: user.sub })),
    );
    lock(false);
    if (answer?.ok) {
      inlineResult(result, "Account deleted.");
      return true;
    }
    const why = here(answer?.error || "Account deletion could not finish. Try again.");
    for (const line of [status, result]) inlineResult(line, why, { error: true });
    field.focus();
    return false;
  }
}

function list(title: string, icon: IconName, items: string[]): HTMLElement {
  return h(
    "div",
    { "data-mark": icon },
    h("h3", {}, title),
    h("ul", {}, ...items.map((item) => h("li", {}, iconElement(icon, 14), item))),
  );
}
