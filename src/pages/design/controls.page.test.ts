import { assert, frame, person, until } from "../../../test/pages/harness.ts";
import { busy } from "./busy.ts";
import { copyButtonElement, copyConfirm } from "./copy-button.ts";
import { downloadButton } from "./download-button.ts";
import { h } from "./elements.ts";
import { glide } from "./glide.ts";
import { add, one, restingBox, timedTest } from "./page.fixture.ts";
import { segmented } from "./segmented.ts";
import { slider } from "./slider.ts";

const options = [
  { value: "day", label: "Day" },
  { value: "week", label: "Week", count: 3 },
  { value: "month", label: "Month" },
];

function covers(marker: Element, target: Element): boolean {
  const [inner, outer] = [restingBox(marker), target.getBoundingClientRect()];
  return (["left", "top", "width", "height"] as const).every(
    (edge) => Math.abs(inner[edge] - outer[edge]) <= 1,
  );
}

timedTest("a segmented control tells of arrows and new choices, not of silent or repeated ones", async () => {
  const told: string[] = [];
  const control = segmented(add(h("div")), { options, onChange: (value) => told.push(value) });
  assert.equal(document.querySelector('[aria-checked="true"]'), null);
  for (const key of ["Tab", "ArrowLeft", "ArrowRight"]) await person.press(key);
  for (const value of ["day", "week"]) await person.click(one(`[data-value="${value}"]`));
  control.set("month", true);
  assert.deepEqual([told, control.value], [["month", "day", "week"], "month"]);
  assert.deepEqual(
    [...control.el.querySelectorAll("button")].map(({ tabIndex }) => tabIndex),
    [-1, -1, 0],
  );
});

timedTest("its thumb finds the choice after being hidden, and follows a longer count", async () => {
  const control = segmented(add(h("div", { hidden: true })), { options, value: "week" });
  const isPlaced = () => covers(one(".t-seg__thumb"), one('[aria-checked="true"]'));
  await frame();
  control.el.hidden = false;
  await until(isPlaced);
  control.setCount("week", 12345);
  assert.deepEqual([one(".t-seg__count").textContent, isPlaced()], ["12345", true]);
});

timedTest("a slider follows keys and the pointer, within its ends", async () => {
  const told: number[] = [];
  const el = add(h("div", { style: "width: 220px; margin: 100px" }));
  const { set } = slider(el, { onInput: (value) => told.push(value) });
  el.focus();
  for (const key of ["PageUp", "Shift+PageUp", "Shift+ArrowRight", "ArrowDown", "Home", "End"]) {
    set(60, false);
    await person.press(key);
  }
  for (const x of [102, 160, 318]) await person.click({ x, y: 110 });
  assert.deepEqual(told, [70, 100, 65, 59, 0, 100, 0, 25, 100]);
  await person.drag({ x: 300, y: 110 }, { x: 210, y: 400 });
  await person.move({ x: 120, y: 110 });
  assert.deepEqual([el.ariaValueNow, one(".t-slider__knob").getBoundingClientRect().left], ["50", 200]);
  await person.click({ x: 102, y: 110 }, { button: "right" });
  assert.equal(el.ariaValueNow, "50", "a right click");

  const fine = h("div");
  slider(fine, { max: 1, step: 0.1, value: 0.31 });
  assert.equal(fine.ariaValueNow, "0.3");
});

function glideList() {
  const rows = ["a", "b", "c", "d"].map((name) => h("div", { class: "t-row", hidden: name === "b" }, name));
  const list = add(
    h("div", { class: "t-list", style: "height: 60px; overflow: hidden; border-top: 3px solid" }, ...rows),
  );
  const control = glide(list);
  for (const row of rows) row.addEventListener("click", () => control.select(row));
  return { rows, list, control, pill: one(".t-glider") };
}

