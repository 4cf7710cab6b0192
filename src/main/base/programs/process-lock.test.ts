import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import { once } from "node:events";
import { test } from "node:test";
import type { Os } from "../../../platform/desktop.ts";
import { hostOs } from "../system.ts";
import { takeLock } from "./process-lock.ts";

// A Mac's kind of lock works on Linux too.
const systems: Os[] = hostOs() === "linux" ? ["linux", "darwin"] : [hostOs()];

for (const os of systems)
  test(`a lock has one holder, and is free when that is killed (${os})`, async (t) => {
    const name = randomUUID();
    const holding = `
      const { takeLock } = await import(${JSON.stringify(import.meta.resolve("./process-lock.ts"))});
      console.log(typeof (await takeLock("${name}", "${os}")));
      process.stdin.resume();`;
    const holder = spawn(process.execPath, ["--input-type=module", "-e", holding]);
    t.after(() => holder.kill());
    assert.match(String(await once(holder.stdout, "data")), /function/);
    assert.equal(await takeLock(name, os), null);

    holder.kill("SIGKILL");
    await once(holder, "exit");
    for (const time of ["after the kill", "after it was given back"]) {
      const unlock = await takeLock(name, os);
      assert.ok(unlock, time);
      assert.equal(await takeLock(name, os), null, time);
      unlock();
    }
  });
