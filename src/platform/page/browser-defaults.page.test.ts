import { assert, person, test } from "../../../test/pages/harness.ts";
import { isBrowserKey } from "./browser-defaults.ts";

test("keys that reload, leave or open windows are the browser's; those that edit are the user's", () => {
  const cases: [keys: string, isMac: boolean, isBrowsers: boolean][] = [
    ["F5", false, true],
    ["F12", false, true],
    ["Shift+F10", false, false],
    ["Alt+F4", false, false],
    ["Shift+Escape", false, true],
    ["Control+Shift+C", false, true],
    ["Control+Shift+Delete", false, true],
    ["Control+Shift+Z", false, false],
    ["Control+Shift+ArrowLeft", false, false],
    ["Control+с", false, false],
    ["Alt+Shift+I", false, true],
    ["Meta+Alt+i", true, true],
    ["Meta+Shift+Backspace", true, true],
    ["BrowserRefresh", false, true],
    ["Control+r", false, true],
    ["Control+n", false, true],
    ["Control+p", true, false],
    ["Control+c", false, false],
    ["Control+ArrowLeft", false, false],
    ["Control+Alt+@", false, false],
    ["Alt+ArrowLeft", false, true],
    ["Alt+ArrowLeft", true, false],
    ["Alt+ArrowDown", false, false],
    ["Meta+r", true, true],
    ["Meta+v", true, false],
    ["Meta+q", true, false],
    ["n", false, false],
  ];
  for (const [keys, isMac, isBrowsers] of cases) {
    const parts = keys.split("+");
    const held = (name: string) => parts.slice(0, -1).includes(name);
    const event = new KeyboardEvent("keydown", {
      key: parts.at(-1)!,
      // The Cyrillic letter lies where a Latin keyboard has its C.
      code: keys.endsWith("с") ? "KeyC" : "",
      shiftKey: held("Shift"),
      altKey: held("Alt"),
      ctrlKey: held("Control"),
      metaKey: held("Meta"),
    });
    assert.equal(isBrowserKey(event, isMac), isBrowsers, `${keys} ${isMac ? "on a Mac" : ""}`);
  }
});

test("the page has its turn first, and typing stays typing", async () => {
  const field = document.createElement("textarea");
  document.body.append(field);
  field.focus();
  const heard: [string, boolean][] = [];
  const hear = (event: KeyboardEvent) => void heard.push([event.key, event.defaultPrevented]);
  window.addEventListener("keydown", hear);
  await person.type("hi");
  await person.press("F5");
  window.removeEventListener("keydown", hear);
  assert.equal(field.value, "hi");
  assert.deepEqual(heard, [
    ["h", false],
    ["i", false],
    ["F5", false],
  ]);
});

test("a key that the page keeps from travelling on doesn't reach the browser either", async () => {
  const field = document.body.appendChild(document.createElement("input"));
  field.focus();
  let pressed: Event | undefined;
  field.addEventListener("keydown", (event) => {
    event.stopPropagation();
    pressed = event;
  });
  await person.press("F5");
  assert.equal(pressed?.defaultPrevented, true);
});

test("the wheel can't zoom the browser while Control may be held, wherever the focus goes", () => {
  const wheel = { ctrlKey: true, cancelable: true };
  const canZoom = () => window.dispatchEvent(new WheelEvent("wheel", wheel));
  const press = (type: string, ctrlKey: boolean) =>
    window.dispatchEvent(new KeyboardEvent(type, { key: "Control", ctrlKey }));
  const [field, other, webPage] = [1, 2, 3].map(() =>
    document.body.appendChild(document.createElement("input")),
  );
  webPage!.setAttribute("data-keys-unheard", "");
  const steps: [act: () => unknown, canZoom: boolean][] = [
    [() => field!.focus(), true],
    [() => press("keydown", true), false],
    [() => other!.focus(), false],
    [() => press("keyup", false), true],
    [() => webPage!.focus(), false],
    [() => field!.focus(), true],
  ];
  for (const [at, [act, expected]] of steps.entries()) {
    act();
    assert.equal(canZoom(), expected, `after step ${at + 1}`);
  }
});
