/** What the app and a kept Claude process say to each other beside the conversation. */
import type { ClaudeReply } from "../../../common/rules/approvals/approval-claude.ts";
import { CLAUDE_BUILTINS, TAKES_NO_WORD } from "../../../common/rules/clis/claude-commands.ts";
import { type Fields, fieldsOf, textOf } from "../../../common/rules/loose-json.ts";
import type { KeptProcess } from "../processes/kept-process.ts";
import type { Answer, Dialect } from "../processes/line-protocol.ts";
import { asWords } from "../setup/standing-prompt.ts";
import type { ImageBlock } from "../turn/turn.ts";

const CONTROL_TIMEOUT_MS = 3000;

/**
 * A slash and a word, followed by a sentence. Claude would take "/clear button is gone" for its command, and
 * empty its memory of the chat. Skills and commands that do take a sentence are named before the user's
 * words, so no message begins with them. Only "/compact" may be told what to keep.
 */
const SENTENCE = /^\s*\/\S+\s+\S+\s+\S/;
/** "/login fails" is a sentence too. "/config name=value" isn't: it changes a setting. */
const WITH_ONE_WORD = /^\s*\/(\S+)\s+[^\s=]+\s*$/;
const COMPACT =
  /^\s*\/compact\s+((and|but|please|just|only)\s+)*([Kk]eep|[Ff]ocus on|[Pp]reserve|[Rr]etain|[Ss]ummari[sz]e)\s/;

export const NOT_ASKING = {
  behavior: "deny",
  message: "Tamsel is not set to ask the user.",
} satisfies ClaudeReply;

/** For a request of a background agent whose turn has ended. */
export const NOBODY_TO_ASK = {
  behavior: "deny",
  message:
    "Tamsel cannot ask the user now, because the turn has ended. Say in your report what you need approval for.",
} satisfies ClaudeReply;

export const CLAUDE_DIALECT: Dialect = {
  request(number, request) {
    const id = `tamsel-${number}`;
    return { id, record: { type: "control_request", request_id: id, request } };
  },
  answerIn(record) {
    if (record.type !== "control_response") return undefined;
    const { request_id: id, subtype, response: result, error } = fieldsOf(record.response);
    return subtype === "success" ? { id, result } : { id, error: textOf(error) };
  },
  isRequest: (record) => record.type === "control_request",
  response: (request, response) =>
    controlResponse(request, {
      subtype: "success",
      response: request.isFromHook ? hookAnswer(fieldsOf(response)) : response,
    }),
  refusal(request) {
    if (asksToUseTool(request)) return CLAUDE_DIALECT.response(request, unasked(request, NOBODY_TO_ASK));
    return controlResponse(request, { subtype: "error", error: "Tamsel does not answer this request." });
  },
  failures: {
    unreachable: "Claude is not running.",
    refused: "Claude refused the request.",
    stopped: "Claude stopped.",
    late: () => "Claude did not answer in time.",
  },
};

export function claudeMessage(words: string, images: readonly ImageBlock[] = []): Fields {
  const text = isSentence(words) ? asWords(words) : words;
  return { type: "user", message: { role: "user", content: [...images, { type: "text", text }] } };
}

/**
 * Whether the message is one of Claude's own commands. A skill or command of the user's isn't: its name
 * stands before the words, and Claude runs it with a tool.
 */
export function isClaudeCommand(words: string): boolean {
  const [, name = ""] = /^\/(\S+)/.exec(words) ?? [];
  return CLAUDE_BUILTINS.has(name) && !isSentence(words);
}

function isSentence(words: string): boolean {
  if (SENTENCE.test(words)) return !COMPACT.test(words);
  return TAKES_NO_WORD.has(WITH_ONE_WORD.exec(words)?.[1] ?? "");
}

export function control(entry: KeptProcess, request: Fields): Promise<Answer> {
  return entry.request(request, CONTROL_TIMEOUT_MS);
}

export function claudeStartsTurn(record: Fields): boolean {
  return record.type === "system" && record.subtype === "init";
}

/**
 * What the user's "/clear" or "/compact" has done, in words for them. Claude says nothing more to it, and its result is
 * that of a turn that never ran. Empty for any other record.
 */
export function doneByCommand(record: Fields): string {
  if (record.type === "conversation_reset") return "Claude has forgotten the conversation so far.";
  const isAsked = fieldsOf(record.compact_metadata).trigger === "manual";
  return record.subtype === "compact_boundary" && isAsked ? "The conversation so far is summed up." : "";
}

export function asksToUseTool(record: Fields): boolean {
  return fieldsOf(record.request).subtype === "can_use_tool";
}

/**
 * The refusal of a request that the user never sees. With Claude's own reason in it, such as that nobody can tell what a
 * command would remove, the agent finds another way.
 */
export function unasked({ request }: Fields, { message }: typeof NOT_ASKING): ClaudeReply {
  const reason = textOf(fieldsOf(request).decision_reason);
  return { behavior: "deny", message: reason ? `${reason}\n${message}` : message };
}

/**
 * The user's answer, as Claude expects it from a hook. The gate shows a card for the hook's question where
 * Claude itself wouldn't ask.
 */
function hookAnswer(reply: Fields): Fields {
  const { behavior: permissionDecision, message: permissionDecisionReason, updatedInput } = reply;
  const answer = { permissionDecision, permissionDecisionReason, updatedInput };
  return { hookSpecificOutput: { hookEventName: "PreToolUse", ...answer } };
}

function controlResponse(request: Fields, answer: Fields): Fields {
  return { type: "control_response", response: { ...answer, request_id: textOf(request.request_id) } };
}
