import { serveAccountCommand } from "../agent-cli/accounts.ts";
import { showAgyScreen } from "../agent-cli/agy-screen.ts";
import { runAgy } from "../agent-cli/agy-session.ts";
import { exitOnFailure } from "../agent-cli/player.ts";
import { readScript } from "../agent-cli/script.ts";
import { begin, playScenario, scenarioPart } from "../frame.ts";

await serveAccountCommand("agy");

const words = begin({ variables: ["HOME", "ANTIGRAVITY_MIC"] });
if (Array.isArray(scenarioPart())) await playScenario();
else if (words.includes("--version")) console.log("1.1.15");
else if (words.includes("/usage")) console.log(JSON.stringify({ command: { data: { groups: [] } } }));
else if (words[0]?.startsWith("-p=")) await runAgy(words).catch(exitOnFailure);
else if (readScript()) showAgyScreen(readScript()!);
else await playScenario();
