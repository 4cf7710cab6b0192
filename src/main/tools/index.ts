/** The commands that agents get: their wrappers, their variables in every turn, and the sockets on which they ask. */
import { join } from "node:path";
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { messageOf } from "../base/page-registry.ts";
import { createSocketServer, type SocketServer } from "../base/sockets/socket-server.ts";
import { agentToolsDir } from "../base/tool-scripts.ts";
import { isReadOnly } from "../clis/index.ts";
import type { TurnParticipant } from "../turns/index.ts";
import type { AgentCommand, CommandSocket } from "./agent-command.ts";
import { type Caller, type ChatKeys, createChatKeys } from "./chat-keys.ts";
import { type CommandsFolder, pathVariables, writeToolCommand } from "./commands-folder.ts";

export type { AgentCommand } from "./agent-command.ts";

/** This command needs nothing of the app but its script. */
export const checksCommand: AgentCommand = {
  name: "tamsel-checks",
  told: "`tamsel-checks find <feature>` lists the checks that a repository has for it. Look there before you write a new one.",
  wrapperComment: [
    "Written by Tamsel. Finds existing checks, and shows what goes wrong in the pages of one.",
  ],
};

const UNKNOWN_CALLER = "Tamsel does not know this chat. Send it a message in Tamsel, then try again.";

const PLAN_IS_OVER = "The Planner turn that you work for is over, and Tamsel's commands with it.";

const ONLY_PLANS = "REFUSED. You only read and plan in this turn, so nothing of this was done.";

export interface Tools extends Domain {
  readonly participant: TurnParticipant;
  /** The commands that an agent may be told of. */
  offered(agent: { onlyReads: boolean }): readonly AgentCommand[];
  /** For an agent that runs outside a chat, and so has no socket. Answers its variables, with the folder as `PATH`. */
  installCommands(): Record<string, string>;
}

export function createTools(host: Host, { commands }: { commands: readonly AgentCommand[] }): Tools {
  const { execPath, resourcesPath } = host.desktop.app;
  // Two folders serve all chats. A chat's file never names one, since that file may have come with a clone.
  const placeFor = ({ onlyReads }: { onlyReads: boolean }): CommandsFolder => ({
    os: host.os,
    folder: join(host.dataDir, "agent-bin", onlyReads ? "reading" : "commands"),
    execPath,
    toolsDir: agentToolsDir(resourcesPath),
    onlyReads,
  });
  const keys = createChatKeys();
  /** The chats whose running turn only reads. What its agent has left running gets no answer after it. */
  const planners = new Set<string>();
  const servers = new Map(
    commands.flatMap(({ socket, reads }) =>
      socket ? [[socket, serverFor(host, socket, { keys, planners, reads })] as const] : [],
    ),
  );

  /** Writes the command and answers its variables. If it can't be written, only this turn lacks it. */
  function variablesOf(command: AgentCommand, caller: Caller, chat: ChatRecord) {
    const { onlyReads, ...address } = caller;
    if (onlyReads && !command.reads) return {};
    const place = placeFor(caller);
    try {
      const wrapper = writeToolCommand(place, command);
      return {
        PATH: place.folder,
        ...pathVariables(place),
        // By this variable the engine knows to keep a CLI's login shells from changing the PATH.
        TAMSEL_COMMANDS_DIR: place.folder,
        // Some CLIs know an added login only by a home of its own.
        TAMSEL_HOME: host.home,
        ...(command.socket && socketVariables(command.socket, caller)),
        ...command.variables?.({ address, chat, wrapper }),
      };
    } catch (error) {
      host.log(`[tamsel] ${command.name} could not be installed: ${messageOf(error)}`);
      return {};
    }
  }

  function socketVariables(socket: CommandSocket, caller: Caller): Record<string, string> {
    const { prefix } = socket;
    const path = servers.get(socket)?.path();
    if (!path) return {};
    return {
      [`${prefix}_SOCK`]: path,
      [`${prefix}_CHAT`]: caller.chatId,
      [`${prefix}_KEY`]: keys.keyOf(caller),
    };
  }

  const eachServer = (step: (server: SocketServer) => unknown) => () =>
    Promise.all([...servers.values()].map(step));

  return {
    offered: ({ onlyReads }) =>
      commands.filter(({ reads, isOffered }) => (reads || !onlyReads) && (isOffered?.() ?? true)),
    installCommands() {
      const place = placeFor({ onlyReads: false });
      for (const command of commands) writeToolCommand(place, command);
      return { PATH: place.folder, ...pathVariables(place) };
    },
    participant: {
      name: "agent-commands",
      begin: (turn) => ({
        beforeSend() {
          const { chatId } = turn.address;
          if (!isReadOnly(turn.settings.mode)) return;
          planners.add(chatId);
          turn.onDispose(() => planners.delete(chatId));
        },
      }),
      launch({ address, chat, settings }) {
        const caller = { ...address, onlyReads: isReadOnly(settings.mode) };
        return {
          env: Object.assign({}, ...commands.map((command) => variablesOf(command, caller, chat))),
          secrets: servers.size > 0 ? [keys.keyOf(caller)] : [],
        };
      },
      chatDeleted: ({ chatId }) => keys.forget(chatId),
    },
    startSteps: { serve: { sockets: eachServer((server) => server.open()) } },
    quitSteps: { stopIntake: { sockets: eachServer((server) => server.close()) } },
  };
}

interface Gate extends Pick<AgentCommand, "reads"> {
  keys: ChatKeys;
  planners: ReadonlySet<string>;
}

function serverFor(host: Host, socket: CommandSocket, { keys, planners, reads }: Gate): SocketServer {
  return createSocketServer(host, {
    ...socket,
    answer(sent) {
      const { chat, key, ...request } = fieldsOf(sent);
      const caller = keys.chatOf(chat, key);
      if (!caller) throw new Error(UNKNOWN_CALLER);
      if (caller.onlyReads) {
        if (!planners.has(caller.chatId)) throw new Error(PLAN_IS_OVER);
        const answer = reads?.(request) ?? "nothing of this command";
        if (answer !== true) throw new Error(`${ONLY_PLANS} What works: ${answer}.`);
      }
      return socket.answer(request, { repoPath: caller.repoPath, chatId: caller.chatId });
    },
  });
}
