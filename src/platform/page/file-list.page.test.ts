import { assert, person, test, until } from "../../../test/pages/harness.ts";
import { STYLES } from "./dialog-styles.ts";
import { h } from "./elements.ts";
import { createFileList } from "./file-list.ts";
import { showTooltipsIn } from "./tooltips.ts";

test("only a name that is cut off is told in a tooltip, since that lies over the next row", async () => {
  const long = `${"a long name ".repeat(20)}.txt`;
  const files = createFileList({ multiple: false, canSelect: () => true, onSelect() {}, onOpen() {} });
  const dialog = h("dialog", { className: "chooser" }, files.element);
  document.head.append(h("style", { textContent: STYLES }));
  document.body.append(dialog);
  dialog.showModal();
  showTooltipsIn(dialog, 0);
  files.show(
    [long, "notes.txt"].map((name) => ({ name, isFolder: false, changed: 0, size: 1 })),
    "",
  );
  const tip = () => dialog.querySelector(".tip")?.textContent;
  const rest = async (name: string) => {
    await person.move([...dialog.querySelectorAll(".row .name")].find((row) => row.textContent === name)!);
    await new Promise((resolve) => setTimeout(resolve));
  };
  await rest("notes.txt");
  assert.equal(tip(), undefined);
  await rest(long);
  await until(() => tip() === long);
});
