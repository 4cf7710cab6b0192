import { join } from "node:path";
import { writeWhole } from "../../../src/main/base/files/whole-file.ts";
import type { RealCli } from "../real-clis.ts";
import { OPENCODE_WIRE } from "./opencode-wire.ts";

const MODEL = {
  limit: { context: 100_000, output: 4000 },
  cost: { input: 10, output: 100 },
  reasoning: true,
};

export const REAL_OPENCODE: RealCli = {
  id: "opencode",
  npmPackage: "opencode-ai",
  version: "1.19.5",
  program: `opencode-linux-${process.arch}/bin/opencode`,
  choiceId: "opencode:fake/m1",
  wire: OPENCODE_WIRE,
  skips: {
    "join: ": "A running turn takes no further message.",
    "a lost connection cut off": "It tells the half as a whole answer, which its thread then lacks.",
    "a yes for the whole chat": "A no ends its turn. `access.cases.ts` has its own.",
    "a subagent in the background": "Its subagents end with their call.",
    "when it has to end the process": "Stop never has background work to end.",
    "in a row of its own": "It tells nothing of a subagent but the call.",
  },

  configure(home, serverUrl, { login = "key", userSettings }) {
    const write = (path: string, value: object) => writeWhole(join(home, path), JSON.stringify(value));
    const fake = {
      npm: "@ai-sdk/openai-compatible",
      options: { baseURL: `${serverUrl}/v1`, apiKey: "made-up" },
      // The names of real models can hold both "~" and "@".
      models: { m1: MODEL, "~new/m2@default": { ...MODEL, options: { reasoningEffort: "high" } } },
    };
    write(".config/opencode/opencode.json", {
      enabled_providers: ["fake"],
      provider: { fake },
      ...userSettings,
    });
    if (login !== "none") write(".local/share/opencode/auth.json", { fake: { type: "api", key: "made-up" } });
    return { OPENCODE_DISABLE_MODELS_FETCH: "1", OPENCODE_DISABLE_AUTOUPDATE: "1" };
  },
};
