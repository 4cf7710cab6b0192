/** Each CLI says in its own way whether it is signed in. These are the questions that cost nothing, and how to read them. */
import { stripVTControlCharacters } from "node:util";
import type { LoginStatus } from "../../../common/contract/records/clis.ts";
import type { AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import { fieldsOf, jsonAfterBanner, textOf } from "../../../common/rules/loose-json.ts";
import type { RunResult } from "../../base/programs/run-program.ts";

export interface SignInState extends Pick<LoginStatus, "loggedIn" | "account" | "method"> {
  /** Only of a signed-in Claude: its subscription in its own word, or "api" for a key. */
  plan?: string;
}

export const UNDETERMINED: SignInState = { loggedIn: null, account: "", method: "" };
export const SIGNED_OUT: SignInState = { loggedIn: false, account: "", method: "" };

/**
 * How to ask a CLI: with these arguments. One without such a command is signed in if this variable holds a
 * key, or if it has a credentials file, which stands for this method.
 */
type Question =
  { args: string[]; read(run: RunResult): SignInState } | { keyVariable: string; method: string };

export const STATUS_QUESTIONS: Record<AgentCli, Question> = {
  claude: { args: ["auth", "status"], read: readClaude },
  codex: { args: ["login", "status"], read: readCodex },
  agy: { args: ["models"], read: readAgy },
  grok: { args: ["models"], read: readGrok },
  muse: { keyVariable: "META_API_KEY", method: "Meta account" },
  kimi: { keyVariable: "KIMI_API_KEY", method: "Kimi account" },
  opencode: { args: ["auth", "list"], read: readOpencode },
  cursor: { args: ["status", "--format", "json"], read: readCursor },
};

function readClaude({ stdout }: RunResult): SignInState {
  const answer = jsonAfterBanner(stdout);
  if (!answer) return UNDETERMINED;
  // Signed out, its method reads "none", which must not take the place of the login's saved address.
  if (!answer.loggedIn) return SIGNED_OUT;
  const method = textOf(answer.authMethod);
  const plan = textOf(answer.subscriptionType).trim().toLowerCase() || (method === "api_key" ? "api" : "");
  return { ...signedIn(method, textOf(answer.email) || method), ...(plan && { plan }) };
}

function readCodex(run: RunResult): SignInState {
  const text = allOutput(run);
  if (/not logged in|logged out|please (run )?codex login/i.test(text)) return SIGNED_OUT;
  // The line goes on with a part of the key.
  if (/api key configured|logged in using an api key/i.test(text)) return signedIn("API key");
  if (/logged in/i.test(text)) return signedIn(/logged in using ([^\n.]*)/i.exec(text)?.[1]?.trim() ?? "");
  return run.ok ? UNDETERMINED : SIGNED_OUT;
}

/** Only a signed-in agy lists its models: on each line an id, a tab and a label. */
function readAgy(run: RunResult): SignInState {
  const text = allOutput(run);
  if (/please sign in|not signed in|sign in to/i.test(text)) return SIGNED_OUT;
  return /^ *\S+\t\S/m.test(text) ? signedIn("Google") : UNDETERMINED;
}

function readGrok(run: RunResult): SignInState {
  const text = allOutput(run);
  if (/you are not authenticated|not signed in/i.test(text)) return SIGNED_OUT;
  const method = /you are logged in with +(.+?)\.? *$/im.exec(text)?.[1];
  return method ? signedIn(method) : UNDETERMINED;
}

/**
 * Newer versions print a table of provider, account and state; older ones a list with bullets. A user has a key for each
 * maker of models, and all of them are one login.
 */
function readOpencode(run: RunResult): SignInState {
  const text = stripVTControlCharacters(allOutput(run));
  const row = text.split("\n").find((line) => /\b(stored|active|(?<!not )logged in)\b/i.test(line));
  if (row) return signedIn("OpenCode", row.trim().split(/ {2,}/)[1]);

  const keys = [...text.matchAll(/^[ │]*[●○] +(.+?) +(oauth|api) *$/gim)];
  const makers = keys.map(([, maker]) => maker).join(", ");
  if (run.ok && makers) return signedIn(/^api$/i.test(keys[0]![2]!) ? "API key" : "OAuth", makers);
  return run.ok || /no credentials|no accounts|not (logged|signed) in/i.test(text)
    ? SIGNED_OUT
    : UNDETERMINED;
}

function readCursor({ stdout }: RunResult): SignInState {
  const { isAuthenticated, userInfo } = jsonAfterBanner(stdout) ?? {};
  return {
    loggedIn: typeof isAuthenticated === "boolean" ? isAuthenticated : null,
    account: textOf(fieldsOf(userInfo).email),
    method: isAuthenticated === true ? "Cursor account" : "",
  };
}

export function signedIn(method: string, account = ""): SignInState {
  return { loggedIn: true, account, method };
}

function allOutput({ stdout, stderr }: RunResult): string {
  return `${stdout}\n${stderr}`.trim();
}
