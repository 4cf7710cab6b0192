import assert from "node:assert/strict";
import { chmodSync, mkdirSync, mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { createServer } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import test, { type TestContext } from "node:test";
import { createLocalSocketPath } from "./local-socket-path.ts";

function tempFolder(t: TestContext): string {
  const dir = mkdtempSync(join(tmpdir(), "sock-"));
  t.after(() => rmSync(dir, { recursive: true }));
  return dir;
}

test("a socket lies in the data folder; on Windows a pipe is named after it", () => {
  const mac = createLocalSocketPath({ dataDir: "/Users/ada/Tamsel", os: "darwin" });
  assert.equal(mac("open-url.sock"), "/Users/ada/Tamsel/open-url.sock");

  const pipe = (dataDir: string) => createLocalSocketPath({ dataDir, os: "win32" })("open-url.sock");
  assert.equal(pipe("C:\\Users\\Ada\\Tamsel"), "\\\\.\\pipe\\tamsel-75ff62c2b78575b5-open-url.sock");
  assert.equal(pipe("C:\\Users\\Ada\\Tamsel"), pipe("c:\\users\\ada\\tamsel"));
  assert.notEqual(pipe("C:\\Users\\Ada\\Tamsel"), pipe("C:\\Users\\Bob\\Tamsel"));
});

const onWindows = process.platform === "win32" && "needs socket files and their owners";

test("a data folder too deep for a socket gets a private place that can be listened on", {
  skip: onWindows,
}, async (t) => {
  const tempDir = tempFolder(t);
  const os = process.platform === "darwin" ? "darwin" : "linux";
  const limit = os === "darwin" ? 103 : 107;
  const dataDir = join(
    tempDir,
    "ü".repeat(10).padEnd(limit - tempDir.length - 1 - 10 - "/a.sock".length, "d"),
  );
  mkdirSync(dataDir);
  const socketPath = createLocalSocketPath({ dataDir, os, tempDir });

  assert.equal(socketPath("a.sock"), join(dataDir, "a.sock"));
  assert.equal(dirname(dirname(socketPath("ab.sock"))), tempDir);
  assert.equal(statSync(dirname(socketPath("ab.sock"))).mode & 0o777, 0o700);
  for (const name of ["a.sock", "ab.sock"]) {
    const server = createServer();
    await new Promise<void>((resolve, reject) => {
      server.once("error", reject).listen(socketPath(name), resolve);
    });
    await new Promise((resolve) => server.close(resolve));
  }

  const neighbour = createLocalSocketPath({ dataDir: `${dataDir}2`, os, tempDir });
  assert.notEqual(neighbour("ab.sock"), socketPath("ab.sock"));
});

test("a short place that others can write to is not trusted", { skip: onWindows }, (t) => {
  const tempDir = tempFolder(t);
  const dataDir = `/${"deep/".repeat(30)}`;
  const socketPath = createLocalSocketPath({ dataDir, os: "linux", tempDir });
  assert.ok(socketPath("a.sock").startsWith(tempDir));
  chmodSync(join(tempDir, readdirSync(tempDir)[0]!), 0o777);
  assert.equal(socketPath("a.sock"), `${dataDir}a.sock`);
});
