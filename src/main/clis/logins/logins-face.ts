/** What other domains may know of the agents' logins. */

import type { AgentProfile } from "../../../common/contract/records/clis.ts";
import { AGENT_CLIS, type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import type { Environment } from "../../base/system.ts";
import type { AgentShell, Variables } from "../launch/index.ts";
import { accountFor } from "./agent-account.ts";
import { statusFor } from "./agent-auth.ts";
import type { ProfileStore } from "./agent-profiles.ts";

export type AgentLogins = ReturnType<typeof createLoginsFace>;

interface FaceParts {
  shell: AgentShell;
  profiles: ProfileStore;
  env: Environment;
  home: string;
}

export function createLoginsFace({ shell, profiles, env, home }: FaceParts) {
  return {
    /** The CLIs that are on the user's PATH now. */
    async installed(): Promise<AgentCli[]> {
      await shell.warmLoginPath();
      return AGENT_CLIS.filter((cli) => shell.resolveExecutable(CLI_FACTS[cli].command));
    },
    list: (cli: AgentCli) => profiles.list(cli),
    /** The variables that put a CLI on that login; without an id, on the active one. */
    envFor: (cli: string, id: string) => profiles.envFor(cli, id),
    /** The e-mail address, told without starting the CLI. */
    accountOf: (login: AgentProfile) => accountFor(login, { env, home }),
    /** Asks the CLI, which costs a process and no model call. */
    statusOf: (cli: AgentCli, login: Variables) => statusFor(shell, cli, login),
  };
}
