import { join } from "node:path";
import { writeWhole } from "../../../src/main/base/files/whole-file.ts";
import type { RealCli } from "../real-clis.ts";
import { CLAUDE_WIRE } from "./claude-wire.ts";

/** These stand in the settings, because the app drops every inherited variable that begins with CLAUDE_CODE_. */
const OFFLINE = {
  CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
  CLAUDE_CODE_MAX_RETRIES: "2",
  DISABLE_AUTOUPDATER: "1",
};

export const REAL_CLAUDE: RealCli = {
  id: "claude",
  npmPackage: "@anthropic-ai/claude-code",
  version: "2.1.358",
  program: `@anthropic-ai/claude-code-linux-${process.arch}/claude`,
  choiceId: "claude:claude-opus-5[1m]",
  wire: CLAUDE_WIRE,

  configure(home, serverUrl, { login = "key", userSettings }) {
    const write = (name: string, value: object) =>
      writeWhole(join(home, ".claude", name), JSON.stringify(value));
    write("settings.json", { env: OFFLINE, ...userSettings });
    if (login === "subscription") {
      const claudeAiOauth = {
        accessToken: "sk-ant-oat01-made-up",
        refreshToken: null,
        expiresAt: Date.now() + 24 * 3600_000,
        scopes: ["user:inference"],
        subscriptionType: "max",
      };
      write(".credentials.json", { claudeAiOauth });
    }
    return { ANTHROPIC_BASE_URL: serverUrl, ...(login === "key" && { ANTHROPIC_API_KEY: "sk-ant-made-up" }) };
  },
};
