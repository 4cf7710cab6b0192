import { AGENT_CLIS, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";

/** A folder is only ever added to a PATH for holding one of these. */
export const AGENT_BINARIES = AGENT_CLIS.map((cli) => CLI_FACTS[cli].command);
