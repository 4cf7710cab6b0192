/** A page's own store, as far as this move needs it. */
export interface Store {
  getItem(key: string): string | null;
  setItem(key: string, value: string): void;
}

export interface StoreMigration {
  migrated: number;
  /** The copied keys, without their prefix. */
  moved: string[];
  /** How many values could not be written. */
  failed?: number;
  /** There was no store to work on. */
  skipped?: true;
  alreadyDone?: true;
}

const EARLIER_PREFIX = "quenbar_";
const PREFIX = "tamsel_";
const DONE_KEY = "tamsel_ls_migrated_v1";
const KEYS = [
  "agent_spaces",
  "agent_active_space",
  "agent_active_workspace",
  "agent_last_models",
  "agent_closed_tabs",
  "agent_tab_order",
  "agent_nav_width",
  "agent_pane_split",
  "agent_preview_width",
  "agent_code_glass_levels",
  "agent_prompt_history",
  "life_bar",
  "home_range",
];

/**
 * Copies what the page kept under the product's earlier name, once. It has to run before anything else reads the
 * store, and never throws. The earlier keys stay, so an older build that is opened again still finds its data.
 */
export function migrateLocalStore(
  store: Store | null | undefined,
  log: (line: string) => void,
): StoreMigration {
  if (typeof store?.getItem !== "function") return { migrated: 0, moved: [], skipped: true };
  try {
    if (store.getItem(DONE_KEY)) return { migrated: 0, moved: [], alreadyDone: true };
  } catch {
    return { migrated: 0, moved: [], skipped: true };
  }

  const moved: string[] = [];
  let failed = 0;
  let unread = 0;
  for (const key of KEYS) {
    let value: string;
    try {
      value = store.getItem(EARLIER_PREFIX + key) ?? "";
      if (isBlank(value) || !isBlank(store.getItem(PREFIX + key) ?? "")) continue;
    } catch {
      unread += 1;
      continue;
    }
    try {
      store.setItem(PREFIX + key, value);
      moved.push(key);
    } catch {
      failed += 1;
    }
  }

  try {
    // Without the mark the next load tries again what failed now.
    if (failed + unread === 0) store.setItem(DONE_KEY, "1");
  } catch {}
  try {
    if (moved.length > 0) {
      log(`[tamsel] restored ${moved.length} setting(s) from the previous name: ${moved.join(", ")}`);
    }
  } catch {}
  return { migrated: moved.length, moved, failed };
}

/** Builds that ran before this move existed wrote their empty defaults under the new keys; those may be replaced. */
function isBlank(value: string): boolean {
  return ["", "[]", "{}", "null", "undefined"].includes(value.trim());
}
