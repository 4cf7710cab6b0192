import type { PhoneChatRow, PhoneState } from "../../common/contract/records/remote.ts";

/** What the chats that a phone made are called until they have a title. */
const UNNAMED = "Remote agent";

export function chatTitle({ agentName, title }: Pick<PhoneChatRow, "agentName" | "title">): string {
  return (agentName !== UNNAMED && agentName) || title || "New agent";
}

export function modelLabel({ models }: Pick<PhoneState, "models">, id = ""): string {
  return models.find((model) => model.id === id)?.label ?? (id || "Choose model");
}
