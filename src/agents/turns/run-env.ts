import type { ChatRecord } from "../../contract/records/chat.ts";
import { cliOf } from "../../rules/agent-clis.ts";
import type { Variables } from "../launch/index.ts";
import type { TurnServices } from "./turn-services.ts";

/**
 * The variables of any run on a chat's login. `base` is the user's own, which only the chat's turns get and none of
 * the app's passes. It lies at the bottom, so that it can't move a login or the app's commands.
 */
export function chatRunEnv(
  { chats, profiles, shell }: TurnServices,
  chat: ChatRecord,
  base: Variables = {},
): Variables {
  const login = profiles.envFor(cliOf(chat.coderChoiceId), chats.threadLoginOf(chat));
  const env = { ...base, ...chat.env, ...login };
  // Only a grant for one turn may set these.
  delete env.TAMSEL_CONNECTORS_SOCKET;
  delete env.TAMSEL_CONNECTORS_CAPABILITY;
  const path = shell.mergePath(chat.env.PATH ?? "", login.PATH ?? "");
  return path ? { ...env, PATH: path } : env;
}
