/** A chat's notes, and the variables that agents get. */
import type { Answer } from "../../../../common/contract/answers.ts";
import type { EnvVariable } from "../../../../common/contract/records/clis.ts";
import { menu } from "../../../design/menu.ts";
import { answerOf } from "../../../shared/main-answers.ts";
import { addressOf } from "../model/chats/listed-chats.ts";
import { showScreen } from "../model/other-screens.ts";
import { focusedPane } from "../model/panes.ts";
import { saveTypedNotes, showSavedNotes } from "../side-tools/notes.ts";
import { openEnvPanel, refreshEnvPanel, sharedScope } from "../side-tools/variables.ts";
import { NO_PROJECT_FOLDER } from "./reading-chats.ts";

const NO_PROJECT = { ok: false, error: "Open a project first." } as const;

/** A chat's notes, with what stands in an open panel but isn't saved yet. */
export async function notes(chatId: string): Promise<Answer<{ notes: string; max: number }>> {
  const address = addressOf(chatId);
  if (!address?.repoPath) return NO_PROJECT_FOLDER;
  saveTypedNotes();
  const answer = await answerOf(window.zpAgent.chatNotes(address));
  return answer.ok ? answer : { ok: false, error: answer.error || "Could not read the notes." };
}

export async function setNotes(chatId: string, text: string): Promise<Answer> {
  const address = addressOf(chatId);
  if (!address?.repoPath) return NO_PROJECT_FOLDER;
  // An open panel would write its own text over these.
  if (menu.element()?.classList.contains("agent-notes")) menu.close(true);
  const answer = await answerOf(window.zpAgent.chatSetNotes({ ...address, notes: text }));
  if (!answer.ok) return { ok: false, error: answer.error || "The notes were not saved." };
  showSavedNotes(chatId, text, answer.hasNotes);
  return { ok: true };
}

export function envScope() {
  return sharedScope()?.payload ?? null;
}

/** The variables that chats share, without the values of secrets. */
export async function envList(): Promise<Answer<{ folder: string; vars: EnvVariable[] }>> {
  const scope = sharedScope();
  if (!scope?.payload) return NO_PROJECT;
  const answer = await answerOf(window.zpAgent.envList(scope.payload));
  if (!answer.ok) return { ok: false, error: answer.error || "Could not read the variables." };
  const vars = answer.vars.map((variable) => (variable.secret ? { ...variable, value: "" } : variable));
  return { ok: true, folder: scope.label, vars };
}

export async function envSet(name: string, value: string): Promise<Answer<{ folder: string }>> {
  const scope = sharedScope();
  if (!scope?.payload) return NO_PROJECT;
  const answer = await answerOf(window.zpAgent.envSet({ ...scope.payload, name, value, secret: false }));
  if (!answer.ok) return { ok: false, error: answer.error || "Could not save it." };
  refreshEnvPanel();
  return { ok: true, folder: scope.label };
}

/** Opens the panel with the name filled in, for the user to type the value. */
export function envAsk(name: string): Answer<{ folder: string }> {
  const scope = sharedScope();
  if (!scope) return NO_PROJECT;
  void showScreen("agents");
  openEnvPanel(focusedPane().part("agentEnvBtn"), name);
  return { ok: true, folder: scope.label };
}
