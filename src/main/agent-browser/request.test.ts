import assert from "node:assert/strict";
import { test } from "node:test";
import { describeStep, readRequest, type Step } from "./request.ts";
import { keyEvent } from "./tab/input.ts";
import { StepError } from "./tab/tab-session.ts";

test("a request that can't be run says which step is wrong, and how to put it right", () => {
  const click = { action: "click", ref: "e1" };
  const cases: [object, RegExp | "read"][] = [
    [{ steps: Array(30).fill(click) }, "read"],
    [{ steps: Array(31).fill(click) }, /^at most 30 steps per call$/],
    [{ steps: [click, "click"] }, /^step 2 has no known action; use one of goto, click, /],
    [{ steps: [{ action: "toString" }] }, /^step 1 has no known action/],
    [{ steps: [click, click, { ...click, selector: "a" }] }, /^step 3: give a ref or a selector, not both$/],
    [{ steps: [{ action: "click", selector: " " }] }, /^step 1: selector must be a CSS selector/],
    [{ steps: [{ action: "goto", selector: "a" }] }, /^step 1: goto does not take a selector$/],
    [{ steps: "none", observe: null }, "read"],
    [{ observe: "" }, /^observe must be one of outline, full, screenshot, both, none$/],
  ];
  for (const [asked, wanted] of cases) {
    const read = readRequest(asked as Record<string, unknown>);
    if (wanted === "read") assert.equal(typeof read, "object", JSON.stringify(asked).slice(0, 80));
    else assert.match(String(read), wanted);
  }
});

test("the answer calls each step by what it was about", () => {
  const cases: [Record<string, unknown>, string][] = [
    [{ action: "click", selector: "button", name: 'Say "hi"' }, 'click "button" named "Say \\"hi\\""'],
    [{ action: "fill", ref: "e7", text: "a\n b" }, 'fill e7 "a b"'],
    [{ action: "wait", text: "Done" }, 'wait for "Done"'],
    [{ action: "wait", selector: ".spinner", gone: true }, 'wait until ".spinner" is gone'],
    [{ action: "wait" }, "wait 0 ms"],
    [{ action: "upload", ref: "e1", paths: ["/a/b.txt", "/c.png"] }, "upload e1 b.txt, c.png"],
    [{ action: "viewport", width: 390, mobile: true }, "viewport 390x mobile"],
  ];
  for (const [step, words] of cases) assert.equal(describeStep(step as Step), words);
});

test("a key is sent as a keyboard would send it", () => {
  const cases = {
    a: ["KeyA", 65, 0, "a", []],
    "7": ["Digit7", 55, 0, "7", []],
    Enter: ["Enter", 13, 0, "\r", []],
    "Shift+Tab": ["Tab", 9, 8, "", []],
    "Control+a": ["KeyA", 65, 2, "", []],
    "Meta + a": ["KeyA", 65, 4, "", ["selectAll"]],
  };
  for (const [chord, wanted] of Object.entries(cases)) {
    const { code, windowsVirtualKeyCode, modifiers, text, commands } = keyEvent(chord);
    assert.deepEqual([code, windowsVirtualKeyCode, modifiers, text, commands], wanted, chord);
  }
  for (const chord of ["", "Hyper+a", "F5"]) assert.throws(() => keyEvent(chord), StepError);
});
