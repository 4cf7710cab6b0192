import type { Answer } from "./answers.ts";
import { notice, push, request } from "./operations.ts";
import type { ChatAddress } from "./records/chat.ts";
import type { EnglishSettings } from "./records/english.ts";

export const englishOperations = {
  englishGet: request<[], Answer<{ settings: EnglishSettings }>>(),
  /** The chat is the one whose agent explains the words. */
  englishSet: request<
    [payload: Partial<EnglishSettings & ChatAddress>],
    Answer<{ settings: EnglishSettings }>
  >(),
  englishChat: notice<[payload: ChatAddress]>(),
  onEnglishSettings: push<EnglishSettings>(),
};
