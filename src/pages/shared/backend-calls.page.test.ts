import { assert, test } from "../../../test/pages/harness.ts";
import { apiSend, getJSON } from "./backend-calls.ts";

function answering(answer: object | Error): void {
  const request = () => (answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer));
  Object.assign(window, { zpBackend: { request } });
}

test("a read answers the data, or says in the user's words why there is none", async () => {
  answering({ status: 200, data: [1] });
  assert.deepEqual(await getJSON("/api/a"), [1]);
  for (const [answer, text] of [
    [{ status: 204 }, /^Error: The speech engine could not do that\.$/],
    [{ status: 0, error: "backend not available" }, /is not running right now\.$/],
    [new Error("gone"), /is not running right now\.$/],
  ] as const) {
    answering(answer);
    await assert.rejects(getJSON("/api/a"), text);
  }
});

test("a refused write fails with the backend's own explanation", async () => {
  answering({ status: 201, data: "made" });
  assert.equal(await apiSend("POST", "/api/a"), "made");
  answering({ status: 409, data: { detail: "That word is there already." } });
  await assert.rejects(apiSend("POST", "/api/a"), /^Error: That word is there already\.$/);
  answering({ status: 422, data: { detail: [{ loc: "body" }] } });
  await assert.rejects(apiSend("POST", "/api/a"), /could not do that\.$/);
});
