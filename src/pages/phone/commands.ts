/**
 * The commands that this page has sent and whose outcome it doesn't know yet. Each keeps its id, so it can be
 * sent again after a lost answer without running twice. They are kept when the page is reloaded.
 */
import type { PhoneCommand, PhoneRequestState, PhoneResult } from "../../common/contract/records/remote.ts";
import { fieldsOf, parseJson } from "../../common/rules/loose-json.ts";
import type { Connection, RequestFailed } from "./connection.ts";
import { keep, readKept } from "./storage.ts";

const STORE_KEY = "tamsel-remote-requests";

export interface Pending {
  request: PhoneCommand;
  /** The computer has confirmed that it has the command. */
  acknowledged: boolean;
  /** `taken` has been called for it, which clears the message box. */
  cleared: boolean;
}

export interface CommandEvents {
  /** The computer has it, and works on it. */
  taken(pending: Pending): void;
  finished(pending: Pending, result: PhoneResult): void;
  /** The computer has done nothing. */
  refused(pending: Pending, reason: string): void;
  /** The computer no longer knows the command, since sharing was turned off and on again. */
  lost(pending: Pending): void;
  /** Nobody knows yet whether it arrived. */
  unanswered(pending: Pending): void;
}

type Unsent<Command> = Command extends PhoneCommand ? Omit<Command, "requestId"> : never;

export function createCommands(connection: Connection, events: CommandEvents) {
  const pending = new Map<string, Pending>(
    Object.entries(fieldsOf(parseJson(readKept(sessionStorage, STORE_KEY)))) as [string, Pending][],
  );
  const save = () =>
    keep(sessionStorage, STORE_KEY, pending.size ? JSON.stringify(Object.fromEntries(pending)) : "");

  function drop({ request }: Pending): void {
    pending.delete(request.requestId);
    save();
  }

  /**
   * Throws only when the connection or the session has failed. Two checks of one command may run at once, and
   * only the first that learns of its end reports it.
   */
  async function check(command: Pending): Promise<void> {
    const { requestId } = command.request;
    try {
      if (!command.acknowledged) await connection.post("/api/command", command.request);
      command.acknowledged = true;
      save();
      const { state, result } = await connection.ask<PhoneRequestState>(`/api/request?id=${requestId}`);
      if (!pending.has(requestId)) return;
      if (!command.cleared) events.taken(command);
      command.cleared = true;
      if (state === "done") drop(command);
      else save();
      if (state === "done") events.finished(command, result);
    } catch (error) {
      const { status, message } = error as RequestFailed;
      if (!status || status === 401) throw error;
      if (!pending.has(requestId)) return;
      drop(command);
      if (command.acknowledged && status === 404) events.lost(command);
      else events.refused(command, message);
    }
  }

  return {
    async send(command: Unsent<PhoneCommand>): Promise<void> {
      const request = { ...command, requestId: crypto.randomUUID() } as PhoneCommand;
      const sent = { request, acknowledged: false, cleared: false };
      pending.set(request.requestId, sent);
      save();
      await check(sent).catch(() => events.unanswered(sent));
    },
    async checkAll(): Promise<void> {
      for (const command of [...pending.values()]) await check(command);
    },
    /** Called when a new session begins, since the computer doesn't know the commands of the one before. */
    forgetAll(): void {
      pending.clear();
      save();
    },
  };
}
