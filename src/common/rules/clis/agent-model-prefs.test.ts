import assert from "node:assert/strict";
import { test } from "node:test";
import {
  type Choice,
  FALLBACK_CHOICE_ID,
  MODEL_PREFS_KEY,
  newChatCoder,
  newChatReviewer,
  normalize,
  read,
  resolveDefault,
  update,
  visibleChoices,
} from "./agent-model-prefs.ts";

const CHOICES: Choice[] = [
  { id: "codex:big", cli: "codex", effortLevels: ["low", "medium", "high", "xhigh"] },
  { id: "codex:small", cli: "codex", effortLevels: ["low", "medium"] },
  { id: "codex:auto", cli: "codex", auto: true },
  { id: "kimi:one", cli: "kimi" },
  { id: "claude:quick", cli: "claude", effortLevels: ["low", "high", "max"], defaultEffort: "high" },
  { id: FALLBACK_CHOICE_ID, cli: "claude" },
  { id: "grok:one", cli: "grok", available: false },
];

const NOTHING = { v: 1, defaults: {}, hidden: [], disabledClis: [], newAgent: "last", newReviewer: "off" };

test("what can't be read gives the empty preferences", () => {
  for (const text of [null, "{", "[1]", '"text"'])
    assert.deepEqual(read({ getItem: () => text, setItem() {} }), NOTHING);
});

test("the bad parts of a stored record go, and the rest stays", () => {
  const stored = {
    defaults: {
      codex: { choiceId: "claude:quick" },
      claude: { choiceId: "claude:auto", effort: 3 },
      other: {},
    },
    hidden: ["codex:big", "claude:auto", "other:model", "codex:big", 7],
    disabledClis: ["kimi", "other", "kimi"],
    newAgent: "codex",
    newReviewer: "on",
  };
  assert.deepEqual(normalize(stored), {
    ...NOTHING,
    defaults: { claude: { choiceId: "claude:auto", effort: "" } },
    hidden: ["codex:big"],
    disabledClis: ["kimi"],
    newAgent: "default",
  });
});

test("a change is made to what is stored now, and survives a store that refuses it", () => {
  const texts = new Map([[MODEL_PREFS_KEY, '{"hidden":["codex:big"]}']]);
  const store = { getItem: (key: string) => texts.get(key) ?? null, setItem: texts.set.bind(texts) };
  update(store, (prefs) => prefs.hidden.push("kimi:one"));
  assert.deepEqual(read(store).hidden, ["codex:big", "kimi:one"]);

  const full = { ...store, setItem: () => assert.fail("full") };
  assert.deepEqual(update(full, (prefs) => prefs.hidden.pop()).hidden, ["codex:big"]);
});

test("an agent starts on its saved default, or on the nearest thing to it", () => {
  const saved = (choiceId: string, effort = "") => ({ defaults: { codex: { choiceId, effort } } });
  const cases: [stored: object, id: string, effort: string, explicit: boolean, missing?: string][] = [
    [{}, "codex:big", "high", false],
    [saved("codex:small", "low"), "codex:small", "low", true],
    [saved("codex:small", "max"), "codex:small", "medium", true],
    [saved("codex:gone", "low"), "codex:big", "high", false, "codex:gone"],
    [saved("codex:auto", "low"), "codex:auto", "", true],
    [{ hidden: ["codex:big"] }, "codex:small", "medium", false],
    [{ hidden: ["codex:big", "codex:small"] }, "codex:big", "high", false],
  ];
  for (const [stored, choiceId, effort, explicit, missing = ""] of cases) {
    const auto = choiceId === "codex:auto";
    assert.deepEqual(resolveDefault(CHOICES, normalize(stored), "codex"), {
      choiceId,
      effort,
      auto,
      explicit,
      missing,
    });
  }
  assert.equal(resolveDefault(CHOICES, normalize({}), "claude").choiceId, FALLBACK_CHOICE_ID);
  assert.equal(resolveDefault(CHOICES, normalize({}), "muse").choiceId, "");
});

test("the picker leaves out hidden models, but never an agent's default or the model in use", () => {
  const prefs = normalize({
    hidden: ["codex:big", "codex:small", FALLBACK_CHOICE_ID],
    disabledClis: ["kimi", "grok"],
  });
  const shown = (keep: string[]) => visibleChoices(CHOICES, prefs, keep).map(({ id }) => id);
  assert.deepEqual(shown([]), ["codex:big", "codex:auto", "claude:quick"]);
  assert.deepEqual(shown(["codex:small", "kimi:one"]), [
    "codex:big",
    "codex:small",
    "codex:auto",
    "claude:quick",
  ]);
});

test("a new chat's agent", () => {
  const cases: [stored: object, last: string, wanted: string | undefined][] = [
    [{}, "codex:small", undefined],
    [{}, "", undefined],
    [{ newAgent: "default" }, "codex:small", "codex:big"],
    [{ newAgent: "default" }, "grok:one", FALLBACK_CHOICE_ID],
    [{ disabledClis: ["kimi"] }, "kimi:one", FALLBACK_CHOICE_ID],
    [{ disabledClis: ["kimi", "claude"] }, "kimi:one", "codex:big"],
    [{ disabledClis: ["kimi", "claude", "codex"] }, "kimi:one", undefined],
  ];
  for (const [stored, last, wanted] of cases)
    assert.equal(newChatCoder(CHOICES, normalize(stored), last)?.choiceId, wanted, JSON.stringify(stored));
});

test("a new chat's reviewer", () => {
  const cases: [stored: object, last: string, wanted: string | undefined][] = [
    [{}, "kimi:one", undefined],
    [{ newReviewer: "last" }, "kimi:one", "kimi:one"],
    [{ newReviewer: "last" }, "grok:one", undefined],
    [{ newReviewer: "codex" }, "kimi:one", "codex:big"],
    [{ newReviewer: "codex", disabledClis: ["codex"] }, "", undefined],
  ];
  for (const [stored, last, wanted] of cases)
    assert.equal(newChatReviewer(CHOICES, normalize(stored), last)?.choiceId, wanted, JSON.stringify(stored));
});
