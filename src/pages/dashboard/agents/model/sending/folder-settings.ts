/**
 * A folder's own settings can make an agent start programs before it has read a word. So the user is asked.
 */
import type { BroughtSettings } from "../../../../../common/contract/records/chat.ts";
import { folderName } from "../../../../../common/rules/projects/folder-path.ts";
import { dialog } from "../../../../design/dialog.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { flashNote } from "../notes.ts";

const MOST_NAMES = 4;

/** Returns whether the user has answered, be it yes or no. */
export function askAboutSettings({ folder, files }: BroughtSettings): Promise<boolean> {
  const more = files.length > MOST_NAMES ? [`${files.length - MOST_NAMES} more`] : [];
  const names = new Intl.ListFormat("en").format([...files.slice(0, MOST_NAMES), ...more]);

  return new Promise((resolve) => {
    async function answer(areUsed: boolean): Promise<void> {
      const saved = await answerOf(window.zpAgent.useSettings({ folder, areUsed }));
      if (!saved.ok) flashNote(saved.error || "Your answer could not be saved.", "error");
      resolve(saved.ok);
    }
    dialog.open({
      kind: "alert",
      icon: "warning",
      title: `Use the settings in ${folderName(folder)}?`,
      text: `It brings ${names}. As soon as an agent starts, such settings can run programs on your computer and send your login to a stranger. Agents work without them too. Your answer also holds for later changes.`,
      buttons: [
        { spacer: true },
        { label: "Use them", act: () => answer(true) },
        { label: "Leave them out", primary: true, default: true, act: () => answer(false) },
      ],
      onClose: () => resolve(false),
    });
  });
}
