/** A list of the app's keys. Two of these can be changed, and that is done under Dictation. */
import { h } from "../../../design/elements.ts";
import { dictationKeyName } from "../../../shared/dictation/dictation-key.ts";
import { here, isLinux } from "../../../shared/platform-words.ts";
import type { CreateCard } from "../../../shared/settings-card.ts";
import { group, groups, row, rowButton, rowValue } from "../../../shared/settings-rows.ts";

interface Shortcut {
  title: string;
  description?: string;
  /** As a Mac writes them. A "/" stands between two keys that do opposite things. */
  keys: string[];
  /** The keys on Linux, where the desktop or its input method keeps the usual ones for itself. */
  onLinux?: string[];
  words?: string;
}

const CHATS: Shortcut[] = [
  { title: "New chat", description: "Starts a chat in the project you are looking at.", keys: ["⌘T"] },
  {
    title: "Close tab",
    description: "Closes the open chat. With no tabs left, it closes the window.",
    keys: ["⌘W"],
  },
  { title: "Reopen closed tab", keys: ["⌘⇧T"] },
  { title: "Go to a tab", description: "9 is always the last one.", keys: ["⌘1–9"] },
  { title: "Fork chat", keys: ["⌘F"] },
  {
    title: "Previous or next pane",
    description: "In split view.",
    keys: ["⌘⌥←", "/", "⌘⌥→"],
    onLinux: ["⇧F6", "/", "F6"],
  },
  { title: "Previous chat", keys: ["⌘`"] },
  { title: "Next chat", keys: ["⌘⇧`"] },
  { title: "Hide or show sidebar", keys: ["⌘\\"] },
];

const COMPOSER: Shortcut[] = [
  { title: "Focus the composer", description: "From anywhere in Agents.", keys: ["⌘L"] },
  { title: "Send", description: "Shift + Enter adds a new line.", keys: ["Enter"] },
  { title: "Stop the turn", description: "Or send the first queued message.", keys: ["Esc"] },
  {
    title: "Earlier or later prompt",
    description: "With the cursor in an empty box.",
    keys: ["↑", "/", "↓"],
  },
  { title: "Accept the suggestion", keys: ["Tab"] },
  {
    title: "Attach files",
    keys: ["⌘⇧U"],
    onLinux: ["⌘U"],
    words: "upload attach files file explorer",
  },
  { title: "Attach a screenshot", keys: ["⌘⇧S"] },
  { title: "Attach a photo", keys: ["⌘⇧P"] },
];

const APP: Shortcut[] = [
  { title: "Settings", keys: ["⌘,"] },
  { title: "Zoom in", keys: ["⌘+"] },
  { title: "Zoom out", keys: ["⌘-"] },
  { title: "Actual size", keys: ["⌘0"] },
  { title: "Toggle Radio", keys: ["⌘R"] },
  { title: "Quit", keys: ["⌘Q"] },
];

const VIEWER: Shortcut[] = [
  { title: "Zoom in or out", keys: ["+", "/", "-"] },
  { title: "Fit to window, or actual size", keys: ["0", "/", "1"] },
  { title: "Move around", keys: ["←", "↑", "↓", "→"] },
  { title: "Close", keys: ["Esc"] },
];

export const shortcuts: CreateCard = (dashboard) => {
  const change = () => rowButton("Change", () => dashboard.showView("settings", "dictation"));
  const dictate = shortcutRow(
    { title: "Dictate", description: "Hold to talk, release to paste at the cursor.", keys: ["Fn"] },
    change(),
  );
  const dictionary = shortcutRow(
    { title: "Add to dictionary", description: "Saves the selected word.", keys: ["⌃⌥D"] },
    change(),
  );
  const meeting = shortcutRow({ title: "Ask about this meeting", keys: ["⌘J"] });
  const speech = group("Dictation and meetings", dictate, dictionary, meeting);

  async function readChangeableKeys(): Promise<void> {
    const [key, shortcut] = await Promise.all([dictationKeyName(), window.zpDash.getDictionaryShortcut()]);
    dictate.querySelector("kbd")!.textContent = key;
    dictionary.querySelector("kbd")!.textContent = here(shortcut.display);
  }

  return {
    element: groups(
      listed("Chats and tabs", CHATS),
      listed("Composer", COMPOSER),
      speech,
      listed("View and app", APP),
      listed("Diagram viewer", VIEWER),
    ),
    show: () => speech.hidden || readChangeableKeys().catch(() => {}),
    featuresChanged() {
      const { dictationOffered = false, meetings = false } = dashboard.appFeatures ?? {};
      dictate.hidden = !dictationOffered;
      dictionary.hidden = !dictationOffered || window.zpDash.platform === "win32";
      meeting.hidden = !meetings;
      speech.hidden = !dictationOffered && !meetings;
    },
  };
};

function listed(title: string, all: Shortcut[]): HTMLElement {
  return group(title, ...all.map((one) => shortcutRow(one)));
}

function shortcutRow(
  { title, description, keys, onLinux = keys, words = title }: Shortcut,
  control?: HTMLElement,
): HTMLElement {
  const caps = (isLinux() ? onLinux : keys).map((key) =>
    key === "/" ? rowValue(key) : h("kbd", { class: "t-keycap" }, here(key)),
  );
  return row({ title, description, words: `shortcut keyboard key ${words}` }, ...caps, control);
}
