import { assert, person, test } from "../../../test/pages/harness.ts";

const layer = (): ShadowRoot | null | undefined => top!.document.querySelector(".text-menu")?.shadowRoot;
const enabled = () =>
  [...(layer()?.querySelectorAll<Element>("[aria-disabled=false]") ?? [])].map(
    (row) => row.firstChild!.textContent,
  );

function addField(properties: Partial<HTMLInputElement>): HTMLInputElement {
  const field = document.body.appendChild(document.createElement("input"));
  Object.assign(field, properties);
  field.focus();
  field.select();
  return field;
}

/** The click lands on the text, so that it stays selected. */
function rightClick(field: HTMLElement): Promise<void> {
  const { x, y, height } = field.getBoundingClientRect();
  return person.click({ x: x + 10, y: y + height / 2 }, { button: "right" });
}

const edited = (field: HTMLElement) =>
  new Promise((resolve) => field.addEventListener("input", resolve, { once: true }));

test("the menu offers only what the field allows", async () => {
  const cases: [Partial<HTMLInputElement>, string[]][] = [
    [{ value: "some words" }, ["Cut", "Copy", "Paste", "Select all"]],
    [{ value: "" }, ["Paste"]],
    [{ value: "some words", readOnly: true }, ["Copy", "Select all"]],
    [{ value: "some words", type: "password" }, ["Paste", "Select all"]],
    [{ value: "some words", oncontextmenu: () => false }, []],
    [{ type: "checkbox" }, []],
  ];
  for (const [properties, wanted] of cases) {
    await rightClick(addField(properties));
    assert.deepEqual(enabled(), wanted, JSON.stringify(properties));
    await person.press("Escape");
    assert.equal(layer(), undefined);
  }
});

test("cut, paste and undo work by keys, and the page meets neither those keys nor a lost focus", async () => {
  const field = addField({ value: "some words" });
  const seen: string[] = [];
  field.onblur = () => seen.push("blur");
  field.onkeydown = ({ key }) => void (/^(Arrow|Enter|p)/.test(key) && seen.push(key));
  for (const [key, value] of [
    ["ArrowDown", ""],
    ["p", "some words"],
    ["Home", ""],
  ]) {
    await rightClick(field);
    const done = edited(field);
    await person.press(key!);
    await person.press("Enter");
    await done;
    assert.equal(field.value, value, key);
  }
  assert.deepEqual(seen, []);
});
