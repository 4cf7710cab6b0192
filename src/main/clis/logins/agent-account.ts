import { join } from "node:path";
import type { AgentProfile } from "../../../common/contract/records/clis.ts";
import { fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import { upwardsInCheckout } from "../../base/files/folders-above.ts";
import { realPathIfMade } from "../../base/files/links.ts";
import { readJsonFile } from "../../base/files/whole-file.ts";
import type { Environment } from "../../base/system.ts";

interface Computer {
  env: Environment;
  home: string;
}

/**
 * The e-mail address a login is signed in as, told without starting its CLI; empty when not known. Claude keeps it
 * in a file. For the others it is what their status last said.
 */
export function accountFor(profile: AgentProfile | null, computer: Computer): string {
  if (!profile) return "";
  const current = profile.cli === "claude" ? readClaudeEmail(claudeConfigFile(profile.dir, computer)) : "";
  return current || normalise(profile.account);
}

/**
 * Whether the user has said yes to Claude's own question about the folder or its checkout. Codex isn't asked:
 * it notes a yes without having put the question.
 */
export function isTrustedInTerminal(folder: string, computer: Computer): boolean {
  const file = readJsonFile(claudeConfigFile("", computer));
  const projects = fieldsOf(fieldsOf(file.state === "read" && file.value).projects);
  return upwardsInCheckout(realPathIfMade(folder)).some(
    (path) => fieldsOf(projects[path]).hasTrustDialogAccepted === true,
  );
}

function claudeConfigFile(profileDir: string, { env, home }: Computer): string {
  return join(profileDir || env.CLAUDE_CONFIG_DIR?.trim() || home, ".claude.json");
}

function readClaudeEmail(file: string): string {
  const config = readJsonFile(file);
  if (config.state !== "read") return "";
  return normalise(textOf(fieldsOf(fieldsOf(config.value).oauthAccount).emailAddress));
}

/** Writes an address in one way, so that it never counts as two accounts. */
function normalise(email: string): string {
  return email.includes("@") ? email.trim().toLowerCase() : "";
}
