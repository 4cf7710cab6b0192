/** How each maker publishes its installer. What the app runs is what the maker tells people to run. */

import type { AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import type { Os } from "../../../platform/desktop.ts";
import { type Environment, pathsOf } from "../../base/system.ts";
import { envValue, preserveAliasLine, shellQuote, type Variables } from "../launch/index.ts";

export interface InstallComputer {
  os: Os;
  env: Environment;
  home: string;
}

interface Recipe {
  /** Empty where it is not known for sure: a guessed host would be handed this computer. */
  host: string;
  path: string;
  /** Empty when the maker has no script for Windows. */
  windowsPath: string;
  /** Where the program lands: under the home folder, and on Windows under the folder that the variable names. */
  folder: string;
  windowsFolder: ["USERPROFILE" | "LOCALAPPDATA", string];
  env?: Variables;
  /** The maker's own page on installing, or where that is not known for sure, the maker's site. */
  page?: string;
  /** The section of Tamsel's guide. */
  section?: string;
}

const scripts = (name: string) => ({ path: `${name}.sh`, windowsPath: `${name}.ps1` });

export const RECIPES: Readonly<Record<AgentCli, Recipe>> = {
  claude: {
    host: "https://claude.ai",
    ...scripts("/install"),
    folder: ".local/bin",
    windowsFolder: ["USERPROFILE", ".local/bin"],
    section: "install-claude-code",
  },
  codex: {
    host: "https://chatgpt.com",
    ...scripts("/codex/install"),
    folder: ".local/bin",
    windowsFolder: ["LOCALAPPDATA", "Programs/OpenAI/Codex/bin"],
    env: { CODEX_NON_INTERACTIVE: "1" },
    section: "install-codex",
  },
  agy: {
    host: "",
    ...scripts("/cli/install"),
    folder: ".local/bin",
    windowsFolder: ["LOCALAPPDATA", "agy/bin"],
    page: "https://antigravity.google/",
    section: "install-agy",
  },
  grok: {
    host: "",
    ...scripts("/cli/install"),
    folder: ".grok/bin",
    windowsFolder: ["USERPROFILE", ".grok/bin"],
    page: "https://x.ai/",
    section: "install-grok-build",
  },
  muse: {
    host: "",
    ...scripts("/install"),
    folder: ".local/bin",
    windowsFolder: ["LOCALAPPDATA", "Programs/muse"],
    page: "https://ai.meta.com/",
    section: "install-muse-code",
  },
  // It must be the maker's global host: the script of the mainland one leads to a sign-in for mainland China only.
  kimi: {
    host: "",
    ...scripts("/kimi-code/install"),
    folder: ".kimi-code/bin",
    windowsFolder: ["USERPROFILE", ".kimi-code/bin"],
    page: "https://www.kimi.com/",
    section: "install-kimi-code",
  },
  opencode: {
    host: "https://opencode.ai",
    path: "/v2/install",
    windowsPath: "",
    folder: ".opencode/bin",
    windowsFolder: ["USERPROFILE", ".opencode/bin"],
    page: "https://opencode.ai/docs/",
    section: "install-opencode",
  },
  cursor: {
    host: "https://cursor.com",
    path: "/install",
    windowsPath: "/install?win32=true",
    folder: ".local/bin",
    windowsFolder: ["LOCALAPPDATA", "cursor-agent"],
    page: "https://cursor.com/docs/cli/installation",
  },
};

/** `TAMSEL_INSTALL_HOST_KIMI` and its like name a host. Set but empty, it leaves that CLI to be installed by hand. */
export function hostOf(cli: AgentCli, env: Environment): string {
  return (env[`TAMSEL_INSTALL_HOST_${cli.toUpperCase()}`] ?? RECIPES[cli].host).trim().replace(/\/+$/, "");
}

/** Empty when there is no script for this computer. */
export function scriptAddress(cli: AgentCli, { os, env }: InstallComputer): string {
  const path = os === "win32" ? RECIPES[cli].windowsPath : RECIPES[cli].path;
  return path && hostOf(cli, env) && hostOf(cli, env) + path;
}

/** What a person would paste into a terminal, or where there is no script, the page that tells what to do. */
export function manualCommand(cli: AgentCli, computer: InstallComputer): string {
  const address = scriptAddress(cli, computer);
  if (!address) return RECIPES[cli].page ?? "";
  if (computer.os === "win32") return `irm '${address}' | iex`;
  const install = `curl -fsSL ${address} | bash`;
  // Cursor's line runs in a shell of its own, or it would leave its traps in the user's terminal.
  return cli === "cursor" ? `bash -c ${shellQuote(preserveAliasLine(install))}` : install;
}

/** Tamsel's own guide where `TAMSEL_SITE_URL` names its site, else the maker's page. Empty when there is neither. */
export function guideAddress(cli: AgentCli, env: Environment): string {
  const site = env.TAMSEL_SITE_URL?.trim().replace(/\/+$/, "");
  const { section } = RECIPES[cli];
  return site && section ? `${site}/docs/connect-agents/#${section}` : (RECIPES[cli].page ?? "");
}

export function installFolder(cli: AgentCli, { os, env, home }: InstallComputer): string {
  const { join } = pathsOf(os);
  if (os !== "win32") return join(home, RECIPES[cli].folder);
  const [variable, folder] = RECIPES[cli].windowsFolder;
  const profile = envValue(env, "USERPROFILE") || home;
  return join(
    variable === "USERPROFILE" ? profile : envValue(env, variable) || join(profile, "AppData/Local"),
    folder,
  );
}
