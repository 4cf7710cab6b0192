import assert from "node:assert/strict";
import { test } from "node:test";
import { localGet } from "./local-get.ts";

test("a statistic that the backend can't give is a failure, not an empty one", async () => {
  assert.deepEqual(await localGet(async () => ({ status: 200, data: [1] }), "/api/x"), [1]);
  await assert.rejects(
    localGet(async () => ({ status: 503, data: [] }), "/api/x"),
    /local \/api\/x -> 503/,
  );
  await assert.rejects(
    localGet(async () => ({ status: 0, error: "gone" }), "/api/x"),
    /-> no-backend/,
  );
});
