import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import test from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { createPreviewPlaces } from "./places.ts";

test("a folder's place is known in the next run, before any dashboard has sent its projects", (t) => {
  const file = join(scratchFolder(t), "places.json");
  writeFileSync(file, "{ damaged");
  const places = createPreviewPlaces(file);
  assert.equal(places.placeOf("/trees/fix/src"), null);
  places.set([{ id: "shop", path: "/code/shop", worktrees: [{ id: "fix", path: "/trees/fix" }] }]);
  const place = createPreviewPlaces(file).placeOf("/trees/fix/src");
  assert.deepEqual([place?.key, place?.partition], ["shop/wt:fix", "persist:tamsel-preview-shop"]);
});
