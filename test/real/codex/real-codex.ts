import { join } from "node:path";
import { writeWhole } from "../../../src/main/base/files/whole-file.ts";
import type { RealCli } from "../real-clis.ts";
import { CODEX_WIRE } from "./codex-wire.ts";

const TARGET = `${process.arch === "arm64" ? "aarch64" : "x86_64"}-unknown-linux-musl`;

export const REAL_CODEX: RealCli = {
  id: "codex",
  npmPackage: "@openai/codex",
  version: "0.177.3",
  program: `@openai/codex-linux-${process.arch}/vendor/${TARGET}/bin/codex`,
  choiceId: "codex:gpt-5.5",
  wire: CODEX_WIRE,
  skips: {
    "commands work": "It takes every message as words.",
    "approvals: ": "At Ask it works in the project unasked, and asks only to leave it.",
    "a subagent works": "A turn never waits for a subagent unless the model says so.",
    "when it has to end the process": "An interrupt is enough.",
  },

  /** The user's settings are tables of the configuration, each a record of plain values. */
  configure(home, serverUrl, { userSettings }) {
    const tables = {
      // Without this a one-shot run waits five seconds for the internet.
      analytics: { enabled: false },
      "model_providers.scripted": {
        name: "scripted",
        base_url: `${serverUrl}/v1`,
        wire_api: "responses",
        env_key: "SCRIPTED_KEY",
        request_max_retries: 0,
        stream_max_retries: 0,
      },
      ...userSettings,
    };
    const lines = Object.entries(tables).flatMap(([name, table]) => [
      `[${name}]`,
      ...Object.entries(table).map(([key, value]) => `${key} = ${JSON.stringify(value)}`),
    ]);
    writeWhole(join(home, ".codex", "config.toml"), ['model_provider = "scripted"', ...lines].join("\n"));
    return { SCRIPTED_KEY: "made-up" };
  },
};
