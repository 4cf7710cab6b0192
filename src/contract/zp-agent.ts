import { bridgeObject } from "./operations.ts";
import { agentChats } from "./zp-agent-chats.ts";
import { agentFiles } from "./zp-agent-files.ts";
import { agentPreview } from "./zp-agent-preview.ts";
import { agentProjects } from "./zp-agent-projects.ts";
import { agentTerminals } from "./zp-agent-terminals.ts";

/** The Agents view's object, which Settings and Home use too. */
export const zpAgent = bridgeObject("zpAgent", ["dashboard"], {
  ...agentChats,
  ...agentProjects,
  ...agentPreview,
  ...agentTerminals,
  ...agentFiles,
});
