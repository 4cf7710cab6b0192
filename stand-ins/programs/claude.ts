import { CLAUDE_LIST_QUESTION } from "../../src/main/clis/catalog/claude/claude-answers.ts";
import { serveAccountCommand } from "../agent-cli/accounts.ts";
import { helpText } from "../agent-cli/claude-flags.ts";
import { showClaudeScreen } from "../agent-cli/claude-screen.ts";
import { ClaudeSession } from "../agent-cli/claude-session.ts";
import { readScript } from "../agent-cli/script.ts";
import { begin, playScenario, scenarioPart } from "../frame.ts";

await serveAccountCommand("claude");

// The app asks for the help, the usage and the lists at moments of its own, so those are not among the calls that a test counts.
const wantsUsage = process.argv[3] === "/usage";
const wantsHelp = process.argv[2] === "--help";
const wantsLists =
  process.argv.slice(2).join() === CLAUDE_LIST_QUESTION.args.join() && !Array.isArray(scenarioPart());
const words =
  wantsHelp || wantsUsage || wantsLists
    ? []
    : begin({ variables: ["ANTHROPIC_API_KEY", "CLAUDE_CONFIG_DIR"] });
if (wantsHelp) console.log(helpText());
else if (wantsLists) console.error("This is a stand-in for Claude Code. It lists no models and no skills.");
else if (wantsUsage) tellUsage();
else if (words.includes("--version")) console.log("2.1.0 (Claude Code)");
else if (words.includes("stream-json") && !Array.isArray(scenarioPart())) await serve().catch(fail);
else if (process.stdout.isTTY && readScript()) await showClaudeScreen();
else await playScenario();

/**
 * Prints the usage report. Without a script it has no figures, but there must be one: otherwise the user
 * would be told to check the sign-in.
 */
function tellUsage(): void {
  const result =
    readScript()?.usageReport ?? "This is a stand-in for Claude Code. It has no usage to report.";
  console.log(JSON.stringify({ type: "result", result }));
}

async function serve(): Promise<void> {
  await new ClaudeSession(words).serve();
}

function fail(error: Error): never {
  console.error(error.message);
  process.exit(1);
}
