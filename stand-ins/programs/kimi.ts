import { runOneShot } from "../agent-cli/acp-one-shot.ts";
import { AcpSession } from "../agent-cli/acp-session.ts";
import { begin, playScenario, scenarioPart } from "../frame.ts";

const words = begin({ variables: ["KIMI_CODE_HOME"] });
if (Array.isArray(scenarioPart())) await playScenario();
else if (words.includes("--version")) console.log("1.0.0");
else if (words[0] === "acp") await new AcpSession("kimi", words).serve();
else if (words[0] === "-p") await runOneShot("kimi", words);
else await playScenario();
