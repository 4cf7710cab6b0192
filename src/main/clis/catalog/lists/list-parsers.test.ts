import assert from "node:assert/strict";
import { test } from "node:test";
import { parseOpencodeCatalog } from "./list-parsers.ts";

test("a maker with hundreds of models leaves every other one its place in OpenCode's list", () => {
  const modelsOf = (maker: string, count: number) =>
    Array.from({ length: count }, (_, at) => `${maker}/${at}`);
  const listed = [...modelsOf("abacus", 260), ...modelsOf("harbor", 2), ...modelsOf("northwind", 120)];
  assert.deepEqual(
    parseOpencodeCatalog(listed.join("\n")).map(({ model }) => model),
    [...modelsOf("abacus", 99), ...modelsOf("harbor", 2), ...modelsOf("northwind", 99)],
  );
});
