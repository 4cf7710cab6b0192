/** The terminal pane. */
import type { Answer } from "../../../../common/contract/answers.ts";
import { showScreen } from "../model/other-screens.ts";
import { column, setOpen } from "../preview/column-state.ts";
import { terminalHalf } from "../preview/halves.ts";

export interface HostTerminal {
  id: string;
  title: string;
  cwd: string;
  /** It belongs to the place on screen. */
  here: boolean;
  active: boolean;
  ended: boolean;
  lines: string[];
}

type Terminals = { ok: true; open: boolean; tabs: HostTerminal[] };

/** With the last lines that each shows. */
export function terminals(lines: number): Terminals {
  return { ok: true, open: column.open.terminal, tabs: terminalHalf.code?.list(lines) ?? [] };
}

export async function terminalDo(action: string, id = ""): Promise<Answer<Omit<Terminals, "ok">>> {
  const acts = {
    open: () => pane.open(),
    new: () => pane.addSession(),
    select: () => pane.select(id),
    close: () => pane.close(id),
    hide: () => setOpen("terminal", false),
  };
  if (!Object.hasOwn(acts, action)) return { ok: false, error: `Unknown terminal action ${action}.` };
  void showScreen("agents");
  const pane = await terminalHalf.use();
  const before = terminals(0).tabs.length;
  await acts[action as keyof typeof acts]();
  const now = terminals(0);
  const isMissing = action === "new" ? now.tabs.length <= before : action === "open" && !now.open;
  return isMissing ? { ok: false, error: "Could not start a terminal. Is a project open?" } : now;
}

/** Whether a terminal runs a program. Returns `guess` if the system doesn't tell. */
export async function terminalIsBusy(id: string, guess: boolean): Promise<boolean> {
  const answer = await window.zpAgent.shellIsBusy(id).catch(() => null);
  return answer?.ok ? answer.busy : guess;
}
