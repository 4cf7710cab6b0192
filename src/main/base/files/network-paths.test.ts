import assert from "node:assert/strict";
import test from "node:test";
import { keepToSharesOf, mayLookUp } from "./network-paths.ts";

test("on Windows only a share with a folder of the user's is looked at, however a path is written", (t) => {
  assert.equal(mayLookUp("//evil/s/x.png"), true, "elsewhere two slashes are one");
  keepToSharesOf(() => ["C:\\code", "\\\\nas\\work\\shop"]);
  t.after(() => keepToSharesOf(null));
  const allowed = String.raw`C:\x.png c:/x.png \x.png docs/x.png ../x.png \\?\C:\x.png
    \\nas\work\shop\x.png //NAS/Work/x.png \\?\UNC\nas\work\x.png`;
  const refused = String.raw`\\evil\s\x.png //evil/s/x.png /\evil/s/x.png \\evil //evil@80/s/x.png \\nas\other\x.png
    \\?\UNC\evil\s\x.png //?/unc/evil/s/x.png \\.\UNC\evil\s\x.png \\?\GLOBALROOT\Device\Mup\evil\s\x.png
    \\?\UNC\nas\work\..\..\evil\s\x.png \\.\C:\..\UNC\evil\s\x.png`;
  for (const path of allowed.split(/\s+/)) assert.equal(mayLookUp(path), true, path);
  for (const path of refused.split(/\s+/)) assert.equal(mayLookUp(path), false, path);
});
