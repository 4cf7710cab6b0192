/** Runs every `*.page.test.ts` inside a real page, several at a time. */
import assert from "node:assert/strict";
import { globSync } from "node:fs";
import { availableParallelism } from "node:os";
import { join } from "node:path";
import { test } from "node:test";
import { openPageRunner } from "./runner.ts";

const wanted = process.env.TAMSEL_PAGE_TESTS ?? "";
const files = globSync("{src,test}/**/*.page.test.ts", { cwd: join(import.meta.dirname, "../..") }).filter(
  (file) => file.includes(wanted),
);

test("pages", { concurrency: availableParallelism() }, async (t) => {
  const runner = await openPageRunner(files);
  t.after(runner.close);
  await Promise.all(
    files.map((file) =>
      t.test(file, async (t) => {
        const { tests } = await runner.run(file);
        assert.ok(tests.length > 0, "the file has no test");
        for (const { name, error } of tests) {
          await t.test(name, () => {
            if (error) throw Object.assign(new Error(error.split("\n")[0]), { stack: error });
          });
        }
      }),
    ),
  );
});
