/**
 * How the four stand-ins that speak the Agent Client Protocol differ. Only OpenCode's follows what the real
 * program does.
 */
import { matchesGlob } from "node:path";
import { type Fields, fieldsOf, isFields, parseJson } from "../../src/common/rules/loose-json.ts";
import type { ToolAction } from "./script.ts";

/** All that decides whether a call may run. */
export interface Access {
  words: string[];
  mode: string;
  /** What the session was opened with. */
  meta: Fields;
}

export interface Call {
  toolCallId: string;
  kind: "execute" | "edit" | "other";
  name: string;
  rawInput: object;
}

export type Verdict = "run" | "ask" | "refuse";

export interface Manners {
  product: string;
  loginVariable: string;
  /** The modes of a session. A new one has the first. */
  modes: string[];
  verdict(call: Call, access: Access): Verdict;
  /** The stop reason with which the CLI gives up its turn after a denial. Without one, the turn goes on. */
  afterDenial?: string;
  /** The updates that announce a call. */
  announce(call: Call): Fields[];
  /** What the one-shot run says when it has no login. */
  signedOut: string;
  usageLimit: string;
  refusedKey?: string;
  overloaded?: string;
}

export type AcpProgram = keyof typeof MANNERS;

const announceWhole = ({ name, ...call }: Call) => [{ sessionUpdate: "tool_call", title: name, ...call }];

/** Announces a call without its input. That follows in an update, under another title. */
const announceInSteps = ({ name, rawInput, ...call }: Call) => [
  { sessionUpdate: "tool_call", ...call, title: name, status: "pending", rawInput: {} },
  { sessionUpdate: "tool_call_update", ...call, title: `${name} it`, status: "in_progress", rawInput },
];

export const MANNERS = {
  grok: {
    product: "Grok",
    loginVariable: "GROK_HOME",
    modes: [],
    verdict(_call, { words, meta }) {
      if (process.env.GROK_SANDBOX === "read-only" || words.includes("read-only")) return "refuse";
      return words.includes("--always-approve") || meta.yoloMode || meta.autoMode ? "run" : "ask";
    },
    afterDenial: "cancelled",
    announce: ({ name, ...call }) => [
      { sessionUpdate: "tool_call", title: "A call", _meta: { "x.ai/tool": { name } }, ...call },
    ],
    signedOut: "Not signed in. To authenticate, run `grok login`.",
    usageLimit: "You've reached your free Grok Build usage limit for now.",
  },
  kimi: {
    product: "Kimi Code",
    loginVariable: "KIMI_CODE_HOME",
    modes: ["default", "plan", "yolo"],
    verdict(_call, { words, mode }) {
      if (mode === "plan" || words.includes("--plan")) return "refuse";
      return mode === "yolo" || words.includes("-p") ? "run" : "ask";
    },
    announce: announceWhole,
    signedOut: "No model configured. Run `kimi` and use /login to sign in.",
    usageLimit: "Usage limit reached, resets 3am.",
  },
  opencode: {
    product: "OpenCode",
    loginVariable: "XDG_DATA_HOME",
    modes: ["build", "plan"],
    /** Without rules OpenCode asks about nothing, and its plan mode stops only edits. */
    verdict({ kind }, { words, mode }) {
      const rules = fieldsOf(fieldsOf(parseJson(process.env.OPENCODE_CONFIG_CONTENT ?? "")).permission);
      const tool = kind === "edit" ? "edit" : "bash";
      const rule = Object.entries(rules).findLast(([name]) =>
        matchesGlob(tool, name.replace(/ \*$/, "")),
      )?.[1];
      const action = isFields(rule) ? rule["*"] : rule;
      if (action) return action === "deny" ? "refuse" : action === "ask" ? "ask" : "run";
      return kind === "edit" && (mode === "plan" || words.includes("plan")) ? "refuse" : "run";
    },
    afterDenial: "end_turn",
    announce: announceInSteps,
    signedOut: "No credentials found. Run `opencode auth login`.",
    refusedKey: "Incorrect API key provided.",
    usageLimit: "Usage limit reached, resets 3am.",
    overloaded: "Overloaded",
  },
  cursor: {
    product: "Cursor",
    loginVariable: "CURSOR_CONFIG_DIR",
    modes: ["agent", "plan"],
    verdict: (_call, { words, mode }) =>
      mode === "plan" ? "refuse" : words.includes("--auto-review") ? "run" : "ask",
    announce: announceInSteps,
    signedOut: "Authentication required. Please run 'agent login' first.",
    usageLimit: "You've hit your usage limit. Try again at 8:20 PM.",
  },
} satisfies Record<string, Manners>;

export function callOf(action: ToolAction, toolCallId: string): Call {
  const call = (kind: Call["kind"], name: string, rawInput: object) => ({ toolCallId, kind, name, rawInput });
  if ("run" in action) return call("execute", "bash", { command: action.run });
  if ("write" in action) return call("edit", "write", { file_path: action.write, content: action.content });
  if ("edit" in action)
    return call("edit", "edit", { file_path: action.edit, old_string: action.old, new_string: action.new });
  return call("other", action.tool, action.input);
}
