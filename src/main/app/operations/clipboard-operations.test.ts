import assert from "node:assert/strict";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import test from "node:test";
import { callsFrom } from "../../base/page-calls.fixture.ts";
import { registerClipboardOperations } from "./clipboard-operations.ts";

test("a diagram takes along the fonts that are there", async (t) => {
  const fontFolder = await mkdtemp(join(tmpdir(), "fonts-"));
  t.after(() => rm(fontFolder, { recursive: true }));
  await writeFile(join(fontFolder, "UbuntuMono-Bold.woff2"), "bold");
  await writeFile(join(fontFolder, "Ubuntu-Medium.woff2"), "medium");

  const { request } = callsFrom("dashboard", (registry) =>
    registerClipboardOperations(registry, {
      fontFolder,
      clipboard: { writeText: async () => {}, writeImage: async () => true },
    }),
  );
  assert.deepEqual(await request("zpAgent.diagramFonts"), [
    { family: "Ubuntu", weight: "500 600", data: btoa("medium") },
    { family: "Ubuntu Mono", weight: "700", data: btoa("bold") },
  ]);
});

test("what the clipboard refuses is told, never thrown", async () => {
  const { request } = callsFrom("dashboard", (registry) =>
    registerClipboardOperations(registry, {
      fontFolder: "",
      clipboard: {
        writeText: async (text) => {
          if (text !== "") throw new Error("locked");
        },
        writeImage: async (png) => {
          if (png.length > 1) throw new Error("locked");
          return false;
        },
      },
    }),
  );
  assert.deepEqual(await request("zpDash.copyText", "hello"), { ok: false });
  assert.deepEqual(await request("zpDash.copyText"), { ok: true });
  assert.deepEqual(await request("zpAgent.copyImage", new Uint8Array()), {
    ok: false,
    error: "the image was empty",
  });
  assert.deepEqual(await request("zpAgent.copyImage", new Uint8Array(2)), { ok: false, error: "locked" });
});
