import { serveAccountCommand } from "../agent-cli/accounts.ts";
import { CodexAppServer, runCodexExec } from "../agent-cli/codex-session.ts";
import { exitOnFailure } from "../agent-cli/player.ts";
import { begin, playScenario, scenarioPart } from "../frame.ts";

await serveAccountCommand("codex");

const words = begin({ variables: ["CODEX_HOME"] });
if (Array.isArray(scenarioPart())) await playScenario();
else if (words.includes("--version")) console.log("codex-cli 0.177.3");
else if (words[0] === "app-server") await new CodexAppServer().serve();
else if (words[0] === "exec") await runCodexExec(words).catch(exitOnFailure);
else await playScenario();
