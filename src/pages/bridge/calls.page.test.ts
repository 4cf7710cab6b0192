import { assert, test } from "../../../test/pages/harness.ts";
import { zpAgent } from "../../common/contract/agents.ts";
import {
  bridgeObject,
  given,
  heardAs,
  lasting,
  notice,
  type PageObject,
  packed,
  push,
  request,
} from "../../common/contract/operations.ts";
import { fakeTransport, pageErrors } from "./bridge.fixture.ts";
import { exposeObject } from "./calls.ts";

const radio = bridgeObject("radio", ["dashboard"], {
  stations: given<string[]>(),
  play: request<[station: string, loud: boolean], string>(),
  find: packed((name: string, limit = 5) => ({ name, limit })).answers<string[]>(),
  tune: notice<[frequency: number]>(),
  onSong: push<string>(),
  onLongSong: lasting(
    heardAs(push<string>(), (song): [song: string, length: number] | null =>
      song.length > 5 ? [song, song.length] : null,
    ),
  ),
  alarm: { set: request<[time: string], boolean>() },
});

function exposed(answers: Record<string, unknown> = {}) {
  const fake = fakeTransport({ answers });
  exposeObject(fake.transport, radio, { stations: ["One"] });
  return { ...fake, page: fake.exposed.radio as PageObject<typeof radio.members> };
}

test("calls travel under the contract's names, in the form it gives them", async () => {
  const { page, sent } = exposed({ "radio.play": "playing", "radio.alarm.set": true });

  assert.equal(await page.play("One", true), "playing");
  assert.equal(await page.alarm.set("07:00"), true);
  await assert.rejects(page.find("jazz"), /Nobody answers radio.find/);
  assert.equal(page.tune(98.5), undefined);

  assert.deepEqual(sent, [
    ["radio.play", "One", true],
    ["radio.alarm.set", "07:00"],
    ["radio.find", { name: "jazz", limit: 5 }],
    ["radio.tune", 98.5],
  ]);
});

test("a long paste into a terminal arrives whole, in several notices", () => {
  const { transport, exposed, sent } = fakeTransport();
  exposeObject(transport, zpAgent, { modes: [], defaultMode: "", legacyModes: {}, filePath: () => "" });
  const paste = "0123456789".repeat(15_000);
  (exposed.zpAgent as PageObject<typeof zpAgent.members>).writeTerminal("t1", paste);
  assert.equal(sent.length, 3);
  const typed = sent.map(([, message]) => (message as { id: string; data: string }).data);
  assert.ok(typed.join("") === paste);
});

test("a page can change nothing of its object", () => {
  const { page } = exposed();
  const changes = [
    () => Object.assign(page, { play: () => "mine" }),
    () => Object.assign(page.alarm, { set: () => "mine" }),
    () => page.stations.push("Two"),
  ];
  for (const change of changes) assert.throws(change, /TypeError/);
  assert.deepEqual(page.stations, ["One"]);
});

test("every subscriber hears a push until it ends its own subscription", () => {
  const { page, push } = exposed();
  const heard: unknown[] = [];
  const endFirst = page.onSong((song) => heard.push(`first ${song}`));
  page.onSong((song) => heard.push(`second ${song}`));
  assert.equal(
    page.onLongSong((...song) => heard.push(song)),
    undefined,
  );

  push("radio.onSong", "Blue");
  endFirst();
  push("radio.onSong", "Red");
  assert.deepEqual(
    pageErrors(() => push("radio.onLongSong", "Short")),
    [],
  );
  push("radio.onLongSong", "Longest");

  assert.deepEqual(heard, ["first Blue", "second Blue", "second Red", ["Longest", 7]]);
});

test("a callback that fails shows as an error of the page and keeps no other from its push", () => {
  const { page, push } = exposed();
  const heard: string[] = [];
  const failures = pageErrors(() => {
    page.onSong(() => {
      throw new Error("deaf");
    });
    page.onSong((song) => heard.push(song));
    push("radio.onSong", "Blue");
  });
  assert.deepEqual(heard, ["Blue"]);
  assert.deepEqual(failures, ["deaf"]);
});
