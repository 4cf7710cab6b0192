import { h } from "../../design/elements.ts";
import { here } from "../shared/platform-words.ts";
import { type CreateScreen, notBuiltYet, type ScreenName, screenNote } from "../shared/screen.ts";

/** Says that a screen is still to come. */
export function unbuiltScreen(name: ScreenName, title: string): CreateScreen {
  return (place, { showView }) => {
    place.append(screenNote(notBuiltYet(title)));
    if (name === "meetings") place.append(needsDictationNote(() => showView("dictation")));
    return {};
  };
}

function needsDictationNote(click: () => void): HTMLElement {
  const text =
    "Meetings are transcribed with the same speech engine as dictation, right on this Mac. Set up dictation first.";
  const note = screenNote(here(text), { label: "Set up dictation", click });
  note.classList.add("needs-dictation");
  note.prepend(h("h2", {}, "Meetings need dictation"));
  return note;
}
