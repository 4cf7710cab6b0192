/**
 * The keys of the page store whose values can't be made again. The main process keeps a copy of them. Every
 * page reads the store itself. At each load of the dashboard it is refilled from the copy, unless the store's
 * own value is newer.
 */
import type { KeptKeys } from "../../common/contract/records/page-store.ts";
import { LAST_APPROVAL_KEY } from "../../common/rules/approvals/agent-approvals.ts";
import { fieldsOf, numberOf, parseJson } from "../../common/rules/loose-json.ts";

/**
 * To have a key kept, add it here and change it through `writeStored` only: the next load undoes any other
 * change.
 */
const KEPT_KEYS = [
  "tamsel_agent_spaces",
  "tamsel_agent_default_removed",
  "tamsel_agent_space_icons",
  "tamsel_agent_space_details",
  "tamsel.workspace.local",
  "tamsel.workspace.defaultName",
  "tamsel.workspace.defaultRemoved",
  "tamsel_wren_chats",
  "tamsel_wren_apps",
  LAST_APPROVAL_KEY,
  "tamsel_agent_last_models",
  "tamsel_agent_model_prefs",
  // Where the user was. A text in a chat that the app doesn't lead back to would look lost.
  "tamsel.workspace.current",
  "tamsel_agent_active_space",
  "tamsel_agent_last_worktree",
  "tamsel_agent_last_chat",
  "tamsel_agent_closed_tabs",
  // How the user has arranged the window, which may be the last thing that they do before they quit.
  "tamsel_agent_tab_order",
  "tamsel_agent_split_panes",
  "tamsel_agent_pane_hidden",
  "tamsel_agent_nav_width",
  "tamsel_agent_pane_split",
  "tamsel_agent_preview_width",
  "tamsel_agent_nav_fs",
  "tamsel_agent_chat_fs",
  "tamsel_agent_chat_navigation",
  "tamsel_agent_code_glass_levels",
  // What the user has written and is saved nowhere else yet.
  "tamsel_agent_unsent_messages",
  "tamsel_agent_unsent_corrections",
  "tamsel_preview_unsaved",
  "tamsel_schedules_unsaved",
  "tamsel_meeting_notes_unsaved",
  "tamsel_meeting_titles_unsaved",
  "tamsel_meeting_summaries_unsaved",
  "tamsel_meeting_question_unsent",
  "tamsel_expansion_unsaved",
];

/** The beginnings of keys that exist once for each project or chat. */
const KEPT_PREFIXES = [
  "tamsel_project_bookmarks_v1:",
  "tamsel-composer-draft:",
  "tamsel-composer-pastes:",
  "tamsel-composer-files:",
  "tamsel_context_notes_typed:",
  "tamsel_shared_memory_unsaved:",
];

const REVISIONS_KEY = "tamsel_kept_revisions";

export interface KeptKeysParts {
  store: Pick<Storage, "getItem" | "setItem" | "removeItem">;
  /**
   * The copy as it was when this page was loaded. If it is missing, nothing is sent to the main process: the
   * store might have been emptied, and would overwrite a fuller copy.
   */
  copy: KeptKeys | undefined;
  keep(keys: KeptKeys): void;
}

/** Must run before anything reads the store. Returns the function to call after each write. */
export function keepKeys({ store, copy, keep }: KeptKeysParts): (name: string, text: string | null) => void {
  /**
   * The keys whose value and revision are known. A key that the store refused to read or refill is missing,
   * and is never sent.
   */
  const known = new Map<string, KeptKeys[string]>();

  function refill(name: string, { [name]: kept }: KeptKeys): void {
    const text = store.getItem(name);
    const revision = numberOf(fieldsOf(parseJson(store.getItem(REVISIONS_KEY) ?? ""))[name]);
    if (kept && kept.revision >= revision && kept.text !== text) {
      if (kept.text === null) store.removeItem(name);
      else store.setItem(name, kept.text);
    }
    // A key that was never copied has no revision yet. With a value, it starts at 1.
    const own = { text, revision: Math.max(revision, text === null ? 0 : 1) };
    known.set(name, kept && kept.revision >= revision ? kept : own);
  }

  function send(names: string[]): void {
    const revisions = [...known].map(([name, { revision }]) => [name, revision]);
    unlessRefused(() => store.setItem(REVISIONS_KEY, JSON.stringify(Object.fromEntries(revisions))));
    if (names.length > 0) keep(Object.fromEntries([...known].filter(([name]) => names.includes(name))));
  }

  if (copy) {
    const found = [...Object.keys(copy), ...Object.keys(store)].filter(hasKeptPrefix);
    const names = [...new Set([...KEPT_KEYS, ...found])];
    for (const name of names) unlessRefused(() => refill(name, copy));
    send(names.filter((name) => (known.get(name)?.revision ?? 0) > (copy[name]?.revision ?? 0)));
  }

  return (name, text) => {
    const isFirst = copy && hasKeptPrefix(name) && !copy[name];
    const before = known.get(name) ?? (isFirst ? { text: null, revision: 0 } : undefined);
    if (!before || before.text === text) return;
    known.set(name, { text, revision: before.revision + 1 });
    send([name]);
  };
}

function hasKeptPrefix(name: string): boolean {
  return KEPT_PREFIXES.some((prefix) => name.startsWith(prefix));
}

/** The store may refuse any read or write. */
function unlessRefused(work: () => void): void {
  try {
    work();
  } catch {}
}
