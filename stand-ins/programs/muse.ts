import { serveAccountCommand } from "../agent-cli/accounts.ts";
import { MuseServe, runMuseExec } from "../agent-cli/muse-session.ts";
import { exitOnFailure } from "../agent-cli/player.ts";
import { begin, playScenario, scenarioPart } from "../frame.ts";

await serveAccountCommand("muse");

const words = begin({ variables: ["XDG_CONFIG_HOME", "MUSE_DISABLE_APPROVAL_JUDGE"] });
if (Array.isArray(scenarioPart())) await playScenario();
else if (words.includes("--version")) console.log("muse 1.4.14");
else if (words[0] === "serve") await new MuseServe().serve();
else if (words[0] === "exec") await runMuseExec(words).catch(exitOnFailure);
else await playScenario();
