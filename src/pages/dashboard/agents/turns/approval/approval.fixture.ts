import { said } from "../../../../../../test/pages/agents/records.ts";
import type { ApprovalMessage, ApprovalRow } from "../../../../../common/contract/records/chat-message.ts";

export function approval(more: Partial<ApprovalRow> = {}): ApprovalMessage {
  return {
    ...said(""),
    kind: "approval",
    approval: {
      requestId: crypto.randomUUID(),
      cli: "claude",
      state: "waiting",
      kind: "command",
      title: "Run a command",
      detail: "npm test",
      canSession: true,
      denyEnds: false,
      reasonReaches: true,
      ...more,
    },
  };
}

export const QUESTIONS: Partial<ApprovalRow> = {
  cli: "cursor",
  kind: "other",
  title: "Two questions about rounding",
  detail: "",
  cursorRequest: "question",
  questions: [
    {
      id: "rule",
      prompt: "How should half a cent be rounded?",
      allowMultiple: false,
      options: [
        { id: "up", label: "Always up" },
        { id: "even", label: "To the even cent" },
      ],
    },
    {
      id: "where",
      prompt: "Where should it apply?",
      allowMultiple: true,
      options: [
        { id: "cart", label: "Cart" },
        { id: "invoice", label: "Invoice" },
        { id: "refunds", label: "" },
      ],
    },
  ],
};
