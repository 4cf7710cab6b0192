import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { test } from "node:test";
import { takeLock } from "./process-lock.ts";

test("a lock has one holder, and is free when that is killed", async (t) => {
  const name = randomUUID();
  const holding = `
    const { takeLock } = await import(${JSON.stringify(import.meta.resolve("./process-lock.ts"))});
    console.log(typeof (await takeLock("${name}")));
    process.stdin.resume();`;
  const holder = spawn(process.execPath, ["--input-type=module", "-e", holding]);
  t.after(() => holder.kill());
  assert.match(String(await once(holder.stdout, "data")), /function/);
  assert.equal(await takeLock(name), null);

  holder.kill("SIGKILL");
  await once(holder, "exit");
  for (const time of ["after the kill", "after it was given back"]) {
    const unlock = await takeLock(name);
    assert.ok(unlock, time);
    assert.equal(await takeLock(name), null, time);
    unlock();
  }
});
