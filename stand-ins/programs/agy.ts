import { serveAccountCommand } from "../agent-cli/accounts.ts";
import { runAgy } from "../agent-cli/agy-session.ts";
import { exitOnFailure } from "../agent-cli/player.ts";
import { begin, playScenario, scenarioPart } from "../frame.ts";

await serveAccountCommand("agy");

const words = begin({ variables: ["HOME"] });
if (Array.isArray(scenarioPart())) await playScenario();
else if (words.includes("--version")) console.log("1.1.15");
else if (words[0]?.startsWith("-p=")) await runAgy(words).catch(exitOnFailure);
else await playScenario();
