import { begin, playScenario } from "../frame.ts";

const words = begin({ variables: ["ANTHROPIC_API_KEY", "CLAUDE_CONFIG_DIR"] });
if (words.includes("--version")) console.log("2.1.0 (Claude Code)");
else await playScenario();
