/** The models the app knows of before any CLI has been asked. */
import type { ModelChoice } from "../../../common/contract/records/clis.ts";
import type { AgentCli } from "../../../common/rules/clis/agent-clis.ts";
import type { EffortLevel } from "../../../common/rules/clis/effort-levels.ts";

/** One model as a list gives it. What it leaves out follows from its CLI. */
export interface ModelRow extends Omit<ModelChoice, "id" | "cli" | "cliLabel" | "label"> {
  label?: string;
  /** Not every account may use it, so it is held back until the user's own CLI was seen to accept it. */
  checkFirst?: boolean;
}

const UP_TO_XHIGH: EffortLevel[] = ["low", "medium", "high", "xhigh"];
const MUSE_WINDOW = { contextWindow: 1_007_997 };
const KIMI_WINDOW = { contextWindow: 256_000 };

export const BUILT_IN_MODELS: Readonly<Record<AgentCli, readonly ModelRow[]>> = {
  claude: [
    { model: "claude-opus-5-5[1m]", label: "Opus 5.5 (1M)", fast: true, checkFirst: true },
    { model: "claude-fable-5-1", label: "Fable 5.1" },
    { model: "claude-fable-5", label: "Fable 5" },
    { model: "claude-opus-5[1m]", label: "Opus 5 (1M)", fast: true },
    { model: "claude-opus-4-8[1m]", label: "Opus 4.8 (1M)", fast: true },
    {
      model: "claude-opus-4-6[1m]",
      label: "Opus 4.6 (1M)",
      effortLevels: ["low", "medium", "high", "max", "ultracode"],
    },
    { model: "claude-sonnet-5[1m]", label: "Sonnet 5 (1M)" },
    { model: "claude-haiku-4-5", label: "Haiku 4.5", effortLevels: [] },
  ],
  codex: [
    { model: "gpt-6-astra", label: "GPT-6-Astra" },
    { model: "gpt-5.6-sol", label: "GPT-5.6-Sol" },
    { model: "gpt-5.6-terra", label: "GPT-5.6-Terra" },
    { model: "gpt-5.6-luna", label: "GPT-5.6-Luna" },
    { model: "gpt-5.5", label: "GPT-5.5", effortLevels: UP_TO_XHIGH },
  ],
  agy: [
    { model: "gemini-3.8-flash-medium", label: "Gemini 3.8 Flash (Medium)" },
    { model: "gemini-3.7-flash-medium", label: "Gemini 3.7 Flash (Medium)" },
    { model: "gemini-3.6-flash-medium", label: "Gemini 3.6 Flash (Medium)" },
  ],
  grok: [{ model: "grok-4.7", label: "Grok 4.7", contextWindow: 256_000 }],
  muse: [
    { model: "muse-wonder-1.0", label: "Muse Wonder 1.0", ...MUSE_WINDOW },
    { model: "muse-spark-1.3", label: "Muse Spark 1.3", ...MUSE_WINDOW },
    { model: "muse-spark-1.2", label: "Muse Spark 1.2", effortLevels: UP_TO_XHIGH, ...MUSE_WINDOW },
  ],
  kimi: [
    { model: "k3.1-pro", label: "K3.1 Pro", effortLevels: ["max"], defaultEffort: "max", ...KIMI_WINDOW },
    {
      model: "k3.1-pro-highspeed",
      label: "K3.1 Pro Highspeed",
      effortLevels: ["max"],
      defaultEffort: "max",
      ...KIMI_WINDOW,
    },
    { model: "k3", label: "K3", ...KIMI_WINDOW },
    { model: "k3-256k", label: "K3 256K", ...KIMI_WINDOW },
    { model: "kimi-for-coding", label: "K2.8 Preview", ...KIMI_WINDOW },
    { model: "kimi-for-coding-highspeed", label: "K2.7 Code HighSpeed", effortLevels: [], ...KIMI_WINDOW },
  ],
  // Its models depend on the user's own providers.
  opencode: [],
  cursor: [{ model: "auto", label: "Auto" }],
};

/** For the app's own short passes, such as titles. A CLI without an entry runs them on the chat's model. */
export const CHEAP_MODEL: Readonly<Partial<Record<AgentCli, string>>> = {
  claude: "haiku",
  codex: "gpt-5.6-luna",
  agy: "gemini-3.8-flash",
  kimi: "k3-256k",
};

/**
 * The next smaller model of the family, which Claude falls back to; empty when there is none. A company's gateway may
 * know only names of its own, and Claude finds these by the family's name.
 */
export function backupModelOf(claudeModel: string): string {
  const isOwnName = !/^(claude-|opus|sonnet)/i.test(claudeModel);
  if (/opus/i.test(claudeModel)) return isOwnName ? "sonnet" : "claude-sonnet-5[1m]";
  if (/sonnet/i.test(claudeModel)) return isOwnName ? "haiku" : "claude-haiku-4-5";
  return "";
}
