import assert from "node:assert/strict";
import { readdirSync, readFileSync, writeFileSync } from "node:fs";
import type { IncomingMessage, ServerResponse } from "node:http";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { serveSite } from "../../../../test/site.ts";
import { systemClock } from "../../base/clock.ts";
import { sha256 } from "../feed/releases.fixture.ts";
import { downloadDmg } from "./download.ts";

const BUILD = "the first half and the second half";
const OTHER = "another build with the same length";
const HALF = 14;

type Answer = (response: ServerResponse, request: IncomingMessage) => void;

const whole =
  (content: string, etag = '"1"'): Answer =>
  (response) =>
    response.writeHead(200, { etag, "content-length": content.length }).end(content);

/** The connection ends in the middle, as in a train's tunnel. */
const cut: Answer = (response) => {
  response.writeHead(200, { etag: '"1"', "content-length": BUILD.length });
  response.write(BUILD.slice(0, HALF), () => response.destroy());
};

const rest =
  (content: string): Answer =>
  (response, { headers }) => {
    assert.deepEqual([headers.range, headers["if-range"]], [`bytes=${HALF}-`, '"1"']);
    const range = `bytes ${HALF}-${content.length - 1}/${content.length}`;
    response.writeHead(206, { "content-range": range }).end(content.slice(HALF));
  };

const status =
  (code: number): Answer =>
  (response) =>
    response.writeHead(code).end("no");

const silent: Answer = () => {};

async function openHost(t: TestContext, answers: Answer[]) {
  const left = [...answers];
  const site = await serveSite({
    "/app.dmg": (response, request) => (left.shift() ?? status(410))(response, request),
  });
  t.after(site.close);
  const folder = scratchFolder(t);
  const progress: number[][] = [];
  const release = { available: true, current: "1.0.0", version: "1.1.0", notes: [], sha256: sha256(BUILD) };
  return {
    folder,
    site,
    progress,
    load: (changes = {}) =>
      downloadDmg(
        { ...release, dmg: site.url("/app.dmg"), ...changes },
        {
          clock: systemClock,
          folder,
          retryMs: 0,
          ...(answers.includes(silent) && { idleMs: 200 }),
          onProgress: (...now) => progress.push(now),
        },
      ).then(
        (image) => readFileSync(image, "utf8"),
        (error: Error) => error.message,
      ),
  };
}

test("an image is whole and the signed one, or there is none", async (t) => {
  const gone = status(404);
  const cases: [what: string, answers: Answer[], outcome: string, requests: number][] = [
    ["at once", [whole(BUILD)], BUILD, 1],
    ["cut, then the rest", [cut, rest(BUILD)], BUILD, 2],
    ["published again meanwhile", [cut, whole(OTHER, '"2"')], "checksum mismatch", 2],
    ["the rest of another build", [cut, rest(OTHER)], "checksum mismatch", 2],
    ["cut, refused, whole", [cut, status(416), whole(BUILD)], BUILD, 3],
    ["wrong bytes", [whole(OTHER)], "checksum mismatch", 1],
    ["cut, then never a word", [cut, silent, silent, silent], "download timeout", 4],
    ["gone", [gone, gone, gone, gone], "HTTP 404", 4],
  ];
  for (const [what, answers, outcome, requests] of cases) {
    const { folder, site, load } = await openHost(t, answers);
    assert.equal(await load(), outcome, what);
    assert.equal(site.asked.length, requests, what);
    const images = readdirSync(folder).filter((name) => name.endsWith(".dmg"));
    assert.deepEqual(images, outcome === BUILD ? ["quenbar-v1.1.0.dmg"] : [], what);
    if (outcome === "checksum mismatch") assert.deepEqual(readdirSync(folder), [], what);
  }
});

test("a later run goes on where the last one was cut, but only with the same file", async (t) => {
  const { folder, site, progress, load } = await openHost(t, [
    cut,
    ...Array(3).fill(status(503)),
    rest(BUILD),
    cut,
    ...Array(3).fill(status(503)),
    (response, { headers }) => {
      assert.equal(headers.range, undefined);
      whole(OTHER)(response, { headers } as IncomingMessage);
    },
  ]);
  writeFileSync(join(folder, "quenbar-v1.0.9.dmg"), "an older release");
  writeFileSync(join(folder, "notes.txt"), "the user's");
  assert.equal(await load(), "HTTP 503");
  progress.length = 0;
  assert.equal(await load(), BUILD);
  assert.deepEqual(progress, [
    [BUILD.length, BUILD.length],
    [BUILD.length, BUILD.length],
  ]);
  assert.deepEqual(readdirSync(folder), ["notes.txt", "quenbar-v1.1.0.dmg"]);

  assert.equal(await load(), "HTTP 503");
  assert.equal(await load({ sha256: sha256(OTHER) }), OTHER);
  assert.equal(site.asked.length, 10);
});

test("a file that had arrived whole before a quit is not asked for again", async (t) => {
  const { folder, site, load } = await openHost(t, []);
  const part = join(folder, "quenbar-v1.1.0.dmg");
  const record = { url: site.url("/app.dmg"), sha256: sha256(BUILD), etag: "", total: BUILD.length };
  writeFileSync(`${part}.part`, BUILD);
  writeFileSync(`${part}.json`, JSON.stringify(record));
  assert.deepEqual([await load(), site.asked], [BUILD, []]);
});
