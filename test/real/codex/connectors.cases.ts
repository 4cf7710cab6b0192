import type { RealCase } from "../computer.ts";
import { usesConnectors } from "../connectors.ts";

export const CASES: Record<string, RealCase> = {
  "connectors: the agent uses what is on in its chat, while it answers":
    usesConnectors("mcp__notes.take_note"),
};
