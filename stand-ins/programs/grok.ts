import { serveAccountCommand } from "../agent-cli/accounts.ts";
import { runOneShot } from "../agent-cli/acp-one-shot.ts";
import { AcpSession } from "../agent-cli/acp-session.ts";
import { begin, playScenario, scenarioPart } from "../frame.ts";

await serveAccountCommand("grok");

const words = begin({ variables: ["GROK_HOME", "GROK_SANDBOX"] });
if (Array.isArray(scenarioPart())) await playScenario();
else if (words.includes("--version")) console.log("grok 1.0.70");
else if (words[0] === "agent") await new AcpSession("grok", words).serve();
else if (words[0] === "--prompt-file") await runOneShot("grok", words);
else await playScenario();
