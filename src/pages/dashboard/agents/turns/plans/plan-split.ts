import type {
  ChatMessage,
  PlanMessage,
  ToolMessage,
} from "../../../../../common/contract/records/chat-message.ts";

/** A turn's plan, and the tools that are drawn under its steps and nowhere else. */
export interface TurnPlan {
  message: PlanMessage;
  tools: ReadonlySet<ChatMessage>;
}

export function planOfTurn(items: readonly ChatMessage[]): TurnPlan | undefined {
  const message = items
    .filter((item) => item.kind === "plan")
    .findLast(({ plan }) => Array.isArray(plan?.steps));
  if (!message) return undefined;
  const ids = new Set(message.plan.steps.map((step) => step?.id));
  return {
    message,
    tools: new Set(items.filter((item) => item.kind === "tool" && item.planStep && ids.has(item.planStep))),
  };
}

export function toolsOfStep({ tools }: TurnPlan, stepId: string): ToolMessage[] {
  return [...tools].filter((tool) => tool.kind === "tool").filter(({ planStep }) => planStep === stepId);
}
