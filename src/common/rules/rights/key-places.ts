import { FILES_FOLDER, PASTES_FOLDER } from "../composer/attachment-kinds.ts";

/**
 * Keys and logins in the home folder. Below full access no agent reads them: a program that needs one, such as `git push`,
 * runs with the user's yes, and opens it by itself.
 */
export const KEY_PLACES: readonly string[] = [
  ...[".ssh", ".gnupg", ".aws", ".azure", ".kube", ".docker", ".config/gcloud", ".config/gh"],
  ...[
    ".netrc",
    ".npmrc",
    ".pypirc",
    ".pgpass",
    ".my.cnf",
    ".vault-token",
    ".git-credentials",
    ".codex/auth.json",
    ".claude/.credentials.json",
  ],
  ...[".claude.json", ".local/share/opencode/auth.json", ".config/muse/auth.json"],
  ...[".kimi-code/credentials", ".gemini/antigravity-cli/antigravity-oauth-token"],
  ...[".password-store", ".mozilla", ".thunderbird"],
];

/** The login files of Codex and Claude, whose configuration can be in any folder. */
export const LOGIN_FILES: readonly string[] = ["auth.json", ".credentials.json"];

/** All else in the app's data is closed too. These folders hold what the user hands to an agent, and pictures that it took. */
export const HANDED_OVER: readonly string[] = [PASTES_FOLDER, FILES_FOLDER, "agent-drops"];
