import type { Done } from "./answers.ts";
import { request } from "./operations.ts";
import type { ChatAddress } from "./records/chat.ts";

/** The reviews of a chat's turns. */
export const reviewOperations = {
  /** Stops the review and leaves the chat's turn alone. */
  reviewStop: request<[payload: { chatId: string }], { ok: boolean }>(),
  reviewAgain: request<[payload: ChatAddress], Done>(),
};
