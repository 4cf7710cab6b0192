/** The terminal pane's plain shells. They have no worktree and no agent's variables, and are in no list of agents. */
import { randomUUID } from "node:crypto";
import { resolve } from "node:path";
import { zpAgent } from "../../common/contract/agents.ts";
import type { Shell } from "../../common/contract/records/terminals.ts";
import type { Host } from "../base/host.ts";
import type { PageRegistry } from "../base/page-registry.ts";
import { NOT_FOUND, NOT_STARTED, TerminalSession, type TerminalUse } from "./terminal-session.ts";

const { members } = zpAgent;

export function createShells(host: Host, use: TerminalUse) {
  const shells = new Map<string, { session: TerminalSession; summary(): Shell }>();
  let commands = 0;

  async function create({ cwd: asked, cols, rows }: { cwd?: unknown; cols?: unknown; rows?: unknown }) {
    const id = `shell-${randomUUID()}`;
    const cwd = typeof asked === "string" && asked.trim() ? resolve(asked) : host.home;
    const startedAt = host.clock.now();
    const summary = (): Shell => ({ id, cwd, status: session.status, startedAt });
    const session: TerminalSession = new TerminalSession(host, {
      cwd,
      cols,
      rows,
      onData: (chunk) => host.pages.push(members.onShellData, { id, ...chunk }),
      onExit() {
        use.ended(id);
        host.pages.push(members.onShellExit, summary());
      },
    });
    shells.set(id, { session, summary });
    if (!host.quit.isQuitting() && (await session.start())) return { ok: true, shell: summary() } as const;
    shells.delete(id);
    return NOT_STARTED;
  }

  /** Counts the running commands ahead, since the system takes a moment to tell and the quit can't wait. */
  async function countCommands(): Promise<void> {
    const busy = await Promise.all([...shells.values()].map(({ session }) => session.isBusy()));
    commands = busy.filter(Boolean).length;
  }

  async function close(id: string): Promise<void> {
    const shell = shells.get(id);
    shells.delete(id);
    await shell?.session.stop();
  }

  function operations(registry: PageRegistry): void {
    registry.handle(members.createShell, (_, request) => create(request ?? {}));
    registry.handle(members.listShells, () => ({
      ok: true,
      shells: [...shells.values()].map(({ summary }) => summary()),
    }));
    registry.handle(members.attachShell, (_, id) => {
      const session = shells.get(id)?.session;
      return session ? { ok: true, status: session.status, ...session.attach() } : NOT_FOUND;
    });
    registry.onNotice(members.writeShell, (_, { id, data }) => {
      const shell = shells.get(id);
      if (shell) use.typed(id);
      shell?.session.write(data);
    });
    registry.onNotice(members.resizeShell, (_, { id, cols, rows }) =>
      shells.get(id)?.session.resize(cols, rows),
    );
    registry.handle(members.closeShell, (_, id) => {
      void close(id);
      return { ok: true };
    });
  }

  return {
    operations,
    countCommands,
    commands: () => commands,
    folders: () => [...shells.values()].map(({ summary }) => summary().cwd),
    sessionOf: (id: string) => shells.get(id)?.session,
    stopAll: () => Promise.all([...shells.keys()].map(close)),
  };
}
