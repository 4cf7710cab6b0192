import type { ChatRecord } from "../../../../../common/contract/records/chat.ts";
import { UNTITLED } from "../../../../../common/rules/chats/agent-chat-name.ts";
import { newChatCoder, newChatReviewer } from "../../../../../common/rules/clis/agent-model-prefs.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { switches } from "../../../../shared/switches.ts";
import { activeChatRecord, activeSpace, activeWorktree } from "../chats/selection.ts";
import { flashNote } from "../notes.ts";
import { currentEffort, pickedModel } from "../settings/composer-settings.ts";
import { agentsKnown } from "../settings/model-catalog.ts";
import { modelPrefs, runnableChoices } from "../settings/model-choices.ts";
import { readReviewerModel } from "../settings/model-memory.ts";
import { isDefaultSpace } from "./default-project.ts";
import { addAgentWorktree } from "./project-rows.ts";
import { refuseNewChat, startChat } from "./start-chat.ts";

/** Review and speed cost extra, so a new chat doesn't take them over from the one on screen. */
const NO_EXTRAS = {
  reviewerChoiceId: "",
  reviewerEffort: "",
  fast: false,
  ultrafast: false,
  reviewerFast: false,
  reviewerUltrafast: false,
} as const;

/**
 * Makes a chat and opens it, asking nothing: it gets its name from its work. It is made where the user stands, or at the
 * top level of another project.
 */
export async function createUntitledAgent(
  isElsewhere?: () => boolean,
  space = activeSpace(),
): Promise<ChatRecord | undefined> {
  const spaceOnScreen = activeSpace()?.id;
  if (runnableChoices().length === 0) {
    await agentsKnown();
    if (isElsewhere?.() || activeSpace()?.id !== spaceOnScreen) return undefined;
  }
  if (!space) return refuse("Choose a project first.");
  if (!space.path) return refuse("That project has no folder yet.");
  if (refuseNewChat()) return undefined;

  const chatOnScreen = activeChatRecord();
  const picked = pickedModel(chatOnScreen, "agent");
  // Without a chat on screen, the composer shows the defaults already.
  const coder = chatOnScreen && newChatCoder(runnableChoices(), modelPrefs(), picked);
  const reviewer = chatOnScreen && newChatReviewer(runnableChoices(), modelPrefs(), readReviewerModel());
  const coderChoiceId = coder?.choiceId ?? picked;
  // Taken now: the user may go elsewhere while the session is prepared.
  const getsWorktree = switches.agentNewWorktree && !isDefaultSpace(space);
  const openRow = space.id === spaceOnScreen ? activeWorktree() : null;
  const row = openRow ?? (getsWorktree ? await addAgentWorktree(space) : null);
  const cwd = (row ?? space).path;
  const session = await answerOf(
    window.zpAgent.prepareAgent({
      repoPath: space.path,
      agentName: UNTITLED,
      useWorktree: false,
      cwd,
      coderChoiceId,
      reviewerChoiceId: "",
      fullPermissions: true,
    }),
  );
  if (!session.ok) return refuse(session.error || "Could not set that up.");

  const options = {
    agentName: UNTITLED,
    coderChoiceId,
    cwd,
    worktreeId: row?.id ?? "",
    branchSlug: row?.branchSlug || session.branchSlug,
    env: session.env,
    ...(coder && { effort: coder.effort }),
    ...(chatOnScreen && NO_EXTRAS),
    ...(reviewer && {
      reviewerChoiceId: reviewer.choiceId,
      // If Settings names no level, the one last used.
      reviewerEffort: reviewer.effort || currentEffort(null, "reviewer", reviewer.choiceId),
    }),
  };
  return startChat(space, chatOnScreen, options, isElsewhere);
}

export function refuse(why: string): undefined {
  flashNote(why, "error");
}
