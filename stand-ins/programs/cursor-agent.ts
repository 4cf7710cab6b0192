import { serveAccountCommand } from "../agent-cli/accounts.ts";
import { AcpSession } from "../agent-cli/acp-session.ts";
import { begin, playScenario, scenarioPart } from "../frame.ts";

await serveAccountCommand("cursor");

// The app asks for the help before every start, so that is not among the calls that a test counts.
const wantsHelp = process.argv[2] === "--help";
const words = wantsHelp ? [] : begin({ variables: ["CURSOR_CONFIG_DIR"] });
if (wantsHelp) console.log("Usage: agent [options]\n\nStart the Cursor Agent");
else if (Array.isArray(scenarioPart())) await playScenario();
else if (words.includes("--version")) console.log("2026.01.01");
else if (words.includes("acp")) await new AcpSession("cursor", words).serve();
else await playScenario();
