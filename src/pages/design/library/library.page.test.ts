import "./library.css";
import { assert, frame, person, picture, test, until } from "../../../../test/pages/harness.ts";
import { overlap } from "../../../common/rules/diagrams/layout.ts";
import type { Extent } from "../../../common/rules/diagrams/sizes.ts";
import { THEMES } from "../../../common/rules/looks/agent-appearance.ts";
import { dialog } from "../dialog.ts";
import { installDesign } from "../ui.ts";
import { contrastOf, TEXT_COLOURS } from "./contrast.ts";
import { openLibrary } from "./library.ts";
import { sampleDrawing } from "./sample-drawing.ts";
import { find, findAll } from "./section.ts";

const SYNTAX = ["key", "str", "num", "fn", "com"].map((kind) => `--syn-${kind}`);
const { dataset } = document.documentElement;
const selectedSection = () => find(document, 'nav [aria-selected="true"]').textContent;

installDesign(window);

async function openIn(theme: string) {
  dataset.agentTheme = theme;
  dataset.motion = "reduced";
  const library = openLibrary(document.body.appendChild(document.createElement("div")));
  await frame();
  await document.fonts.ready;
  await until(() => document.querySelector("[data-tip-auto]"));
  return library;
}

for (const { id: theme, name } of THEMES) {
  test(`${name}: all text keeps 4.5:1, and nothing overflows in a wide or a narrow window`, async () => {
    await person.resize(1240, 900);
    const library = await openIn(theme);
    assert.deepEqual(
      library.contrast().filter(({ ratio }) => ratio < 4.5),
      [],
    );
    const more = [
      ...["--c-popover", "--c-composer", "--c-selected", "--c-bubble", "--c-rail"].map((bg) => ({
        bg,
        texts: [...TEXT_COLOURS, "--amber", "--ai"],
      })),
      { bg: "--code-bg", texts: SYNTAX },
    ];
    assert.deepEqual(
      more.flatMap(({ bg, texts }) =>
        texts.filter((fg) => contrastOf(fg, bg) < 4.5).map((fg) => `${fg} on ${bg}`),
      ),
      [],
    );
    assert.deepEqual(library.layoutIssues(), []);
    await picture(`${theme}-top`);
    await person.resize(820, 700);
    assert.deepEqual(library.layoutIssues(), []);
  });
}

/** Each see-through fill, the texts that stand on it, and the surfaces it is laid over. */
const ANYWHERE = ["--c-content", "--c-panel", "--c-raised", "--c-popover", "--c-composer"];
const WASHES: [wash: string, texts: string[], surfaces: string[]][] = [
  ["--accent-tint", ["--accent-text"], [...ANYWHERE, "--c-selected"]],
  ["--amber-tint", ["--amber"], [...ANYWHERE, "--c-selected"]],
  ["--ai-tint", ["--ai"], [...ANYWHERE, "--c-selected"]],
  ["--danger-tint", ["--danger", "--recording-text"], [...ANYWHERE, "--c-selected"]],
  ["--danger-tint-press", ["--danger"], ANYWHERE],
  ["--c-hover", ["--t-3"], ANYWHERE],
  ["--c-fill", ["--t-2", "--t-3"], ANYWHERE],
  ["--c-fill-press", ["--t-1"], ANYWHERE],
  ["--c-fill-hover", ["--t-2", "--danger"], ["--c-popover"]],
  ["--syn-add", SYNTAX, ["--code-bg"]],
  ["--syn-del", SYNTAX, ["--code-bg"]],
];

test("text keeps 4.5:1 on the see-through fills too: badges, buttons, a menu's highlight, changed lines", () => {
  const faint = THEMES.flatMap(({ id }) => {
    dataset.agentTheme = id;
    return WASHES.flatMap(([wash, texts, surfaces]) =>
      texts
        .flatMap((fg) => surfaces.map((bg) => ({ fg, bg, ratio: contrastOf(fg, bg, wash) })))
        .filter(({ ratio }) => ratio < 4.5)
        .map(({ fg, bg, ratio }) => `${id}: ${fg} on ${wash} over ${bg} is ${ratio.toFixed(2)}`),
    );
  });
  assert.deepEqual(faint, []);
});

