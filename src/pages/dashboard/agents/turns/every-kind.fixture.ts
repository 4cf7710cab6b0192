import { closing, said, tool, user } from "../../../../../test/pages/agents/records.ts";
import type { ChatMessage } from "../../../../common/contract/records/chat-message.ts";
import { approval } from "./approval/approval.fixture.ts";

const hunk = { oldStart: 1, newStart: 1, lines: ["-sumRounded(lines)", "+round(sum(lines))"] };
const file = { path: "cart.ts", kind: "update" as const, added: 1, removed: 1, hunks: [hunk], more: 0 };
const step = { id: "1", title: "Find the cause", status: "done" as const, note: "In the cart", isNew: false };

/** One finished turn with a row of every kind that has a look of its own, and their optional fields filled in. */
export const EVERY_KIND: ChatMessage[] = [
  user("Mend the total", { attachments: [{ path: "/work/receipt.pdf", name: "receipt.pdf" }] }),
  { ...said("The rounding, perhaps."), kind: "thinking" },
  tool("Edit", "cart.ts", { edit: { files: [file], moreFiles: 0 } }),
  {
    ...said("Only the cart rounds."),
    kind: "agent",
    name: "Explore",
    askedTo: "Find who rounds",
    done: true,
    durationMs: 3000,
    steps: [{ tool: "Grep", detail: "round", at: 1 }],
  },
  {
    ...said(""),
    kind: "plan",
    plan: {
      planId: "plan",
      rev: 1,
      state: "done",
      total: 1,
      done: 1,
      skipped: 0,
      current: 0,
      steps: [step],
      dropped: [],
      change: null,
      text: "",
    },
  },
  approval({ state: "allow", kind: "edit", diffs: [{ path: "cart.ts", old: "a", new: "b" }] }),
  {
    ...said("The limit is reached."),
    kind: "error",
    limit: { cli: "claude", resetText: "at noon", transient: false, spent: ["claude"] },
  },
  said("The total is mended.", { phase: "final_answer" }),
  closing({
    usage: { input: 10, output: 5, cacheRead: 0, cacheWrite: 0, costUsd: 0.1 },
    model: { choiceId: "claude:opus", label: "Opus", cli: "Claude", effort: "high" },
    login: { cli: "claude", id: "default", account: "ada@example.com" },
  }),
];
