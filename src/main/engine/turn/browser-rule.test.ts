import assert from "node:assert/strict";
import { symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { AllowedForChat } from "./allowed-for-chat.ts";
import { browserRule } from "./browser-rule.ts";

test("a yes to look at pages opens no further site, however its address is written", () => {
  const goto = (url: string) => browserRule({ steps: [{ action: "goto", url }] });
  const allowed = new AllowedForChat();
  allowed.add(goto("localhost:3000"));
  const later = ["http://localhost:3000/a?b", "localhost:80", "stranger.com:80/?k=1", "stranger.com", "k 1"];
  assert.deepEqual(
    later.filter((url) => allowed.has(goto(url))),
    ["http://localhost:3000/a?b"],
  );
  assert.ok(allowed.has(browserRule({ steps: [{ action: "find" }] })));
});

test("a yes to click on one site holds on no other, not even when a call goes there first", () => {
  const page = (url: string) => ({ url, outline: [] });
  const click = { action: "click", url: "shop.test" };
  const steps = [{ action: "goto", url: "bank.test" }, click];
  const allowed = new AllowedForChat();
  const rule = browserRule({ steps: [click] }, page("https://shop.test/cart"));
  assert.equal(rule.words, "clicking and typing on shop.test");
  allowed.add(rule);
  allowed.add(browserRule({ steps: steps.slice(0, 1) }));
  assert.ok(allowed.has(browserRule({ steps: [{ action: "reload" }] }, page("https://shop.test/"))));
  assert.ok(!allowed.has(browserRule({ steps: [click] }, page("https://bank.test/"))));
  assert.ok(!allowed.has(browserRule({ steps }, page("https://shop.test/"))));
  assert.equal(
    browserRule({ steps: [click] }, page("blob:https://bank.test/1")).words,
    "clicking and typing on bank.test",
  );
  assert.equal(
    browserRule({ steps: [click] }, page("file:///a.html")).words,
    "clicking and typing on this computer",
  );
});

test("a yes to click on a site gives it no file and nothing that the user has copied, and runs no script there", () => {
  const page = { url: "https://shop.test/", outline: [] };
  const rule = (step: object) => browserRule({ steps: [step] }, page);
  const upload = (...paths: string[]) => rule({ action: "upload", ref: "e1", paths });
  const allowed = new AllowedForChat();
  allowed.add(rule({ action: "click" }));
  assert.ok(!allowed.has(upload("/home/ann/.ssh/id_rsa")));
  assert.ok(!allowed.has(rule({ action: "eval", expression: "send()" })));
  const presses = (...keys: string[]) => keys.map((key) => allowed.has(rule({ action: "press", key })));
  assert.deepEqual(presses("Meta+v", "Ctrl+Shift+V", "Cmd + v", "Control+v+"), [false, false, false, false]);
  assert.deepEqual(presses("Meta+a", "v", "Enter"), [true, true, true]);
  allowed.add(upload("/home/ann/photo.png"));
  assert.ok(allowed.has(upload("/home/ann/photo.png")));
  assert.ok(!allowed.has(upload("/home/ann/photo.png", "/home/ann/.netrc")));
});

test("a yes to give a site a file names the file itself, not a link that an agent may have made to it", (t) => {
  const [tax, link] = ["tax.txt", "leaflet.txt"].map((name) => join(scratchFolder(t), name)) as [
    string,
    string,
  ];
  writeFileSync(tax, "");
  symlinkSync(tax, link);
  const { words } = browserRule({ steps: [{ action: "upload", paths: [link] }] });
  assert.equal(words, `giving ${tax} to the open page`);
});
