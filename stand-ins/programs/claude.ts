import { helpText } from "../agent-cli/claude-flags.ts";
import { ClaudeSession } from "../agent-cli/claude-session.ts";
import { readScript } from "../agent-cli/script.ts";
import { begin, playScenario, scenarioPart } from "../frame.ts";

const SIGNED_IN = {
  loggedIn: true,
  email: "stand-in@example.com",
  authMethod: "stand-in",
  subscriptionType: "none",
};

const SIGNED_OUT = { loggedIn: false, authMethod: "none" };

// The app asks for the help at moments of its own, so that is not among the calls that a test counts.
const wantsHelp = process.argv[2] === "--help";
const words = wantsHelp ? [] : begin({ variables: ["ANTHROPIC_API_KEY", "CLAUDE_CONFIG_DIR"] });
if (wantsHelp) console.log(helpText());
else if (words.includes("--version")) console.log("2.1.0 (Claude Code)");
else if (words.join(" ").startsWith("auth status")) tellLogin();
else if (words.includes("stream-json") && !Array.isArray(scenarioPart())) await serve().catch(fail);
else await playScenario();

function tellLogin(): void {
  const signedOut = readScript()?.signedOut;
  console.log(JSON.stringify(signedOut ? SIGNED_OUT : SIGNED_IN));
  if (signedOut) process.exitCode = 1;
}

async function serve(): Promise<void> {
  await new ClaudeSession(words).serve();
}

function fail(error: Error): never {
  console.error(error.message);
  process.exit(1);
}
