/** Each CLI loads only its own instruction files, so a turn names the others to it. */
import { statSync } from "node:fs";
import { join, resolve } from "node:path";
import type { AgentCli } from "../../common/contract/records/clis.ts";
import { upwardsFrom, upwardsInCheckout } from "../base/files/folders-above.ts";
import { readSmallFile } from "../base/files/small-file.ts";
import type { Environment } from "../base/system.ts";
import { attempt } from "../base/thrown.ts";

export const GUIDES_HEADING = "=== OTHER AGENTS' INSTRUCTIONS ===";

const MAX_COMPARED_BYTES = 60_000;

const WRITTEN_FOR = {
  "CLAUDE.md": "Claude Code",
  "AGENTS.md": "Codex and other agents",
  "GEMINI.md": "Gemini and agy",
};

/** What these CLIs load, up to the top of the checkout. Claude loads its files from every folder above. */
const LOADS_IN_CHECKOUT: Partial<Record<AgentCli, string[]>> = {
  codex: ["AGENTS.md"],
  agy: ["AGENTS.md", "GEMINI.md"],
  opencode: ["AGENTS.md", "CLAUDE.md"],
};

export interface GuidePlace {
  cli: AgentCli;
  cwd: string;
  /** The run's variables, with those of its login. */
  env: Environment;
  home: string;
}

interface InstructionFile {
  file: string;
  /** Whose instructions they are, as the beginning of a sentence. */
  who: string;
  /** Whether the CLI reads the file without being told. */
  isLoaded: boolean;
}

/** The instruction files from the nearest folder outward, then the user's global ones. */
function instructionFiles(place: GuidePlace): InstructionFile[] {
  return [...projectFiles(place), ...globalFiles(place)].filter(({ file }) => hasContent(file));
}

/** One line for each file that the CLI would miss. */
export function guideLines(place: GuidePlace): string[] {
  const files = instructionFiles(place);
  const missed = files.filter(({ isLoaded }) => !isLoaded);
  if (missed.length === 0) return [];

  const firstWithText = new Map<string, string>();
  function earlierCopyOf(file: string): string | undefined {
    const text = readSmallFile(file, MAX_COMPARED_BYTES);
    if (!text?.trim()) return undefined;
    const earlier = firstWithText.get(text);
    if (!earlier) firstWithText.set(text, file);
    return earlier;
  }

  for (const { file, isLoaded } of files) if (isLoaded) earlierCopyOf(file);
  return missed.map(({ file, who }) => {
    const copy = earlierCopyOf(file);
    const how = copy
      ? `Its text is identical to ${copy}. Reuse that text if already supplied or read; otherwise read one copy. Keep this path for relative references.`
      : "Read any content you have not already received or read in this conversation before starting work, and follow it. Read it again only if it changed or needed content is missing.";
    return `• ${who} also apply to you: ${file}. ${how} Where it conflicts with your own instruction files or the user's message, those win.`;
  });
}

export interface InstructionText {
  file: string;
  text: string;
  /** Whether the text was cut short. */
  cut: boolean;
}

/** For a run of the app's own, which opens no files. In it, Claude doesn't load its own ones either. */
export function instructionTexts(place: GuidePlace): InstructionText[] {
  return instructionFiles(place).flatMap(({ file, isLoaded }) => {
    const whole = isLoaded && place.cli !== "claude" ? null : readSmallFile(file);
    if (!whole?.trim()) return [];
    const text = whole.slice(0, MAX_COMPARED_BYTES);
    return [{ file, text, cut: text.length < whole.length }];
  });
}

function projectFiles({ cli, cwd, home }: GuidePlace): InstructionFile[] {
  const above = upwardsFrom(cwd);
  const homeAt = above.indexOf(resolve(home));
  const inCheckout = upwardsInCheckout(cwd);
  return above.slice(0, homeAt < 0 ? undefined : homeAt).flatMap((folder, at) =>
    Object.entries(WRITTEN_FOR).map(([name, reader]) => ({
      file: join(folder, name),
      who: `Project instructions written for ${reader}`,
      isLoaded:
        cli === "claude"
          ? name === "CLAUDE.md"
          : at < inCheckout.length && Boolean(LOADS_IN_CHECKOUT[cli]?.includes(name)),
    })),
  );
}

function globalFiles({ cli, env, home }: GuidePlace): InstructionFile[] {
  const entry = (owner: string, isLoaded: boolean, folder: string, name: string) => ({
    file: join(folder, name),
    who: `The user's global instructions for ${owner}`,
    isLoaded,
  });
  // Grok reads the file of Claude's default login, and knows of no other.
  const readsClaudes = cli === "claude" || (cli === "grok" && !env.CLAUDE_CONFIG_DIR);
  const openCodeFolder = env.OPENCODE_CONFIG_DIR || join(home, ".config", "opencode");
  return [
    entry("Claude Code", readsClaudes, env.CLAUDE_CONFIG_DIR || join(home, ".claude"), "CLAUDE.md"),
    entry("Codex", cli === "codex", env.CODEX_HOME || join(home, ".codex"), "AGENTS.md"),
    entry("agy", cli === "agy", join(home, ".gemini"), "GEMINI.md"),
    entry("OpenCode", cli === "opencode", openCodeFolder, "AGENTS.md"),
  ];
}

function hasContent(file: string): boolean {
  const found = attempt(() => statSync(file));
  return found?.isFile() === true && found.size > 0;
}
