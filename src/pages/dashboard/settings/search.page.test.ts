import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import { bridge, control, openSettings, seen, texts } from "./settings.fixture.ts";

const rows = () => texts(".settings-row-title");

async function search(query: string): Promise<void> {
  await person.press("Control+F");
  await person.type(query);
}

test("a row is found by its text, its further words and its section, unless it is not offered", async () => {
  await openSettings("general");
  const cases: [query: string, found: string[]][] = [
    ["SLEEP", ["Caffeinate"]],
    ["caffeinate agents", ["Caffeinate"]],
    ["ubuntu", ["Theme"]],
    ["keyboard quit", ["Quit"]],
    ["account email", ["Logged in as"]],
    ["read meetings", []],
    ["transparency", []],
    ["hands-free", []],
  ];
  for (const [query, found] of cases) {
    await search(query);
    assert.deepEqual(rows(), found, query);
  }
});

test("every row that a section shows is found by its title, before that section was opened", async () => {
  const scene = {
    platform: "darwin",
    features: { dictation: true, dictationOffered: true, meetings: true },
  } as const;
  await openSettings("general", scene);
  const titles = seen("[role=tab]").flatMap((tab) => {
    tab.click();
    return rows();
  });
  assert.ok(titles.length > 40);
  await openSettings("general", scene);
  const field = control<HTMLInputElement>("Search settings");
  for (const title of titles) {
    field.value = title;
    field.dispatchEvent(new Event("input"));
    assert.ok(rows().includes(title), title);
  }
});

test("a result is the live control, with its matches marked and counted", async () => {
  await openSettings("general");
  await search("copy select");
  assert.deepEqual(texts(".t-page-sub"), ['1 setting matches "copy select". Change it right here.']);
  assert.deepEqual([...CSS.highlights.get("settings-search")!].map(String), ["Copy", "select", "Select"]);
  await person.click(control("Copy on select"));
  assert.deepEqual(bridge.calls("setAgentSelectionCopy"), [[false]]);
  await search("size");
  await assertAccessible("results");
  await picture("settings-search");
});

test("a row that appears while the search runs becomes a result", async () => {
  const frame = await openSettings("general");
  await search("read meetings");
  frame.applyAppFeatures({ meetings: true, dictationOffered: false });
  assert.deepEqual(rows(), ["Agents can read meetings"]);
});

test("a search without results says so, and Escape brings back the section that was open", async () => {
  await openSettings("shortcuts");
  await search(" Zzz ");
  assert.deepEqual([texts("h2"), texts(".t-empty__title")], [[], ['No settings match "Zzz"']]);
  await assertAccessible("no results");
  await person.press("Escape");
  assert.deepEqual(
    [texts("h2"), rows()[0], CSS.highlights.has("settings-search")],
    [["Shortcuts"], "New chat", false],
  );
});

test("a section's heading opens it at the first result, where the keyboard goes on", async () => {
  const frame = await openSettings("general");
  await search("chat text size");
  await person.click(control("Open Agents"));
  assert.deepEqual([texts("h2"), control<HTMLInputElement>("Search settings").value], [["Agents"], ""]);
  assert.equal(document.activeElement?.ariaLabel, "Sidebar text size");
  await until(() => document.activeElement!.getBoundingClientRect().bottom < innerHeight);

  await frame.showView("agents");
  assert.ok(
    window.dispatchEvent(new KeyboardEvent("keydown", { key: "f", ctrlKey: true, cancelable: true })),
  );
});
