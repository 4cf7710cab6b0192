import assert from "node:assert/strict";
import test from "node:test";
import { folderName } from "./folder-path.ts";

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
