/** Where its model service can't be reached, or is at a limit, OpenCode tries again, perhaps after hours. */
import { fieldsOf, numberOf, textOf } from "../../../common/rules/loose-json.ts";
import { resetWords } from "../../base/region-time.ts";
import { askOpencode, type OpencodeServer } from "./opencode-port.ts";

const LIMIT = /limit|quota|too many requests/i;

/** Why the session's turn waits. Empty when it doesn't, or when nobody answers. */
export async function waitOf(server: OpencodeServer, cwd: string, now: number): Promise<string> {
  const statuses = fieldsOf(await askOpencode(server, "/session/status", cwd));
  const { type, message, next } = fieldsOf(statuses[server.sessionId]);
  if (type !== "retry") return "";
  // By the service's own words, a limit of seconds would pass for a plan that is used up.
  return LIMIT.test(textOf(message))
    ? `This model's maker has set a limit. OpenCode goes on ${resetWords(numberOf(next), now)}.`
    : textOf(message);
}
