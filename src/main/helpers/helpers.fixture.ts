import type { OpenAgents } from "../turns/agents.fixture.ts";
import { createHelpers } from "./index.ts";

/** The domain beside an open `agents`, taking part in its turns. */
export function helpersBeside({ agents, host, registry }: Pick<OpenAgents, "agents" | "host" | "registry">) {
  const helpers = createHelpers(host, { agents });
  agents.setParticipants([...Object.values(agents.participants), helpers.participant]);
  helpers.operations?.(registry);
  return helpers;
}