timedTest("arrows walk a glide list past hidden rows and stop at its ends", async () => {
  const { rows, list, control, pill } = glideList();
  control.select(rows[0], true);
  const walked = [];
  for (const key of ["ArrowUp", "ArrowDown", "ArrowDown", "ArrowDown"]) {
    await person.press(key);
    walked.push(one('[aria-selected="true"]').textContent);
  }
  assert.deepEqual([walked, list.matches(".is-focused")], [["a", "c", "d", "d"], true]);
  list.scrollTop = 30;
  control.place();
  assert.ok(covers(pill, rows[3]!));
  control.select(null);
  assert.equal(pill.style.getPropertyValue("--o"), "0");
});

timedTest("the pill keeps to a row that moves while it follows", async () => {
  const { rows, control, pill } = glideList();
  control.select(rows[2]);
  control.follow(1e6);
  for (let frames = 0; frames < 4; frames++) await frame();
  rows[0]!.style.marginBottom = "7px";
  await frame();
  assert.deepEqual([pill.matches(".is-still"), covers(pill, rows[2]!)], [true, true]);
  control.follow(0);
  await until(() => !pill.matches(".is-still"));
});

timedTest("a busy button keeps its width, starts no second task, and recovers from a failure", async () => {
  const button = add(h("button", { class: "t-btn" }, "Save changes"));
  const { offsetWidth } = button;
  const { promise, reject } = Promise.withResolvers();
  const first = busy(button, promise);
  assert.equal(await busy(button, () => "second"), undefined);
  assert.deepEqual([button.offsetWidth, one(".t-btn__spin").checkVisibility()], [offsetWidth, true]);
  reject(new Error("offline"));
  await assert.rejects(first, /offline/);
  assert.equal(await busy(button, () => "third"), "third");
  assert.deepEqual([button.className, button.querySelectorAll("svg").length], ["t-btn", 1]);
});

timedTest("two copy confirmations in a row end with the tooltip from before", async (turn) => {
  const [button, bare] = [add(copyButtonElement({ tip: "Copy path" })), h("button")];
  await Promise.all([copyConfirm(button), copyConfirm(bare)]);
  await turn(1000);
  await copyConfirm(button);
  await turn(1599);
  assert.deepEqual([button.dataset.tip, button.matches(".is-done")], ["Copied", true]);
  await turn(1);
  assert.deepEqual(
    [button.dataset.tip, button.matches(".is-done"), bare.dataset.tip],
    ["Copy path", false, undefined],
  );
});

timedTest("a copy is confirmed only when the clipboard took it", async () => {
  const button = add(copyButtonElement());
  button.addEventListener("click", () => copyConfirm(button, "taken"), { once: true });
  await person.click(button);
  await until(() => button.matches(".is-done"));

  const refused = copyButtonElement();
  navigator.clipboard.writeText = () => Promise.reject(new Error("refused"));
  await copyConfirm(refused, "lost");
  Reflect.deleteProperty(navigator.clipboard, "writeText");
  assert.equal(refused.matches(".is-done"), false);
});

timedTest("a download can be cancelled until it is done, and not after", async (turn) => {
  const told: string[] = [];
  const slot = add(h("div"));
  const { el, setProgress, done } = downloadButton(slot, {
    onStart: () => told.push("start"),
    onCancel: () => told.push("cancel"),
    onDone: () => told.push("done"),
  });
  const look = () => [el.dataset.state, el.ariaLabel, one(".t-ring").style.getPropertyValue("--p")];
  el.click();
  assert.deepEqual(look(), ["waiting", "Cancel download", "0"]);
  setProgress(1.5);
  assert.deepEqual(look(), ["loading", "Cancel download", "1"]);
  el.click();
  assert.deepEqual(look(), ["idle", "Download", "0"]);
  el.click();
  done();
  el.click();
  await turn(420);
  assert.deepEqual([told, slot.textContent], [["start", "cancel", "start", "done"], "Installed"]);
});
