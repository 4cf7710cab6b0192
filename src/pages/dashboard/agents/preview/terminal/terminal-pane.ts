/** The lower half of the column: login shells in the folder of the chat on screen, and agents in a terminal, as tabs. */
import "./terminal.css";
import { h } from "../../../../design/elements.ts";
import { iconButton } from "../../../../design/icon-button.ts";
import { iconElement } from "../../../../design/icons.ts";
import { afterResize } from "../../../../design/motion.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { keepingKeys, takeKeptKeys } from "../../../../shared/typed-meanwhile.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import { emptyState, textButton } from "../../model/preview/controls.ts";
import { columnLayout } from "../column/layout.ts";
import { dragDivider, heightDivider } from "../column/sizes.ts";
import { createTabRow } from "../column/tab-row.ts";
import { column, isCompact, setOpen, showChat } from "../column-state.ts";
import { closeByUser, describeReview, followAgents, showAgent, tellVisibleAgent } from "./agents.ts";
import type { Screen } from "./screen.ts";
import {
  activeShell,
  addSession,
  closeSession,
  findShell,
  followPlace,
  forgetPlaces,
  type Grid,
  open,
  restoreShells,
  selectSession,
  shells,
  shellsOf,
  storeShells,
} from "./shells.ts";

const HEAD_DRAG_PX = 4;

export async function startTerminal() {
  const layout = columnLayout();
  const pane = layout.paneOf("terminal");
  const host = h("div", { id: "agentShellHost" });
  const tabs = createTabRow({
    id: "agentShellTabs",
    label: "Terminals",
    select: selectSession,
    close: closeByUser,
  });
  const add = () => keepingKeys(() => addSession(gridFor(host)));
  const empty = emptyState(
    iconElement("terminal", 28),
    "No terminal here yet",
    "Each project and worktree has its own. Those of your other chats go on running.",
    textButton("New terminal", add),
  );
  const backToChat = iconButton("collapse", "Show chat", showChat);
  const mounted = new Set<Screen>();
  pane.append(
    h(
      "div",
      { class: "agent-column-head", pointerdown: dragByHead },
      ...tabs.nodes,
      iconButton("plus", "New terminal", add, "agentShellNew"),
      h("div", { class: "agent-column-room" }),
      backToChat,
      iconButton("x", "Close terminal", () => setOpen("terminal", false), "agentShellClose"),
    ),
    host,
    empty,
  );
  afterResize(host, () => activeShell()?.screen.fit());

  const { zpAgent } = window;
  for (const onData of [zpAgent.onShellData, zpAgent.onTerminalData])
    onData(({ id, ...chunk }) => findShell(id)?.screen.write(chunk));
  for (const onExit of [zpAgent.onShellExit, zpAgent.onTerminalExit])
    onExit(({ id }: { id: string }) => {
      Object.assign(findShell(id) ?? {}, { hasEnded: true });
      redrawPreview();
    });
  followAgents();
  const [plain, agents] = await Promise.all([
    answerOf(zpAgent.listShells()),
    answerOf(zpAgent.listTerminals()),
  ]);
  restoreShells([...(plain.ok ? plain.shells : []), ...(agents.ok ? agents.terminals : [])]);

  function draw(): void {
    storeShells();
    tellVisibleAgent();
    layout.apply();
    // A pane on its way out keeps what it showed.
    if (!column.open.terminal && layout.isDrawn("terminal")) return;
    const hadFocus = pane.contains(document.activeElement);
    const active = activeShell();
    const rows = shellsOf().map(({ id, title, cwd, agent }) => ({
      id,
      label: title,
      tip: agent?.review ? `${cwd} · ${describeReview(agent.review)}` : cwd,
      icon: "terminal" as const,
      dot: agent && (agent.agentWorking ? ("busy" as const) : ("idle" as const)),
    }));
    tabs.draw(rows, active?.id ?? "");
    backToChat.hidden = column.open.preview || !isCompact();
    host.hidden = active === undefined;
    empty.hidden = !host.hidden;
    mountScreens(active?.screen);
    if (shells.wantsFocus || (hadFocus && !pane.contains(document.activeElement))) active?.screen.focus();
    if (shells.wantsFocus) active?.screen.type(takeKeptKeys());
    shells.wantsFocus = false;
  }

  function mountScreens(active: Screen | undefined): void {
    for (const screen of mounted) {
      if (shells.all.some((shell) => shell.screen === screen)) continue;
      screen.dispose();
      mounted.delete(screen);
    }
    for (const { screen } of shells.all) {
      if (!mounted.has(screen)) host.append(screen.element);
      mounted.add(screen);
      screen.element.hidden = screen !== active;
    }
    active?.fit();
  }

  return {
    followPlace,
    forgetPlaces,
    draw,
    addSession: add,
    open: () => open(gridFor(host)),
    select: selectSession,
    close: closeSession,
    /** The terminals of every place, with the last lines that each shows. */
    list: (lines: number) =>
      shells.all.map(({ screen, hasEnded, ...shell }) => ({
        id: shell.id,
        title: shell.title,
        cwd: shell.cwd,
        here: shellsOf().some(({ id }) => id === shell.id),
        active: shell.id === activeShell()?.id,
        ended: hasEnded,
        lines: screen.lastLines(lines),
      })),
    closeActive: () => closeByUser(activeShell()?.id ?? ""),
    showAgent,
  };
}

/** A first guess, so that the prompt is drawn for about the right width. */
function gridFor({ clientWidth, clientHeight }: HTMLElement): Grid {
  return {
    cols: Math.max(20, Math.floor(((clientWidth || 640) - 16) / 8)),
    rows: Math.max(6, Math.floor(((clientHeight || 320) - 12) / 17)),
  };
}

/** Under a preview, the pane's head moves the split too. */
function dragByHead(press: PointerEvent): void {
  const isOnButton = (press.target as Element).closest("button:not([role=tab])");
  if (press.button === 0 && column.open.preview && !isOnButton)
    dragDivider(heightDivider, press, HEAD_DRAG_PX);
}
