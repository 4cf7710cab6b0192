import type { ChatAddress, ChatRecord } from "../../common/contract/records/chat.ts";
import type { Fields } from "../../common/rules/loose-json.ts";
import type { SocketOptions } from "../base/sockets/socket-server.ts";

/** A command that agents can type. It takes one line in `commands` of `app/app.ts`. */
export interface AgentCommand {
  /** Such as "tamsel-job". It runs the script that the build makes of `<name>-cli.tool.ts`. */
  name: string;
  /**
   * Which requests an agent that only reads may make: true, or else what it may ask for, such as "see, list and read".
   * Without this such an agent doesn't have the command. With it, the script can print, and neither write nor start
   * anything. A database is no file to Node, so a command that opens one does so to read only.
   */
  reads?(request: Fields): true | string;
  /** Former names of the command, which instruction files of older projects still use. */
  olderNames?: readonly string[];
  /** Programs of the system that the command stands in for. Not on Windows. */
  shadow?: Shadow;
  /** The line by which every thread hears of it. Without one, an agent must know it from elsewhere. */
  told?: string;
  /**
   * `told` for Claude and Codex, which get the command as an MCP server: see
   * `engine/setup/turn-mcp-servers.ts`.
   */
  toldForMcp?: string;
  /** A comment in the wrapper, for people who open it. No agent is told of it. */
  wrapperComment: readonly string[];
  /** While it is false, no agent is told of the command. */
  isOffered?(): boolean;
  /** Asked for every turn and start-ahead. An answer that differs from the last costs the chat its kept process. */
  variables?(run: CommandRun): Record<string, string> | undefined;
  socket?: CommandSocket;
}

/** Programs of the system in whose place agents find a wrapper of ours. */
export interface Shadow {
  names: readonly string[];
  /** The lines of the comment in each. */
  wrapperComment: readonly string[];
  /** What the command's script is given before the words. */
  flag: string;
  /** The variable with the socket. While nobody listens there, the system's program runs at once. */
  needs: string;
  /** The system's program, as a shell starts it. It may have the same name: our folder is not searched. */
  system: string;
}

export interface CommandRun {
  address: ChatAddress;
  chat: ChatRecord;
  /** The command's own wrapper, as a program that is no shell must start it. */
  wrapper: string;
}

export interface CommandSocket extends Omit<SocketOptions, "answer"> {
  /** With "TAMSEL_JOB", turns get `TAMSEL_JOB_SOCK`, `_CHAT` and `_KEY` while it listens. `askAsChat` reads them. */
  prefix: string;
  /** `caller` has proved itself with its key. The rest of the request is whatever the agent sent. */
  answer(request: Fields, caller: ChatAddress): unknown;
}
