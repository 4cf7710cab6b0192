import assert from "node:assert/strict";
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import files from "node:fs/promises";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { completedPath, findPlaces, readFolder, typedPath } from "./folders.ts";

/** Has these functions of the file system answer otherwise until the test is over. */
function playFiles(t: TestContext, played: Partial<Record<"readFile" | "stat", (path: string) => unknown>>) {
  for (const [name, answer] of Object.entries(played)) t.mock.method(files, name as "stat", answer as never);
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
}

test("a path is understood the way people write and copy it", () => {
  for (const [text, path] of [
    ["notes", "/here/notes"],
    ["../up", "/up"],
    ["~", "/home/me"],
    ["~/a b ", "/home/me/a b"],
    ["~draft", "/here/~draft"],
    ["'/quoted/path'", "/quoted/path"],
    ["file:///with%20space", "/with space"],
  ]) {
    assert.equal(typedPath(text!, "/here", "/home/me"), path);
  }
});

test("the beginning of a path is completed as far as it is clear", async (t) => {
  const home = mkdtempSync(join(tmpdir(), "tamsel-folders-"));
  t.after(() => rmSync(home, { recursive: true }));
  for (const name of ["harbour/src", "harvest", ".config"]) mkdirSync(join(home, name), { recursive: true });
  writeFileSync(join(home, "harbour", "notes.md"), "");
  for (const [text, completed] of [
    ["~", "~/"],
    ["~/h", "~/har"],
    ["~/HARB", "~/harbour/"],
    ["harbour/n", "harbour/notes.md"],
    [`${home}/.c`, `${home}/.config/`],
    ["~/harx", "~/harx"],
    ["/nowhere/a", "/nowhere/a"],
  ])
    assert.equal(await completedPath(text!, home, home), completed);
});

test("a stick and a further disk stand among the places, by their names, without being asked", async (t) => {
  const mounts = `sysfs /sys sysfs rw,nosuid 0 0
/dev/nvme0n1p2 / ext4 rw,relatime 0 0
/dev/nvme0n1p1 /boot/efi vfat rw 0 0
/dev/sda1 /media/ada/Fotos\\040März vfat rw,uid=1000 0 0
/dev/sdb1 /run/media/ada/STICK fuseblk rw 0 0
/dev/mapper/data /mnt/data ext4 rw 0 0
/dev/sdc /mnt/wslg/distro ext4 ro 0 0
nas:/home /mnt/nas nfs4 rw 0 0
//nas/films /media/films cifs rw 0 0
`;
  const { stat } = files;
  playFiles(t, {
    readFile: async () => mounts,
    async stat(path) {
      assert.doesNotMatch(path, /^\/(mnt|media|run)/);
      return stat(path);
    },
  });
  const places = await findPlaces("linux", "/", []);
  assert.deepEqual(
    places.slice(1).map(({ name, path }) => [name, path]),
    [
      ["Fotos März", "/media/ada/Fotos März"],
      ["STICK", "/run/media/ada/STICK"],
      ["data", "/mnt/data"],
    ],
  );
});

test("a folder of data is read to its end, and leaves room for what else the app reads", async (t) => {
  const folder = mkdtempSync(join(tmpdir(), "tamsel-folders-"));
  t.after(() => rmSync(folder, { recursive: true }));
  for (let at = 0; at < 1050; at++) writeFileSync(join(folder, `${at}.jpg`), "");
  const { stat } = files;
  let [waiting, most] = [0, 0];
  playFiles(t, {
    stat(path) {
      most = Math.max(most, ++waiting);
      return stat(path).finally(() => waiting--);
    },
  });
  const names = (await readFolder(folder)).map(({ name }) => Number.parseInt(name, 10));
  assert.deepEqual(
    names.sort((one, other) => one - other),
    Array.from({ length: 1050 }, (_, at) => at),
  );
  assert.ok(most > 0 && most < 500, `${most} at once`);
});
