import { serveAccountCommand } from "../agent-cli/accounts.ts";
import { runOneShot } from "../agent-cli/acp-one-shot.ts";
import { AcpSession } from "../agent-cli/acp-session.ts";
import { begin, playScenario, scenarioPart } from "../frame.ts";

await serveAccountCommand("opencode");

// The app asks for the settings before every start, so that is not among the calls that a test counts.
if (process.argv[2] === "debug") {
  console.log("{}");
  process.exit(0);
}

const words = begin({ variables: ["XDG_DATA_HOME", "OPENCODE_CONFIG_CONTENT", "OPENCODE_SERVER_PASSWORD"] });
if (Array.isArray(scenarioPart())) await playScenario();
else if (words.includes("--version")) console.log("1.19.5");
else if (words[0] === "acp") await new AcpSession("opencode", words).serve();
else if (words[0] === "run") await runOneShot("opencode", words);
else await playScenario();
