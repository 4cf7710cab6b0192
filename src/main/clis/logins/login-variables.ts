import { type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { pathsOf } from "../../base/system.ts";
import type { AgentShell, Variables } from "../launch/index.ts";

export type LoginComputer = Pick<AgentShell, "os" | "home" | "loginPath">;

/** What puts a run of the CLI on the login that lives in this folder. */
export function loginVariables(cli: AgentCli, folder: string, computer: LoginComputer): Variables {
  const { join } = pathsOf(computer.os);
  const moved = { [CLI_FACTS[cli].loginVariable]: folder };
  switch (cli) {
    case "opencode":
      return { ...moved, XDG_DATA_HOME: join(folder, "data") };
    case "agy":
      return { ...moved, ...(computer.os === "win32" && { USERPROFILE: folder }), ...userPath(computer) };
    // Cursor's own variable leaves its credentials where they were, so the home moves too, in every system's form.
    case "cursor":
      return {
        ...moved,
        AGENT_CLI_CREDENTIAL_STORE: "file",
        HOME: folder,
        USERPROFILE: folder,
        XDG_CONFIG_HOME: join(folder, ".config"),
        APPDATA: join(folder, "AppData", "Roaming"),
        CURSOR_API_KEY: "",
        CURSOR_AUTH_TOKEN: "",
        ...userPath(computer),
      };
    default:
      return moved;
  }
}

/** In a moved home no shell finds the start-up files that build the user's PATH. */
function userPath(computer: LoginComputer): Variables {
  const PATH = computer.loginPath();
  return PATH ? { PATH } : {};
}
