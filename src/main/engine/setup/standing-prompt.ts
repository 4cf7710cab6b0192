import { paragraphs } from "../../../common/rules/paragraphs.ts";
import {
  AGY_TURN_REMINDER,
  AGY_WORK_STYLE,
  ASK_RATHER_THAN_ASSUME,
  type ModePaths,
  promptForMode,
  RESPONSE_STYLE,
} from "../../clis/modes/index.ts";

/** Advice on how to work for one CLI's chats: in full when a session begins, then in one line before each message. */
export interface WorkStyle {
  opening: string;
  reminder: string;
}

export const AGY_STYLE: WorkStyle = { opening: AGY_WORK_STYLE, reminder: AGY_TURN_REMINDER };

/** Behind a standing prompt that a session keeps as its system prompt, and so after a change of mode too. */
export const MAY_BE_REPLACED =
  "If a later message names another mode or other approvals, these hold in place of the ones above.";
/** Before the standing prompt of that message. */
export const REPLACES_OLDER =
  "From this message on, the following holds in place of the mode and the approvals that your system prompt names.";

/** The advice to ask goes with full access, not with the mode: there no approval makes the agent ask. */
export function standingPrompt(mode: string | undefined, full: boolean, paths?: ModePaths | null): string {
  return paragraphs(promptForMode(mode, paths), mode && RESPONSE_STYLE, full && ASK_RATHER_THAN_ASSUME);
}

/** For a CLI that takes no standing prompt on its command line. `standing` is empty once the session was told. */
export function withStanding(prompt: string, standing: string, style?: WorkStyle): string {
  const preface = standing ? paragraphs(standing, style?.opening) : style?.reminder;
  return preface ? `${preface}\n\nUser request:\n${prompt}` : prompt;
}

/** Keeps the CLI from taking a slash at the prompt's beginning for that of a command. */
export function asWords(prompt: string): string {
  return prompt.replace(/^\s*\//, "User request:\n$&");
}
