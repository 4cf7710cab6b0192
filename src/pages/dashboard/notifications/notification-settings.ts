/** The three switches of agent notifications. Nothing can be switched until they have been read. */
import type { NotificationSwitches } from "../../../common/contract/records/backend.ts";
import { fieldsOf } from "../../../common/rules/loose-json.ts";
import { apiSend, getJSON } from "../../shared/backend-calls.ts";
import type { CreateCard } from "../../shared/settings-card.ts";
import { group, row, rowButton, setDescription, switchButton } from "../../shared/settings-rows.ts";

type Field = keyof NotificationSwitches;

const POLL_MS = 2000;
const UNREADABLE = "Cannot read notification settings.";
/**
 * Every row has these words. A search first finds the card by the first row, and the others only show when
 * the card has read its settings.
 */
const WORDS = "notification alert pop-up banner tone sound bell";

export const agentNotificationSettings: CreateCard = () => {
  let config: NotificationSwitches | null = null;
  let error = "";
  let isBusy = false;
  let reading: Promise<void> | null = null;
  let poll: number | undefined;

  const switchRow = (field: Field, title: string, description: string, ...before: HTMLElement[]) => {
    const button = switchButton(title, false, () => change(field));
    button.disabled = true;
    return {
      field,
      button,
      element: row({ title, description, words: WORDS, hidden: field !== "enabled" }, ...before, button),
    };
  };
  const checkAgain = rowButton("Check again", readAnew, "t-btn--link");
  checkAgain.hidden = true;
  const master = switchRow("enabled", "Agent notifications", "Reading settings...", checkAgain);
  master.element.querySelector(".t-set-row__sub")!.role = "status";
  const rows = [
    master,
    switchRow("popup", "Pop-up notification", "A banner where the agent works."),
    switchRow("sound", "Notification sound", "A tone when an agent needs you."),
  ];

  function paint(): void {
    for (const { field, button, element } of rows) {
      button.ariaChecked = String(config?.[field] ?? false);
      button.disabled = !config;
      // `aria-disabled` and not `disabled`, which would take the focus off the button at each change.
      button.ariaDisabled = isBusy ? "true" : null;
      element.hidden = field !== "enabled" && !config?.enabled;
    }
    const hint = config?.enabled
      ? "Tell you when a Tamsel chat finishes or needs a reply."
      : "Off. Agents finish and ask without telling you.";
    setDescription(master.element, error || hint);
    checkAgain.hidden = !error;
    checkAgain.disabled = isBusy;
  }

  function refresh(): void {
    if (!isBusy) reading ??= read();
  }

  /**
   * Also clears the text of a failed change. The polls leave it, or it would be gone before the user has read
   * it.
   */
  function readAnew(): void {
    error = "";
    refresh();
  }

  async function read(): Promise<void> {
    const { enabled, popup, sound } = fieldsOf(await getJSON("/api/agent-nudge/config").catch(() => null));
    config = typeof enabled === "boolean" ? { enabled, popup: popup === true, sound: sound === true } : null;
    if (!config) error = UNREADABLE;
    else if (error === UNREADABLE) error = "";
    reading = null;
    paint();
  }

  async function change(field: Field): Promise<void> {
    if (isBusy || !config) return;
    isBusy = true;
    paint();
    // The reading must end first, since its older answer would undo the change.
    await reading;
    if (config) await save(config, field);
    isBusy = false;
    paint();
  }

  async function save(shown: NotificationSwitches, field: Field): Promise<void> {
    const wanted = !shown[field];
    try {
      await apiSend("POST", `/api/agent-nudge${field === "enabled" ? "" : "/config"}?${field}=${wanted}`);
      shown[field] = wanted;
      error = "";
    } catch {
      error = "Could not update notifications. Check again.";
    }
  }

  function hide(): void {
    clearInterval(poll);
    window.removeEventListener("focus", refresh);
  }

  return {
    element: group("Notifications", ...rows.map(({ element }) => element)),
    show() {
      hide();
      readAnew();
      poll = window.setInterval(() => document.hidden || refresh(), POLL_MS);
      window.addEventListener("focus", refresh);
    },
    hide,
  };
};
