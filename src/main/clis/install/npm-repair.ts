/**
 * Puts back an npm install that no longer runs. Claude Code and Codex keep their real program in an optional package,
 * which an update that is cut off loses.
 */
import { existsSync, readdirSync, readFileSync, realpathSync, rmSync, statSync } from "node:fs";
import { basename, dirname, join, resolve, sep } from "node:path";
import { type AgentCli, CLI_FACTS } from "../../../common/rules/clis/agent-clis.ts";
import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { Analytics } from "../../base/analytics.ts";
import type { Clock } from "../../base/clock.ts";
import type { AgentShell } from "../launch/index.ts";
import type { ShellRunner } from "./shell-runner.ts";

export interface RepairParts {
  shell: AgentShell;
  runner: ShellRunner;
  clock: Clock;
  analytics: Analytics;
}

export interface Repair {
  ok: boolean;
  version: string;
  steps: object[];
}

type NpmInstall = NonNullable<ReturnType<typeof findNpmInstall>>;

const NPM_PACKAGES: Partial<Record<AgentCli, string>> = {
  claude: "@anthropic-ai/claude-code",
  codex: "@openai/codex",
};

/** Claude's package holds a small script in the program's place until its postinstall has run. */
const STUB_MARKER = "claude native binary not installed";
const STUB_MAX_BYTES = 64 * 1024;

/** Null when the CLI is not such an install. */
export async function repairCli(cli: AgentCli, parts: RepairParts): Promise<Repair | null> {
  const { shell, runner, clock, analytics } = parts;
  const install = findNpmInstall(cli, shell);
  if (!install) return null;
  const { packageName, packageDir, prefix } = install;
  const own = (name: string) => (existsSync(join(prefix, "bin", name)) ? join(prefix, "bin", name) : name);
  const startedAt = clock.now();
  const steps: object[] = [];
  let version = "";
  analytics.track("agent_cli_install_started", { cli, trigger: "background_continuation" });

  if (install.isStub) {
    const { code } = await runner.runInstall([own("node"), join(packageDir, "install.cjs")]);
    version = await runner.versionOf(cli);
    steps.push({ step: "postinstall", ok: version !== "", code });
  }
  if (!version) {
    const cleared = clearNpmLeftovers(cli, install);
    const wanted = `${packageName}@${install.version || "latest"}`;
    const { code, stderr } = await runner.runInstall([
      own("npm"),
      "install",
      "-g",
      "--prefix",
      prefix,
      wanted,
      "--include=optional",
      "--ignore-scripts=false",
    ]);
    version = await runner.versionOf(cli);
    const error = version ? "" : stderr.trim().slice(-500) || `exit ${code}`;
    steps.push({ step: "reinstall", ok: version !== "", code, cleared, error });
  }

  analytics.track(version ? "agent_cli_install_completed" : "agent_cli_install_failed", {
    cli,
    version_to: version,
    duration_ms: clock.now() - startedAt,
    stage: "install",
    error_code: "verification",
  });
  return { ok: version !== "", version, steps };
}

/** Null at the least doubt, so that nothing is ever installed into a guessed folder. */
function findNpmInstall(cli: AgentCli, shell: AgentShell) {
  const packageName = NPM_PACKAGES[cli];
  const command = shell.resolveExecutable(CLI_FACTS[cli].command);
  if (!packageName || !command) return null;
  try {
    const program = realpathSync(command);
    const packageDir = resolve(program, "..", "..");
    const ending = sep + join("lib", "node_modules", packageName);
    const { name, version } = fieldsOf(JSON.parse(readFileSync(join(packageDir, "package.json"), "utf8")));
    if (!packageDir.endsWith(ending) || name !== packageName) return null;
    const isStub =
      cli === "claude" &&
      statSync(program).size < STUB_MAX_BYTES &&
      readFileSync(program).includes(STUB_MARKER);
    const prefix = packageDir.slice(0, -ending.length) || sep;
    return { packageName, packageDir, prefix, version: textOf(version), isStub };
  } catch {
    return null;
  }
}

/** npm parks what it replaces under hidden names. Left behind, they make every later install fail. */
function clearNpmLeftovers(cli: AgentCli, { packageDir, prefix }: NpmInstall): string[] {
  const cleared: string[] = [];
  for (const original of [packageDir, join(prefix, "bin", cli)]) {
    const parked = new RegExp(`^\\.${basename(original)}-[A-Za-z0-9]{8}$`);
    try {
      for (const name of readdirSync(dirname(original)).filter((entry) => parked.test(entry))) {
        rmSync(join(dirname(original), name), { recursive: true });
        cleared.push(join(dirname(original), name));
      }
    } catch {
      // The install that follows says what is in its way.
    }
  }
  return cleared;
}
