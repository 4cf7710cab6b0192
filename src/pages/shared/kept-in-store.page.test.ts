import { assert, test } from "../../../test/pages/harness.ts";
import type { KeptKeys } from "../../common/contract/records/page-store.ts";
import { keepKeys } from "./kept-in-store.ts";

const KEY = "tamsel_agent_spaces";
type Held = [text: string | null, revision: number];

function load(stored: Held | null, copied: Held | null) {
  const texts = new Map<string, string>();
  if (stored?.[0]) texts.set(KEY, stored[0]);
  if (stored?.[1]) texts.set("tamsel_kept_revisions", JSON.stringify({ [KEY]: stored[1] }));
  const sent: Held[] = [];
  const parts = {
    store: {
      getItem: (name: string) => texts.get(name) ?? null,
      setItem: (name: string, text: string) => void texts.set(name, text),
      removeItem: (name: string) => void texts.delete(name),
    },
    copy: (copied ? { [KEY]: { text: copied[0], revision: copied[1] } } : {}) as KeptKeys,
    keep(keys: KeptKeys) {
      sent.push(...Object.values(keys).map(({ text, revision }): Held => [text, revision]));
    },
  };
  return { texts, sent, parts };
}

test("at a load the newer of the store and the copy holds", () => {
  const cases: [
    name: string,
    stored: Held | null,
    copied: Held | null,
    holds: string | null,
    sent: Held[],
  ][] = [
    ["a first start", null, null, null, []],
    ["a store from before there was a copy", ["old", 0], null, "old", [["old", 1]]],
    ["a dropped store", null, ["kept", 3], "kept", []],
    ["a store that a kill set back", ["older", 2], ["kept", 3], "kept", []],
    ["a garbled store", ["k\0pt", 3], ["kept", 3], "kept", []],
    ["a removal that only the copy has", ["removed", 2], [null, 3], null, []],
    ["a change that the copy missed", ["newer", 4], ["kept", 3], "newer", [["newer", 4]]],
    ["a removal that the copy missed", [null, 4], ["kept", 3], null, [[null, 4]]],
  ];
  for (const [name, stored, copied, holds, toSend] of cases) {
    const { texts, sent, parts } = load(stored, copied);
    keepKeys(parts);
    assert.deepEqual([texts.get(KEY) ?? null, sent], [holds, toSend], name);
  }
});

test("a change that the copy missed is sent again at the next load", () => {
  const { texts, sent, parts } = load(null, ["kept", 3]);
  const noteWritten = keepKeys(parts);
  noteWritten(KEY, "kept");
  noteWritten("tamsel_home_range", "30");
  texts.set(KEY, "changed");
  noteWritten(KEY, "changed");

  keepKeys(parts);
  assert.deepEqual(sent, [
    ["changed", 4],
    ["changed", 4],
  ]);
});

test("a store that could not be refilled never reaches the copy", () => {
  const { sent, parts } = load(null, ["kept", 3]);
  const refusing = { ...parts.store, setItem: () => assert.ok(false, "No room") };
  keepKeys({ ...parts, copy: undefined })(KEY, "[]");
  keepKeys({ ...parts, store: refusing })(KEY, "[]");
  assert.deepEqual(sent, []);
});

test("a chat's own key is kept from its first change on, and fills a dropped store", () => {
  const name = "tamsel-composer-draft:cart";
  const first = load(null, null);
  keepKeys(first.parts)(name, "[]");
  assert.deepEqual(first.sent, [["[]", 1]]);

  const next = load(null, null);
  keepKeys({ ...next.parts, copy: { [name]: { text: "[]", revision: 1 } } });
  assert.equal(next.texts.get(name), "[]");
});
