import { ClaudeSession } from "../agent-cli/claude-session.ts";
import { begin, playScenario, scenarioPart } from "../frame.ts";

const SIGNED_IN = {
  loggedIn: true,
  email: "stand-in@example.com",
  authMethod: "stand-in",
  subscriptionType: "none",
};

const words = begin({ variables: ["ANTHROPIC_API_KEY", "CLAUDE_CONFIG_DIR"] });
if (words.includes("--version")) console.log("2.1.0 (Claude Code)");
else if (words.join(" ").startsWith("auth status")) console.log(JSON.stringify(SIGNED_IN));
else if (words.includes("stream-json") && !Array.isArray(scenarioPart())) await serve().catch(fail);
else await playScenario();

async function serve(): Promise<void> {
  await new ClaudeSession(words).serve();
}

function fail(error: Error): never {
  console.error(error.message);
  process.exit(1);
}
