import assert from "node:assert/strict";
import { join } from "node:path";
import { test } from "node:test";
import { isReadOnly, modePaths, modesArgument, promptForMode, resolveModeId } from "./agent-modes.ts";

test("a retired id runs as the mode it became, and an unknown one as none", () => {
  const ids = [" GOJO ", "Research", "planner", "designer", "constructor", "", undefined];
  assert.deepEqual(ids.map(resolveModeId), ["build", "planner", "planner", "", "", "", ""]);
  assert.deepEqual(ids.filter(isReadOnly), ["Research", "planner"]);
});

test("a prompt names the chat's own paths, whatever characters they hold", () => {
  const prompt = promptForMode("build", modePaths("/work/$&", "a/b c"));
  assert.ok(prompt.includes(join("/work/$&", ".tamsel", "understanding.md")));
  assert.ok(prompt.includes(join("/work/$&", ".tamsel", "proof", "a-b-c")));
  assert.doesNotMatch(prompt + promptForMode("planner", modePaths(" ", "a")), /[{}]/);
});

test("pages get the modes without their prompts", () => {
  const { modes } = JSON.parse(decodeURIComponent(modesArgument().split("=")[1]!));
  assert.deepEqual(Object.keys(modes[1]), ["id", "label", "description", "icon"]);
});
