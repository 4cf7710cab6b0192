/** Pseudo-terminals that a page draws: the terminal pane's plain shells, and agents that run in a terminal. */

import { zpAgent } from "../../common/contract/agents.ts";
import type { Listen } from "../../platform/desktop.ts";
import { Signal } from "../../platform/signal.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { type FolderUser, isInside } from "../projects/index.ts";
import {
  type AgentTerminalNeeds,
  createAgentTerminals,
  type ReviewedSession,
  type SessionReviews,
} from "./agent-terminals.ts";
import { createShells } from "./shells.ts";
import { NOT_FOUND, type TerminalUse } from "./terminal-session.ts";

export type { ReviewedSession, SessionReviews };

export interface Terminals extends Domain {
  readonly folderUser: FolderUser;
  /** Called at a sign-out. Plain shells go on. */
  stopAgentTerminals(): Promise<unknown>;
  /** The folder of an agent's terminal; empty for an id that names none. */
  folderOf(id: string): string;
  /** Heard when the user has typed into a terminal, shells included. What they typed is not told. */
  readonly onTyped: Listen<[id: string]>;
  readonly onEnded: Listen<[id: string]>;
  /** Whether an agent's terminal is off screen. Always false for shells, of which this isn't known. */
  isHidden(id: string): boolean;
}

export function createTerminals(host: Host, needs: AgentTerminalNeeds): Terminals {
  const typed = new Signal<[string]>();
  const ended = new Signal<[string]>();
  const use: TerminalUse = { typed: (id) => typed.emit(id), ended: (id) => ended.emit(id) };
  const shells = createShells(host, use);
  const agents = createAgentTerminals(host, needs, use);
  const sessionOf = (id: string) => shells.sessionOf(id) ?? agents.sessionOf(id);
  const { members } = zpAgent;

  return {
    folderUser: {
      worksIn: (folder) =>
        [...shells.folders(), ...agents.folders()].some((used) => isInside(used, folder))
          ? "terminal"
          : undefined,
      // Plain shells belong to places, which only the page knows, so the page closes those.
      deleted({ covers, projectIds, worktreeId }) {
        for (const { id, spaceId, cwd } of agents.list()) {
          const isInRow = !worktreeId || covers(cwd);
          if (projectIds.includes(spaceId) && isInRow) void agents.close(id);
        }
      },
    },
    stopAgentTerminals: agents.stopAll,
    onTyped: typed.listen,
    onEnded: ended.listen,
    isHidden: agents.isHidden,
    folderOf: (id) => agents.list().find((terminal) => terminal.id === id)?.cwd ?? "",

    operations(registry) {
      shells.operations(registry);
      agents.operations(registry);
      registry.onNotice(members.terminalDrawn, (_, { id, seq }) => sessionOf(id)?.noteDrawn(seq));
      registry.handle(members.shellIsBusy, async (_, id) => {
        const busy = await sessionOf(id)?.isBusy();
        return busy === undefined ? NOT_FOUND : { ok: true, busy };
      });
    },
    running: () => ({ terminals: agents.runningCount(), commands: shells.commands() }),
    quitSteps: {
      requested: { "shells' commands": shells.countCommands },
      release: { "agent terminals": agents.stopAll, shells: shells.stopAll },
    },
  };
}
