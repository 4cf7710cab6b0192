import type { ClosingMessage, TurnModel } from "../../../../../common/contract/records/chat-message.ts";
import type { TokenUsage } from "../../../../../common/contract/records/usage.ts";
import { formatDuration } from "../../../../../common/rules/chats/format-duration.ts";
import { formatTokens } from "../../../../../common/rules/chats/format-tokens.ts";
import { effortLabel } from "../../../../../common/rules/clis/effort-levels.ts";

/** Between the parts of a line of figures. */
export const SEPARATOR = "  ·  ";

type Usage = Partial<TokenUsage>;

/** A finished turn in one line, and the details that show on hover. */
export function closingWords(meta: ClosingMessage): { line: string; details: string } {
  const model = meta.model?.label ? meta.model : undefined;
  const { durationMs, usage = {} as Usage } = meta.turn ?? meta;
  const line = [
    `${meta.stopped ? "Stopped after " : ""}${formatDuration(durationMs)}`,
    model && `${model.auto ? "Auto: " : ""}${model.label}`,
    model && effortWords(model),
    (usage.input || usage.output || usage.cacheRead) && tokenWords(usage),
  ];
  const details = [
    model && modelDetails(model),
    model?.auto && autoDetails(model),
    (usage.cacheRead || usage.cacheWrite) && cacheDetails(usage),
    meta.turn && lastReportDetails(meta),
  ];
  return { line: line.filter(Boolean).join(SEPARATOR), details: details.filter(Boolean).join("\n") };
}

function effortWords({ effort }: TurnModel): string {
  return effort ? `${effortLabel(effort)} effort` : "";
}

/** What was read from the cache is not new input. */
function tokenWords({ input = 0, cacheRead = 0, output }: Usage): string {
  return `${formatTokens(Math.max(0, input - cacheRead))} / ${formatTokens(output)}`;
}

function modelDetails(model: TurnModel): string {
  const facts = [
    `${model.cli} ${model.label}`,
    effortWords(model),
    model.ultrafast ? "Ultrafast mode" : model.fast && "fast mode",
    model.fastOff && `fast mode off (${model.fastOff})`,
    model.fallback && `answered by ${model.fallback}, the backup model`,
  ];
  return facts.filter(Boolean).join(", ");
}

function autoDetails({ autoKept, autoReason }: TurnModel): string {
  if (autoKept) return autoReason || "Auto could not choose a model, so the last model ran.";
  return autoReason ? `Picked by Auto: ${autoReason}` : "Picked by Auto";
}

function cacheDetails({ input = 0, cacheRead = 0, cacheWrite = 0 }: Usage): string {
  const [read, written, fresh] = [cacheRead, cacheWrite, Math.max(0, input - cacheRead - cacheWrite)].map(
    formatTokens,
  );
  return `Input: ${read} read from cache, ${written} written to cache, ${fresh} fresh`;
}

function lastReportDetails({ durationMs, usage }: ClosingMessage): string {
  const alone = `${formatDuration(durationMs)}, ${tokenWords(usage ?? {})}`;
  return `Whole turn, from your message to this answer. The last report alone: ${alone}`;
}
