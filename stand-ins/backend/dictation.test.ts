import assert from "node:assert/strict";
import { test } from "node:test";
import type { BackendEvent, DictationRow } from "../../src/common/contract/records/backend.ts";
import { hostedBackend } from "../../src/main/backend/backend.fixture.ts";
import { until } from "../../test/until.ts";

test("a dictation is played once the key may listen, and is still in History after a restart", async (t) => {
  const host = hostedBackend(t);
  const { backend, told } = host;
  host.world.db = `${host.standIn.env.HOME}/one.db`;
  host.play({ dictations: [{ text: "Hello Zofia.", msPerWord: 5, learned: ["Zofia"] }] });
  await host.start();
  assert.equal(
    told.some((event) => event.type === "state"),
    false,
  );

  host.world.dictation = true;
  await backend.reapplyBackendGates();
  const learned = await until(() => told.find((event) => event.type === "dictionary_learned"));
  const states = told.flatMap((event) => (event.type === "state" ? [event.state] : []));
  assert.deepEqual(states.slice(0, 2), ["recording", "transcribing"]);
  const words = (event: BackendEvent) => (event.type === "transcript_partial" ? [event.text] : []);
  assert.deepEqual(told.flatMap(words), ["Hello", "Hello Zofia."]);

  host.play({});
  host.signal("SIGKILL");
  await host.gone();
  await host.clock.turn(60_000);
  await host.becomeReady();
  const { data } = await backend.backendRequest("GET", "/api/history?limit=50");
  assert.deepEqual(
    (data as DictationRow[]).map(({ formatted }) => formatted),
    ["Hello Zofia."],
  );
  const [id] = learned.ids!;
  const statuses = [];
  for (let i = 0; i < 2; i++)
    statuses.push((await backend.backendRequest("DELETE", `/api/dictionary/${id}`)).status);
  assert.deepEqual(statuses, [200, 404]);
});

test("without a scenario no file is turned into text and no dictation starts", async (t) => {
  const host = hostedBackend(t);
  await host.start();
  const ask = host.backend.backendRequest;
  assert.equal((await ask("POST", "/api/transcribe", { path: import.meta.filename })).status, 501);
  assert.deepEqual((await ask("POST", "/api/dictation/start")).data, { started: false });
});
