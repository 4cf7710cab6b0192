/**
 * The shells of every place, and the agents that run in a terminal. Those that are not on screen go on running. Nothing
 * else shows such an agent, so its tab stands in every place.
 */
import type { AgentTerminal, Shell } from "../../../../../common/contract/records/terminals.ts";
import { fieldsOf, numberOf, recordsOf, textOf } from "../../../../../common/rules/loose-json.ts";
import { followTerminalColours, TERMINAL_COLOURS } from "../../../../design/terminal-look.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { readStoredJson, writeStored } from "../../../../shared/page-store.ts";
import { placeOfFolder, placeOnScreen, workFolder } from "../../model/chats/place-on-screen.ts";
import { flashNote } from "../../model/notes.ts";
import { ownState } from "../../model/own-state.ts";
import { isSplit } from "../../model/panes.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import { column, SHELLS_KEY, setOpen, showColumn } from "../column-state.ts";
import { linkPaths } from "./path-links.ts";
import { Screen, type TerminalLine } from "./screen.ts";

const SHELL_LINE: TerminalLine = {
  attach: (id) => window.zpAgent.attachShell(id),
  write: (id, data) => window.zpAgent.writeShell(id, data),
  resize: (id, cols, rows) => window.zpAgent.resizeShell(id, cols, rows),
  // Green on black in every theme. Plain text is a paler green, from which an added line stands out.
  followColours(paint) {
    paint({ ...TERMINAL_COLOURS.green, foreground: TERMINAL_COLOURS.green.white });
    return () => {};
  },
};
const AGENT_LINE: TerminalLine = {
  attach: (id) => window.zpAgent.attachTerminal(id),
  write: (id, data) => window.zpAgent.writeTerminal(id, data),
  resize: (id, cols, rows) => window.zpAgent.resizeTerminal(id, cols, rows),
  followColours: followTerminalColours,
  addLinks: linkPaths,
};

export interface ShellTab {
  id: string;
  cwd: string;
  title: string;
  /** The name of the worktree that it was opened in. */
  worktree: string;
  placeKey: string;
  hasEnded: boolean;
  screen: Screen;
  /** Only for the terminal of an agent. */
  agent?: AgentTerminal;
}

interface ShellPlace {
  activeId: string;
  /** Whether the terminals of a place that is put away were open. For the place on screen, the column knows. */
  open: boolean;
  /** How many titles were given here, so that no number is used twice. */
  titlesGiven: number;
}

export const shells = ownState(() => ({
  all: [] as ShellTab[],
  places: new Map<string, ShellPlace>(),
  /** Null until the pane has followed the view for the first time. */
  placeKey: null as string | null,
  wantsFocus: false,
  isStarting: false,
  stored: "",
}));

export function shellsOf(placeKey = shells.placeKey): ShellTab[] {
  return shells.all.filter((shell) => shell.agent || shell.placeKey === placeKey);
}

export function activeShell(): ShellTab | undefined {
  const here = shellsOf();
  return here.find(({ id }) => id === placeOf(shells.placeKey ?? "").activeId) ?? here[0];
}

export function findShell(id: string): ShellTab | undefined {
  return shells.all.find((shell) => shell.id === id);
}

/**
 * With several chats on screen the pane stays open or closed, since going from one to another must not move them. It is
 * empty for one whose place has no shells: a command that is meant for one project must not run in another.
 */
export function followPlace(): void {
  const key = placeOnScreen()?.key ?? "";
  if (key === shells.placeKey) return;
  const stays = isSplit() && shells.placeKey !== null;
  if (shells.placeKey !== null) placeOf(shells.placeKey).open = column.open.terminal;
  shells.placeKey = key;
  setOpen("terminal", stays ? column.open.terminal : placeOf(key).open && shellsOf().length > 0);
}

/**
 * Shows a shell in the chat's folder, and starts one if there is none. A shell can't be moved, so one in
 * another folder of the place doesn't fit. An agent's terminal is shown if it was the last that the user
 * looked at there.
 */
export async function open(grid: Grid): Promise<void> {
  const cwd = workFolder()?.cwd;
  const { activeId } = placeOf(shells.placeKey ?? "");
  const fits = (shell?: ShellTab) =>
    shell?.agent ? shell.id === activeId : shell && (!cwd || (shell.cwd === cwd && !shell.hasEnded));
  const shell = [activeShell(), ...shellsOf()].find(fits);
  if (shell) selectSession(shell.id);
  else if (!shells.isStarting) await addSession(grid);
}

export interface Grid {
  cols: number;
  rows: number;
}

