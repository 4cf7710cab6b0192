/** The kind of work a chat is, which chooses its face in every list. */
import type { SavedKind } from "../../contract/records/chat.ts";

/** "plan" is never saved: it follows the chat's mode. */
export type ChatKind = SavedKind | "plan";

const SAVED_KINDS: readonly SavedKind[] = ["fix", "design", "build"];
const READ_CHARS = 2000;

const FIX_WORDS = wholeWords([
  "fix(?:es|ed|ing)?",
  "bug(?:s|gy)?",
  "debug(?:s|ged|ging)?",
  "\\w*errors?",
  "crash(?:es|ed|ing)?",
  "broken",
  "fail(?:s|ed|ing|ures?)?",
  "regressions?",
  "exceptions?",
  "traceback",
  "stack ?trace",
  "not working",
  "(?:does|do|did|is|are|was)(?:n['’]t| not) work(?:s|ing)?",
  "(?:won['’]t|can['’]t|cannot) work",
  "glitch(?:es|y)?",
  "freez(?:es?|ing)",
  "frozen",
  "hangs",
  "stuck",
]);

const DESIGN_WORDS = wholeWords([
  "design(?:s|ers?|ed|ing)?",
  "redesign(?:ed|ing)?",
  "u[ix]",
  "colou?rs?",
  "icons?",
  "layouts?",
  "(?:re-?)?styl(?:e[sd]?|ing)",
  "css",
  "fonts?",
  "typography",
  "themes?",
  "spacing",
  "padding",
  "margins?",
  "animat(?:ions?|e)",
  "mock-?ups?",
  "figma",
  "logos?",
  "buttons?",
  "visual(?:s|ly)?",
  "pixels?",
  "align(?:ed|ment)?",
  "responsive",
  "dark mode",
  "look and feel",
  "landing page",
  "screens?",
]);

export function chatCategory(chat?: { mode?: string; category?: string; title?: string } | null): ChatKind {
  const mode = chat?.mode?.trim().toLowerCase();
  // "research" is what older releases called the Planner.
  if (mode === "planner" || mode === "research") return "plan";
  return savedCategory(chat?.category) || classify(chat?.title);
}

/** The kind a piece of text asks for. */
export function classify(text?: string | null): SavedKind {
  const start = (text ?? "").slice(0, READ_CHARS);
  const fixes = start.match(FIX_WORDS)?.length ?? 0;
  const designs = start.match(DESIGN_WORDS)?.length ?? 0;
  if (designs > fixes) return "design";
  return fixes > 0 ? "fix" : "build";
}

/** What a chat file holds as its kind; empty when that is none of the saved ones. */
export function savedCategory(value: unknown): SavedKind | "" {
  const id = typeof value === "string" ? value.trim().toLowerCase() : "";
  return SAVED_KINDS.find((kind) => kind === id) ?? "";
}

function wholeWords(forms: string[]): RegExp {
  return new RegExp(`\\b(?:${forms.join("|")})\\b`, "gi");
}
