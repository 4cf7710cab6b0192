import assert from "node:assert/strict";
import { request } from "node:http";
import { test } from "node:test";
import { asNeighbour, skip } from "../../../platform/neighbour.fixture.ts";
import { listenForRedirect } from "./redirect-listener.ts";

/** Sends the path as it stands, which `fetch` would tidy up. */
const statusOf = (origin: string, path: string) =>
  new Promise((resolve, reject) =>
    request(origin, { path, agent: false }, (answer) => resolve(answer.resume().statusCode))
      .on("error", reject)
      .end(),
  );

test("only the user who signs in can end the sign-in, and nobody's odd address disturbs it", {
  skip,
}, async (t) => {
  const { url, state, code, close } = await listenForRedirect();
  t.after(close);
  const { origin, pathname } = new URL(url);
  for (const path of ["//", "/", `${pathname}?state=x&code=x`])
    assert.equal(await statusOf(origin, path), 404);

  const answer = (given: string) => `${url}?state=${state}&code=${given}`;
  const fetches = `fetch("${answer("theirs")}").then(({ status }) => console.log(status))`;
  assert.equal(await asNeighbour(t, fetches), "404");
  assert.equal((await fetch(answer("own"))).status, 200);
  assert.equal(await code, "own");
});