export async function addSession(grid: Grid): Promise<void> {
  const folder = workFolder();
  if (!folder) return flashNote("Open a project first.", "error");
  // The user may go elsewhere while the shell starts.
  const placeKey = placeOnScreen()?.key ?? "";
  shells.isStarting = true;
  const made = await answerOf(window.zpAgent.createShell({ cwd: folder.cwd, ...grid }));
  shells.isStarting = false;
  if (!made.ok) return flashNote(made.error || "Could not start a terminal.", "error");

  const { id, cwd } = made.shell;
  const worktree = folder.inWorktree ? folder.label : "";
  const screen = new Screen(id, SHELL_LINE);
  shells.all.push({
    id,
    cwd,
    title: titleFor(placeKey, worktree),
    worktree,
    placeKey,
    hasEnded: false,
    screen,
  });
  Object.assign(placeOf(placeKey), { activeId: id, open: true });
  selectSession(id);
  await screen.attach({ wasDrawnBefore: false });
}

export function selectSession(id: string): void {
  // The pane may not have followed the view to this place yet.
  followPlace();
  const shell = shellsOf().find((here) => here.id === id);
  redrawPreview();
  if (!shell) return;
  placeOf(shells.placeKey ?? "").activeId = id;
  shells.wantsFocus = true;
  setOpen("terminal", true);
  showColumn();
}

export function closeSession(id: string): void {
  const shell = findShell(id);
  if (!shell) return;
  const at = shellsOf().indexOf(shell);
  const wasActive = shell === activeShell();
  const { closeShell, closeTerminal } = window.zpAgent;
  (shell.agent ? closeTerminal : closeShell)(id).catch(() => {});
  shells.all = shells.all.filter((other) => other !== shell);
  // The next drawing ends its screen, once the focus has been handed on.
  redrawPreview();
  if (at < 0) return;
  const next = shellsOf()[at] ?? shellsOf().at(-1);
  if (!next) setOpen("terminal", false);
  else if (wasActive) placeOf(shells.placeKey ?? "").activeId = next.id;
}

export function forgetPlaces(holds: (placeKey: string) => boolean): void {
  for (const { id, placeKey } of shells.all) if (holds(placeKey)) closeSession(id);
  for (const key of shells.places.keys()) if (holds(key)) shells.places.delete(key);
}

/** For the next page, after a reload or a closed window. */
export function storeShells(): void {
  const rows = shells.all.map(({ id, title, worktree, placeKey }) => {
    const { activeId, open, titlesGiven } = placeOf(placeKey);
    const place = { activeId, titlesGiven, open: placeKey === shells.placeKey ? column.open.terminal : open };
    return { id, title, worktree, placeKey, place };
  });
  const text = rows.length > 0 ? JSON.stringify(rows) : "";
  if (text !== shells.stored) writeStored(SHELLS_KEY, text || null);
  shells.stored = text;
}

/** A shell that the store has lost is still given a tab: nobody could close it otherwise, or move its folder. */
export function restoreShells(running: (Shell | AgentTerminal)[]): void {
  const rows = new Map(recordsOf(readStoredJson(SHELLS_KEY)).map((row) => [row.id, row]));
  // The others are named after those that have a title already.
  for (const shell of running.toSorted((a, b) => +rows.has(b.id) - +rows.has(a.id))) {
    const { id, cwd, status } = shell;
    const agent = "agentName" in shell ? shell : undefined;
    const row = rows.get(id);
    // An agent's worktree is no place of its own.
    const place = agent ? placeOfFolder(agent.repoPath, agent.spaceId) : placeOfFolder(cwd);
    const placeKey = row ? textOf(row.placeKey) : ((place ?? placeOnScreen())?.key ?? "");
    if (row) {
      const { activeId, open, titlesGiven } = fieldsOf(row.place);
      shells.places.set(placeKey, {
        activeId: textOf(activeId),
        open: open === true,
        titlesGiven: numberOf(titlesGiven),
      });
    }
    const title = textOf(row?.title) || titleFor(placeKey, agent?.title ?? "");
    const screen = new Screen(id, agent ? AGENT_LINE : SHELL_LINE);
    shells.all.push({
      id,
      cwd,
      title,
      worktree: textOf(row?.worktree),
      placeKey,
      hasEnded: status !== "running",
      screen,
      agent,
    });
    // The output of an agent's terminal was never drawn if it has only just been started.
    void screen.attach({ wasDrawnBefore: !agent || row !== undefined });
  }
}

function placeOf(key: string): ShellPlace {
  const place = shells.places.get(key) ?? { activeId: "", open: false, titlesGiven: 0 };
  shells.places.set(key, place);
  return place;
}

/** No two shells of a place have one title, also when some were closed or the store has lost their place's count. */
function titleFor(placeKey: string, worktree: string): string {
  const place = placeOf(placeKey);
  const taken = new Set(shellsOf(placeKey).map(({ title }) => title));
  let title = worktree;
  for (let number = 2; !title || taken.has(title); number++)
    title = worktree ? `${worktree} ${number}` : `shell ${++place.titlesGiven}`;
  return title;
}
