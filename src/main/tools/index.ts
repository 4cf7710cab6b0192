/** The commands that agents get: their wrappers, their variables in every turn, and the sockets on which they ask. */
import { join } from "node:path";
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import { fieldsOf } from "../../common/rules/loose-json.ts";
import type { Domain } from "../base/domain.ts";
import type { Host } from "../base/host.ts";
import { messageOf } from "../base/page-registry.ts";
import { createSocketServer, type SocketServer } from "../base/socket-server.ts";
import { agentToolsDir } from "../base/tool-scripts.ts";
import { isReadOnly } from "../clis/index.ts";
import { createPlanningChats, type TurnParticipant } from "../turns/index.ts";
import type { AgentCommand, CommandSocket } from "./agent-command.ts";
import { type Caller, type ChatKeys, createChatKeys } from "./chat-keys.ts";
import { type CommandsFolder, writeToolCommand } from "./commands-folder.ts";

export type { AgentCommand } from "./agent-command.ts";

/** It needs nothing of the app. */
export const checksCommand: AgentCommand = {
  name: "tamsel-checks",
  about: ["Written by Tamsel. Finds existing checks, and shows what goes wrong in the pages of one."],
};

const UNKNOWN_CALLER = "Tamsel does not know this chat. Send it a message in Tamsel, then try again.";

const PLAN_IS_OVER = "The Planner turn that you work for is over, and Tamsel's commands with it.";

export interface Tools extends Domain {
  readonly participant: TurnParticipant;
  /** Whether agents may be told of that command. */
  has(commandName: string): boolean;
  /** For an agent that runs outside a chat, and so has no socket. Answers the commands' folder. */
  installCommands(): string;
}

export function createTools(host: Host, { commands }: { commands: readonly AgentCommand[] }): Tools {
  const { execPath, resourcesPath } = host.desktop.app;
  // One folder serves every chat. A chat's file never names it, since that file may have come with a clone.
  const place: CommandsFolder = {
    os: host.os,
    folder: join(host.dataDir, "agent-bin", "commands"),
    execPath,
    toolsDir: agentToolsDir(resourcesPath),
  };
  const keys = createChatKeys();
  /** Only while such a turn runs does every command know that the chat only reads. */
  const planners = createPlanningChats();
  const servers = new Map(
    commands.flatMap(({ socket }) =>
      socket ? [[socket, serverFor(host, socket, { keys, planners })] as const] : [],
    ),
  );

  /** A command that can't be written is missing for this turn, and no more. */
  function variablesOf(command: AgentCommand, caller: Caller, chat: ChatRecord) {
    const { onlyReads: _, ...address } = caller;
    try {
      const wrapper = writeToolCommand(place, command);
      return {
        PATH: place.folder,
        // By this a CLI that would lose the PATH knows to keep it.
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
    has: (commandName) =>
      commands.some(({ name, isOffered }) => name === commandName && (isOffered?.() ?? true)),
    installCommands() {
      for (const command of commands) writeToolCommand(place, command);
      return place.folder;
    },
    participant: {
      name: "agent-commands",
      begin: (turn) => ({ beforeSend: () => void planners.note(turn) }),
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

function serverFor(
  host: Host,
  socket: CommandSocket,
  { keys, planners }: { keys: ChatKeys; planners: ReturnType<typeof createPlanningChats> },
): SocketServer {
  return createSocketServer(host, {
    ...socket,
    answer(sent) {
      const { chat, key, ...request } = fieldsOf(sent);
      const caller = keys.chatOf(chat, key);
      if (!caller) throw new Error(UNKNOWN_CALLER);
      if (caller.onlyReads && !planners.has(caller.chatId)) throw new Error(PLAN_IS_OVER);
      return socket.answer(request, { repoPath: caller.repoPath, chatId: caller.chatId });
    },
  });
}
