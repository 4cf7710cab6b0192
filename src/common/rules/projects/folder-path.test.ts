import assert from "node:assert/strict";
import test from "node:test";
import { folderName, pathFrom } from "./folder-path.ts";

test("a folder's name is the last one in its path, and only Windows parts names with backslashes", () => {
  const cases = [
    ["/code/app//", "app"],
    ["C:\\Code\\App\\", "App"],
    ["\\\\server\\share", "share"],
    ["\\\\\\odd\\name", "\\\\\\odd\\name"],
    ["/Users/x/a\\b", "a\\b"],
    ["/", "project"],
    [undefined, "project"],
  ];
  for (const [path, name] of cases) assert.equal(folderName(path), name);
});

test("a file of the project is named from its folder on, and another one whole", () => {
  const cases = [
    ["/code/app/", "/code/app/src/a.js", "src/a.js"],
    ["/", "/a.js", "a.js"],
    ["C:\\Code", "c:\\code\\src\\a.js", "src\\a.js"],
    ["/code/app", "/code/apple/a.js", "/code/apple/a.js"],
    ["/code/app", "/code/app", "/code/app"],
    ["", "/a.js", "/a.js"],
  ] as const;
  for (const [folder, path, shown] of cases) assert.equal(pathFrom(folder, path), shown);
});
