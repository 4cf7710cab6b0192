import { assert, test } from "../../../test/pages/harness.ts";
import { AGENT_CLIS } from "../../common/rules/clis/agent-clis.ts";
import { agentIconElement, agentRowLabel, setAgentIconState, TamselAgentIcon } from "./agent-icon.ts";
import { agentMarkElement, TamselAgentMarks } from "./agent-marks.ts";
import { type IconName, icon, iconElement, iconNames, inline, inlineIconElement, sprite } from "./icons.ts";
import { add, timedTest } from "./page.fixture.ts";

const shown = (root: ParentNode, selector: string) =>
  [...root.querySelectorAll(selector)].filter((part) => part.getBoundingClientRect().height > 0);

test("every icon draws through the page's one sprite, inside its grid", () => {
  assert.deepEqual(iconNames, iconNames.toSorted());
  for (const name of iconNames) {
    assert.ok(add(iconElement(name)).getBBox().width > 0, `${name} is blank`);
    const { x, y, width, height } = add(inlineIconElement(name)).getBBox();
    if (name !== "hammer")
      assert.ok(Math.min(x, y) >= 2 && Math.max(x + width, y + height) <= 18, `${name} leaves the grid`);
  }
  assert.deepEqual([...document.querySelectorAll("#t-icon-sprite")], [document.body.firstChild]);
  const other = document.implementation.createHTMLDocument();
  sprite(other);
  assert.equal(other.querySelectorAll("symbol").length, iconNames.length);
});

test("an unknown name is a fault; neither it nor an inline icon brings the sprite", () => {
  for (const draw of [icon, inline])
    assert.throws(() => draw("constructor" as IconName), /TamselIcons: no icon named "constructor"/);
  inline("check");
  assert.equal(document.body.childElementCount, 0);
});

test("an icon's line is 1.5 pixels at every size", () => {
  for (const size of [12, 14, 16, 20, 24, 28]) {
    const { width, strokeWidth } = getComputedStyle(add(iconElement("check", size)));
    const line = (Number(/[\d.]+/.exec(strokeWidth)) * size) / 20;
    assert.deepEqual([width, line.toFixed(2)], [`${size}px`, "1.50"]);
  }
});

timedTest("a face shows each state with its own parts, and only an awake one blinks", () => {
  const face = add(agentIconElement("fix"));
  const cases = [
    ["working", ["eyes"], "t-agent-blink", "t-agent-breathe"],
    ["waiting", ["eyes"], "t-agent-blink", ""],
    ["unread", ["dot", "eyes"], "t-agent-blink", ""],
    ["error", ["eyes-x"], "", ""],
    ["toString", ["eyes-closed"], "", ""],
  ] as const;
  const loopsUnder = (motion: string) => {
    document.documentElement.dataset.motion = motion;
    return face
      .getAnimations({ subtree: true })
      .flatMap((one) => (one instanceof CSSAnimation ? one.animationName : []))
      .join();
  };
  for (const [state, parts, normal, reduced] of cases) {
    setAgentIconState(face, state);
    const seen = shown(face, '[class*="__eyes"], [class*="__dot"]').map(
      (part) => part.classList.value.split("__")[1],
    );
    assert.deepEqual([seen, loopsUnder("normal"), loopsUnder("reduced")], [parts, normal, reduced], state);
  }
});

test("a face takes its beat from the id, and is told in words", () => {
  const label = '"Crash" & <save>';
  const face = add(agentIconElement("fix", { state: "waiting", id: "abc", size: 16, label }));
  assert.deepEqual(
    [face.dataset.type, face.role, face.ariaLabel, face.offsetWidth],
    ["fixer", "img", label, 16],
  );
  assert.equal(getComputedStyle(face.lastElementChild!).animationDelay, "-1.93s");
  const plain = add(agentIconElement("constructor", { size: 18 }));
  assert.deepEqual([plain.dataset.type, plain.ariaHidden, plain.offsetWidth], ["builder", "true", 20]);
  assert.equal(TamselAgentIcon.blinkDelay(""), "0s");
  assert.equal(agentRowLabel(" Crash on save ", "fix", "waiting"), "Crash on save, bug fixer, needs you");
  assert.equal(agentRowLabel(" ", "plan", "idle"), "Untitled, planner");
});

test("every CLI shows one mark in any theme, in one colour in Terminal", () => {
  for (const cli of AGENT_CLIS) add(agentMarkElement(cli));
  for (const [theme, coloured] of [
    ["green", 0],
    ["tamsel", 4],
  ] as const) {
    document.documentElement.dataset.agentTheme = theme;
    assert.deepEqual(
      [shown(document, "svg").length, shown(document, ".is-color").length],
      [AGENT_CLIS.length, coloured],
    );
  }
});

test("a mark is found by id or shown name, and each copy paints with a gradient of its own", () => {
  const { markup } = TamselAgentMarks;
  assert.equal(markup("Claude Code"), markup("claude"));
  for (const unknown of ["CLAUDE", "constructor", "", undefined]) assert.equal(markup(unknown), "");
  const ids = [agentMarkElement("codex"), agentMarkElement("Codex")].map((copy) => {
    const { id } = copy.querySelector("[id]")!;
    assert.ok(copy.querySelector(`[fill="url(#${id})"]`));
    return id;
  });
  assert.notEqual(ids[0], ids[1]);
});
