/** Reads the Markdown of Claude's own /context screen. */
import type { ContextReport } from "../../common/contract/records/chat-message.ts";

const UNITS: Record<string, number> = { k: 1e3, m: 1e6 };
const HEADING = /^#{2,4} /;

/** Null when the screen has changed its shape, so that no card shows zeros as Claude's figures. */
export function parseClaudeContextMarkdown(markdown: string): ContextReport["native"] {
  const lines = markdown.split("\n").map((line) => line.trim());
  const after = (label: string) =>
    lines
      .find((line) => line.toLowerCase().startsWith(label))
      ?.slice(label.length)
      .trim() ?? "";
  const [used = 0, window = 0] = after("**tokens:**").split("/").map(parseTokenFigure);

  const start = lines.findIndex((line) => HEADING.test(line) && /usage by category/i.test(line));
  const end = lines.findIndex((line, at) => at > start && HEADING.test(line));
  const table = start < 0 ? [] : lines.slice(start + 1, end < 0 ? undefined : end);
  const rows = table.flatMap((line) => {
    const cells = line.startsWith("|") ? line.split("|").slice(1, -1) : [];
    const [label = "", tokens, share = ""] = cells.map((cell) => cell.trim());
    if (tokens === undefined || /^(?::?-+:?|category)$/i.test(label)) return [];
    return { label, tokens: parseTokenFigure(tokens), share: (Number.parseFloat(share) || 0) / 100 };
  });
  return used > 0 || rows.length > 0 ? { model: after("**model:**"), used, window, rows } : null;
}

/** "29.5k", "1,234", "< 20". 0 for a text that holds no figure. */
function parseTokenFigure(printed: string): number {
  const figure = /^[~<>≈\s]*(\d+(?:\.\d+)?)\s*([km]?)(?![\w.])/.exec(
    printed.replaceAll(",", "").toLowerCase(),
  );
  return figure ? Math.round(Number(figure[1]) * (UNITS[figure[2] ?? ""] ?? 1)) : 0;
}
