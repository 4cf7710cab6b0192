import { assert, person, test } from "../../../test/pages/harness.ts";
import { justBeforePress } from "../../pages/design/page.fixture.ts";
import type { FromDialog } from "../chromium/dialogs/messages.ts";
import { drawChooser } from "./chooser.ts";

test("neither an Enter too many nor a name that isn't there chooses the folder that the box begins in", async () => {
  const told: FromDialog[] = [];
  const post = (message: FromDialog) => void told.push(message);
  const box = drawChooser(
    {
      id: 1,
      alone: false,
      kind: "open",
      title: "Choose a folder",
      buttonLabel: "Choose",
      chooses: "folder",
      multiple: false,
      filters: [],
      showHidden: false,
      canCreateFolder: false,
    },
    post,
  );
  document.body.append(box.element);
  box.element.showModal();
  const steps = [{ name: "ada", path: "/home/ada" }];
  const folder = { path: "/home/ada", steps, places: [], entries: [], selected: "" };
  await justBeforePress(() => box.receive({ kind: "folder", folder }));
  const list = document.querySelector("[role=listbox]")!;
  assert.ok(list.matches(":focus:not(:focus-visible)"), "the list has the keyboard, and no frame");
  await person.press("Enter");
  await person.type("zebra\n\n");
  assert.deepEqual(told, [{ kind: "begin" }]);
  for (const key of ["ArrowDown", "Enter"]) await person.press(key);
  assert.deepEqual(told.at(-1), { kind: "choose", names: [] });
});