test("for eyes that need more contrast, quiet words have 7:1 and edges 3:1", () => {
  const wishes = [...document.styleSheets]
    .flatMap((sheet) => [...sheet.cssRules])
    .filter((rule) => rule instanceof CSSMediaRule && rule.conditionText.includes("prefers-contrast"));
  assert.ok(wishes.length > 0);
  for (const { media } of wishes as CSSMediaRule[]) media.mediaText = "all";
  const faint = THEMES.flatMap(({ id }) => {
    dataset.agentTheme = id;
    const least = { "--t-2": 7, "--t-3": 7, "--c-line": 3, "--c-line-strong": 3 };
    return Object.entries(least).flatMap(([colour, ratio]) =>
      ["--c-content", "--c-panel", "--c-popover"]
        .filter((surface) => contrastOf(colour, surface) < ratio)
        .map((surface) => `${id}: ${colour} on ${surface}`),
    );
  });
  for (const { media } of wishes as CSSMediaRule[]) media.mediaText = "(prefers-contrast: more)";
  assert.deepEqual(faint, []);
});

test("the checks notice faint text, a row too wide and a label too long", async () => {
  const library = await openIn("tamsel");
  find(document, "#lists .t-row").style.width = "600px";
  find(document, "#demo-save").style.width = "40px";
  assert.deepEqual(
    library.layoutIssues().map((issue) => issue.slice(0, 29)),
    ["row wider than its list: main", "label overflows: Save changes"],
  );
  document.body.style.cssText = "--t-3: #777777; --c-raised: #ffffff";
  const { ratio } = library.contrast().find(({ fg, bg }) => fg === "--t-3" && bg === "--c-raised")!;
  document.body.style.cssText = "";
  assert.equal(ratio, 4.48);
});

test("the navigation follows the scroll, and a click on it scrolls", async () => {
  const library = await openIn("tamsel");
  library.scrollTo("notices");
  await until(() => selectedSection() === "Notices");
  find(document, "main").scrollTop = 1e6;
  await until(() => selectedSection() === "Motion");
  await person.click(findAll(document, "nav .t-row")[3]!);
  assert.deepEqual(
    [selectedSection(), Math.round(find(document, "#fields").getBoundingClientRect().top)],
    ["Fields", 24],
  );
});

test("in the sample drawing every word has room, and no label lies over a box or another label", () => {
  const nodes = [...sampleDrawing().nodes.values()];
  assert.deepEqual(
    nodes.filter(({ h, textHeight, widest, inner }) => textHeight > h || widest > inner),
    [],
  );
  const extents = [
    ...nodes.map(({ x, y, w, h }): Extent => [x, y, x + w, y + h]),
    ...sampleDrawing().labels.map(({ box }) => box),
  ];
  assert.deepEqual(
    extents.filter((one) => extents.some((other) => one !== other && overlap(one, other))),
    [],
  );
});

test("the sample sheet takes only a proper name, and ends in a toast", async () => {
  const library = await openIn("tamsel");
  library.openSheet();
  await until(() => document.activeElement?.id === "demo-project");
  await person.type("my ");
  assert.match(find(document, ".t-dialog .t-field-msg").textContent, /no spaces/);
  assert.ok(find(document, ".t-dialog .t-btn--primary").matches(":disabled"));
  for (const key of ["Backspace", "Enter"]) await person.press(key);
  await until(() => !dialog.isOpen());
  assert.equal(find(document, ".t-hud").textContent, "Created project");
});

test("a slow button that is pressed again tells of no result before its work is over", async () => {
  await openIn("tamsel");
  const save = find(document, "#demo-save");
  save.click();
  save.click();
  await Promise.resolve().then().then();
  assert.equal(find(document, "#buttons .result").textContent, "");
});
