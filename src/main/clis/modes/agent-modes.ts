/** A chat's mode decides whether its agent may change anything, and which standing prompt its turns carry. */
import { join } from "node:path";
import type { OutputMode } from "../../../common/contract/records/clis.ts";
import { stateFolder } from "../../projects/index.ts";
import { BUILD_PROMPT, MAP_PATH, PLANNER_PROMPT, PROOF_DIR } from "./mode-prompts.ts";

interface Mode extends OutputMode {
  prompt: string;
  readOnly: boolean;
}

/** Where a chat's agent keeps what the prompts tell it to keep. */
export interface ModePaths {
  stateDir: string;
  mapPath: string;
  proofDir: string;
}

const ICONS = {
  build: icon(
    '<g transform="rotate(45 10 10)"><rect x="5" y="2.5" width="10" height="5" rx="1.25"/><path d="M10 7.5v10"/></g>',
  ),
  planner: icon('<path d="M2.5 5.5l5-2 5 2 5-2v11l-5 2-5-2-5 2zM7.5 3.5v11M12.5 5.5v11"/>'),
};

const MODES: readonly Mode[] = [
  {
    id: "build",
    label: "Build",
    description: "Makes the change and runs it to prove it works.",
    icon: ICONS.build,
    prompt: BUILD_PROMPT,
    readOnly: false,
  },
  {
    id: "planner",
    label: "Planner",
    description: "Works out the approach and writes it down. Changes nothing.",
    icon: ICONS.planner,
    prompt: PLANNER_PROMPT,
    readOnly: true,
  },
];

export const DEFAULT_MODE = "build";

/** Retired ids that saved chats may still hold, with the mode each became. */
const LEGACY_MODES: Readonly<Record<string, string>> = {
  default: "build",
  engineer: "build",
  concise: "build",
  design: "build",
  gojo: "build",
  research: "planner",
};

/** The current id for any id, old or new; empty for one that names no mode. */
export function resolveModeId(id: unknown): string {
  return findMode(id)?.id ?? "";
}

function findMode(id: unknown): Mode | null {
  const asked = String(id).trim().toLowerCase();
  const current = LEGACY_MODES[asked] ?? asked;
  return MODES.find((mode) => mode.id === current) ?? null;
}

export function isReadOnly(id: unknown): boolean {
  return findMode(id)?.readOnly ?? false;
}

export function menuModes(): OutputMode[] {
  return MODES.map(({ id, label, description, icon }) => ({ id, label, description, icon }));
}

/** The dashboard's start-up argument. */
export function modesArgument(): string {
  const modes = { modes: menuModes(), defaultMode: DEFAULT_MODE, legacyModes: LEGACY_MODES };
  return `--zp-agent-modes=${encodeURIComponent(JSON.stringify(modes))}`;
}

/** Takes the project's own folder, never the chat's: a map kept in a worktree would be deleted with it. */
export function modePaths(projectRoot: string, chatId: string): ModePaths | null {
  if (!projectRoot.trim()) return null;
  const stateDir = stateFolder(projectRoot);
  return {
    stateDir,
    mapPath: join(stateDir, "understanding.md"),
    proofDir: join(stateDir, "proof", chatId.trim().replaceAll(/[^\w.-]/g, "-")),
  };
}

/** Empty for an id that names no mode. */
export function promptForMode(id: unknown, paths?: Partial<ModePaths> | null): string {
  // Functions, because a "$" in a path would otherwise be read as a pattern.
  return (findMode(id)?.prompt ?? "")
    .replaceAll(MAP_PATH, () => paths?.mapPath || ".tamsel/understanding.md")
    .replaceAll(PROOF_DIR, () => paths?.proofDir || ".tamsel/proof");
}

function icon(shapes: string): string {
  return `<svg class="t-icon" viewBox="0 0 20 20" fill="none" stroke="currentColor" stroke-width="1.875" stroke-linecap="round" stroke-linejoin="round" aria-hidden="true">${shapes}</svg>`;
}
