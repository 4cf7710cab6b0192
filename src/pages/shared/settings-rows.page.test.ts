import "../dashboard/dashboard.css";
import { ScriptedBridge } from "../../../test/pages/agents/bridge.ts";
import { assert, person, test, until } from "../../../test/pages/harness.ts";
import { group, switchRow } from "./settings-rows.ts";

new ScriptedBridge().reset();

function open() {
  const saves: PromiseWithResolvers<void>[] = [];
  const row = switchRow({ title: "Sounds" }, false, () => {
    saves.push(Promise.withResolvers());
    return saves.at(-1)!.promise;
  });
  document.body.replaceChildren(group("Alerts", row.element));
  document.body.style.display = "block";
  return { ...row, saves };
}

test("a switch flips at once, and goes back with a word when the save fails", async () => {
  const { button, saves, show } = open();
  await person.click(button);
  show(false);
  assert.equal(button.ariaChecked, "true", "a reading from before the click");
  saves[0]!.reject(new Error("full"));
  await until(() => button.ariaChecked === "false");
  assert.equal(document.getElementById("toast")?.textContent, `Couldn't save "Sounds". Try again.`);
});

test("a click on a row turns its switch, once", async () => {
  const { element, button, saves } = open();
  await person.click(element.querySelector<HTMLElement>(".settings-row-title")!);
  assert.deepEqual([button.ariaChecked, saves.length], ["true", 1]);
  await person.click(button);
  assert.deepEqual([button.ariaChecked, saves.length], ["false", 2]);
});

test("after two quick clicks that both fail, the switch shows what is stored", async () => {
  const { button, saves } = open();
  await person.click(button);
  await person.click(button);
  for (const save of saves) save.reject(new Error("full"));
  await until(() => document.getElementById("toast"));
  assert.equal(button.ariaChecked, "false");
});
