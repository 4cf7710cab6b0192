import assert from "node:assert/strict";
import { test } from "node:test";
import { connectToX } from "./connection.ts";

test("a display that isn't there, or is no display at all, gives no connection and no error", async () => {
  for (const display of ["unix/:4711", "nonsense"]) assert.equal(await connectToX(display), null, display);
});
