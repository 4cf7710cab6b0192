/** The switch for English learning, on pages where it can help. */
import type { EnglishSettings } from "../../../../../common/contract/records/english.ts";
import { isWatchPage } from "../../../../../common/rules/videos/watch-page.ts";
import { describe } from "../../../../design/elements.ts";
import { iconButton } from "../../../../design/icon-button.ts";
import { answerOf } from "../../../../shared/main-answers.ts";
import { flashNote } from "../../model/notes.ts";
import { redrawPreview } from "../../model/preview/column.ts";
import type { PreviewTab } from "../../model/preview/tabs.ts";
import { chatOnScreen } from "./english-chat.ts";

export function createEnglishButton() {
  let isOn = false;
  const button = iconButton("note", "English learning", press, "agentPreviewEnglish");
  const apply = ({ enabled }: EnglishSettings) => {
    isOn = enabled;
    redrawPreview();
  };
  window.zpAgent.onEnglishSettings(apply);
  void answerOf(window.zpAgent.englishGet()).then((answer) => answer.ok && apply(answer.settings));

  async function press(): Promise<void> {
    const chat = chatOnScreen();
    button.disabled = true;
    const answer = await answerOf(window.zpAgent.englishSet({ enabled: !isOn, ...chat }));
    button.disabled = false;
    if (!answer.ok) return flashNote(answer.error || "English learning could not be changed.", "error");
    apply(answer.settings);
    if (isOn && !chat) flashNote("Open an agent chat too: English learning uses its AI for word meanings.");
  }

  return {
    button,
    update({ url = "" }: PreviewTab): void {
      button.hidden = !isWatchPage(url);
      button.ariaPressed = String(isOn);
      describe(
        button,
        isOn
          ? "English learning is on. Turn it off"
          : "English learning: pause the video and click a word to see its meaning",
      );
    },
  };
}
