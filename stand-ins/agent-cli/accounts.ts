/**
 * What the stand-ins say about logins and models. The app asks at moments of its own, so these are not among the calls
 * that a test counts. A login is a mark in the folder that the CLI's variable names. The default one is signed in
 * until it is signed out, and any other is signed out until it is signed in.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline/promises";
import { type AgentCli, CLI_FACTS } from "../../src/common/rules/clis/agent-clis.ts";
import { BUILT_IN_MODELS } from "../../src/main/clis/catalog/built-in-models.ts";
import { isStaged, scenarioPart } from "../frame.ts";
import { readScript } from "./script.ts";

/** What a command prints, by its words. The account is empty for a login that is signed out. */
type Answers = Record<string, (account: string) => string>;

const json = JSON.stringify;

const ANSWERS: Partial<Record<AgentCli, Answers>> = {
  claude: {
    "auth status": (email) =>
      json(
        email
          ? { loggedIn: true, email, authMethod: "stand-in", subscriptionType: "stand-in" }
          : { loggedIn: false, authMethod: "none" },
      ),
  },
  codex: {
    "login status": (account) => (account ? "Logged in using a stand-in" : "Not logged in"),
    "debug models": () =>
      json({
        models: BUILT_IN_MODELS.codex.map(
          ({ model, label, effortLevels = ["low", "medium", "high", "xhigh"] }) => ({
            slug: model,
            display_name: label,
            supported_reasoning_levels: effortLevels.map((effort) => ({ effort })),
          }),
        ),
      }),
  },
  agy: {
    models: (account) =>
      account
        ? ["Low", "Medium", "High"]
            .map((level) => `gemini-3.8-flash-${level.toLowerCase()}\tGemini 3.8 Flash (${level})`)
            .join("\n")
        : "Please sign in.",
  },
  grok: {
    models: (account) => (account ? "You are logged in with a stand-in." : "You are not authenticated."),
  },
  opencode: {
    "auth list": (account) => (account ? "●  Stand-in api" : "0 credentials"),
    models: () => "stand-in/small\nstand-in/large",
  },
  cursor: {
    "status --format json": (email) => json({ isAuthenticated: email !== "", userInfo: { email } }),
    models: () => "auto - Auto (default)",
  },
};

/**
 * Answers a command about logins or models, and ends the program. Any other command is left to the caller.
 */
export async function serveAccountCommand(cli: AgentCli): Promise<void> {
  if (Array.isArray(scenarioPart())) return;
  const command = process.argv.slice(2).join(" ");
  const ownFolder = cli === "agy" ? undefined : process.env[CLI_FACTS[cli].loginVariable];
  const mark = join(ownFolder ?? homedir(), `.${cli}-stand-in-login`);
  const answer = ANSWERS[cli]?.[command];

  if (answer) {
    const usual = ownFolder || readScript()?.signedOut ? "" : "stand-in@example.com";
    const account = existsSync(mark) ? readFileSync(mark, "utf8") : usual;
    console.log(answer(account));
    process.exit(account || !command.includes("status") ? 0 : 1);
  }
  if (!/^(auth )?log(in|out)\b/.test(command)) return;
  if (!isStaged()) {
    console.error(`This is a stand-in for ${CLI_FACTS[cli].label}, and has no account.`);
    process.exit(1);
  }
  mkdirSync(join(mark, ".."), { recursive: true });
  writeFileSync(mark, command.includes("login") ? await askForCode() : "");
  process.exit(0);
}

/** The code that is pasted is taken for the account's address. */
async function askForCode(): Promise<string> {
  if (!process.stdin.isTTY) throw new Error("A sign-in needs a terminal.");
  console.log("This is a stand-in. Its sign-in page would be https://sign-in.example/start");
  const code = await createInterface({ input: process.stdin, output: process.stdout }).question(
    "Paste code here > ",
  );
  console.log("Login successful");
  return code;
}
