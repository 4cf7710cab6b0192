import type { OpenAgents } from "../turns/agents.fixture.ts";
import { createHelpers } from "./index.ts";

/** The domain beside open chats, taking part in its turns. */
export function helpersBeside({
  rooms,
  turns,
  host,
  registry,
}: Pick<OpenAgents, "rooms" | "turns" | "host" | "registry">) {
  const helpers = createHelpers(host, rooms);
  turns.setParticipants([...Object.values(turns.participants), helpers.participant]);
  helpers.operations?.(registry);
  return helpers;
}
