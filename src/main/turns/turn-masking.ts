/** Whatever an agent says is masked with the chat's secrets before it is saved, pushed, logged or answered. */
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import { afterSavedBlock } from "../../common/rules/chats/streamed-text.ts";
import { chatScopes, type Redactor, redactor } from "../clis/variables/index.ts";
import type { AgentEvent } from "../engine/index.ts";
import type { TurnServices } from "./turn-services.ts";

/** Words and ids that the app goes by. A secret that happens to be such a word must not spoil them. */
const OWN_FIELDS: ReadonlySet<string> = new Set([
  "kind",
  "channel",
  "phase",
  "status",
  "outcome",
  "cli",
  "cursorRequest",
  "id",
  "sessionId",
  "requestId",
  "toolUseId",
  "agentId",
]);

export function chatRedactor(services: TurnServices, repoPath: string, chat: ChatRecord): Redactor {
  return redactor(chatSecrets(services, repoPath, chat));
}

export function chatSecrets({ variables }: TurnServices, repoPath: string, chat: ChatRecord): string[] {
  return variables.secretValues(chatScopes(repoPath, chat.worktreeId, chat.id));
}

function maskedDeep<Value>(value: Value, redact: Redactor): Value {
  return redact.deep(value, OWN_FIELDS);
}

/**
 * Masks what a tool was given and what it changed. A change comes line by line, so each line of a secret is
 * masked by itself too.
 */
export function toolCallMasker(secrets: readonly string[]): (value: unknown) => unknown {
  const lines = secrets.flatMap((secret) => secret.split("\n")).map((line) => line.trim());
  return redactor([...secrets, ...lines]).deep;
}

/** Masks the events of one run, in order. A fragment may come back shorter, or empty, and the next longer. */
export function createEventMasker({
  redact,
  stopped,
}: {
  redact: Redactor;
  stopped?: AbortSignal;
}): (event: AgentEvent) => AgentEvent {
  const newStream = () => ({ masker: redact.stream(), unsaved: "" });
  const streams = { text: newStream(), thinking: newStream() };
  return (event) => {
    // A message that joins may break the text off. What was held back of it must not begin the next one.
    if (event.kind === "joined") streams.text.masker.flush();
    if (event.kind === "joined" || event.kind === "join-returned") return event;
    if (event.kind === "delta") {
      const stream = streams[event.channel];
      stream.unsaved += event.text;
      return { ...event, text: stream.masker.push(event.text) };
    }
    if (event.kind !== "text" && event.kind !== "thinking") return maskedDeep(event, redact);

    const stream = streams[event.kind];
    stream.unsaved = afterSavedBlock(stream.unsaved, event.text);
    // The block holds what its stream held back, unless the stream is in the next block already.
    if (!stream.unsaved) stream.masker.flush();
    // Stop may have cut the block in the middle of a secret.
    return maskedDeep(
      stopped?.aborted ? { ...event, text: redact.stream().push(event.text).trimEnd() } : event,
      redact,
    );
  };
}
