/** The view's copies of the switches in Settings: read once, then kept current by the event each switch fires. */
import { redraw } from "../model/redraw.ts";
import { state } from "../model/state.ts";

const SWITCHES = [
  { field: "selectionCopy", read: "getAgentSelectionCopy", event: "selection-copy" },
  { field: "sendNow", read: "getAgentSendNow", event: "send-now" },
  { field: "codeChanges", read: "getAgentCodeChanges", event: "code-changes" },
  { field: "newButton", read: "getAgentNewButton", event: "new-button" },
  { field: "modePicker", read: "getAgentModePicker", event: "mode-picker" },
  { field: "approvalPicker", read: "getAgentApprovalPicker", event: "approval-picker" },
] as const;

export function followSwitches(): void {
  for (const { field, event } of SWITCHES)
    window.addEventListener(`zp-agent-${event}-change`, (change) =>
      take(field, (change as CustomEvent<{ enabled?: unknown }>).detail.enabled),
    );
}

/** One that can't be read keeps its default. */
export function readSwitches(): void {
  for (const { field, read } of SWITCHES)
    window.zpDash[read]().then(
      (enabled) => take(field, enabled),
      () => {},
    );
}

function take(field: (typeof SWITCHES)[number]["field"], enabled: unknown): void {
  if (typeof enabled !== "boolean" || state[field] === enabled) return;
  state[field] = enabled;
  redraw.all();
}
