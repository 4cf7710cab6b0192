import { AGENT_CLIS, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";

/** A folder is added to a PATH only if it holds one of these programs. */
export const AGENT_BINARIES = AGENT_CLIS.map((cli) => CLI_FACTS[cli].command);
