/** The cards of General. */
import { answerOf } from "../../../shared/main-answers.ts";
import { here, onMac } from "../../../shared/platform-words.ts";
import type { CreateCard } from "../../../shared/settings-card.ts";
import {
  group,
  groups,
  row,
  rowButton,
  rowValue,
  storedSwitchRow,
  switchRow,
} from "../../../shared/settings-rows.ts";
import { showToast } from "../../../shared/toast.ts";
import { updatesRow } from "../../updates/updates-row.ts";

const OUTCOME_MS = 3000;

export const general: CreateCard = () => {
  const login = switchRow(
    { title: "Launch at login", description: "Open Tamsel when you sign in.", words: "startup open" },
    false,
    async (on) => {
      if ((await window.zpDash.setLoginItem(on)) !== true) throw new Error("The system refused.");
    },
  );
  const system = onMac() ? "macOS version and Mac type" : "system version and computer type";
  const reports = storedSwitchRow("shareCrashReports", {
    title: "Share crash and error reports",
    description: `When Tamsel fails, it sends the error message and call stack, recent app log lines, app and ${system}. A crash snapshot can include fragments of what the app was working on. Kept for 90 days.`,
  });
  return {
    element: groups(group("App", login.element), !window.zpDash.cloudIsLocal && group("Privacy", reports)),
    show: () =>
      window.zpDash.getLoginItem().then(
        (on) => login.show(on === true),
        () => {},
      ),
  };
};

export const about: CreateCard = () => {
  const version = rowValue("");
  window.zpDash.getVersion().then(
    (number) => version.replaceChildren(`v${number}`),
    () => {},
  );
  return { element: group("About", row({ title: "Tamsel", words: "version" }, version), updatesRow()) };
};

export const support: CreateCard = () => {
  const label = "Send logs";
  const button = rowButton(label, send);
  let timer: number | undefined;

  async function send(): Promise<void> {
    if (button.ariaDisabled) return;
    clearTimeout(timer);
    // `aria-disabled` and not `disabled`, which would take the focus off the button.
    button.ariaDisabled = "true";
    button.textContent = "Sending…";
    const answer = await answerOf(window.zpDash.supportSendLogs());
    button.ariaDisabled = null;
    button.textContent = answer.ok ? "Sent" : label;
    if (answer.ok) {
      timer = window.setTimeout(() => button.replaceChildren(label), OUTCOME_MS);
      showToast("Logs sent to the Tamsel team");
    } else
      showToast(
        here(answer.error) || "Could not send the logs. Check your connection and try again.",
        "error",
      );
  }

  const description = "Email your logs to us. Dictation text is never sent.";
  const logs = row({ title: "Send logs to Tamsel", description }, button);
  const element = groups(group("Support", logs));
  // Without an account service, nobody would get the logs.
  element.hidden = window.zpDash.cloudIsLocal;
  return { element };
};
