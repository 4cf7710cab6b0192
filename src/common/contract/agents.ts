import { agentChats } from "./chats.ts";
import { agentFiles } from "./files.ts";
import { bridgeObject } from "./operations.ts";
import { agentPreview } from "./preview.ts";
import { agentProjects } from "./projects.ts";
import { agentTerminals } from "./terminals.ts";

/** The Agents view's object, which Settings and Home use too. */
export const zpAgent = bridgeObject("zpAgent", ["dashboard"], {
  ...agentChats,
  ...agentProjects,
  ...agentPreview,
  ...agentTerminals,
  ...agentFiles,
});
