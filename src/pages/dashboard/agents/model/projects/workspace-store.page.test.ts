import { assert, test } from "../../../../../../test/pages/harness.ts";
import { pickSpace, spacesIn } from "./workspace-rules.ts";
import { WorkspaceStore } from "./workspace-store.ts";

const ACME = "a".repeat(32);

function open(stored: Record<string, unknown> = {}) {
  const storage = {
    read: (key: string) => structuredClone(stored[key]),
    write: (key: string, value: unknown) => Object.assign(stored, { [key]: structuredClone(value) }),
  };
  const store = new WorkspaceStore(storage);
  const heard: string[] = [];
  store.onChange(({ reason }) => heard.push(reason));
  return { store, heard, reopen: () => new WorkspaceStore(storage) };
}

const names = (store: WorkspaceStore) => store.list().map(({ name }) => name);

test("the personal workspace is called after its owner until it is given a name", () => {
  const { store, heard, reopen } = open();
  assert.deepEqual(names(store), ["My workspace"]);
  store.setOwnerName(` ${"A".repeat(55)} Lovelace`);
  assert.deepEqual(names(store), [`${"A".repeat(50)}-workspace`]);
  store.rename("personal", "Home");
  store.setOwnerName("Grace");
  assert.deepEqual([names(store), names(reopen()), heard], [["Home"], ["Home"], ["list", "list"]]);
});

test("a name is tidied, and refused when it is empty, too long or taken", () => {
  const { store, heard, reopen } = open();
  assert.ok(store.create("  Acme   Ltd ").ok);
  const refused = [
    [" ", "Give the workspace a name."],
    ["x".repeat(61), "Use 60 characters or fewer."],
    ["acme ltd", "You already have a workspace called “acme ltd”."],
  ] as const;
  for (const [name, error] of refused) assert.deepEqual(store.create(name), { ok: false, error });
  assert.ok(store.rename(store.current().id, "ACME Ltd").ok);
  assert.match(reopen().current().id, /^[0-9a-f]{32}$/);
  assert.deepEqual([reopen().current().name, heard], ["ACME Ltd", ["list", "select", "list"]]);
});

test("any workspace can be deleted but the last, and its projects show in the first one left", () => {
  const { store, heard, reopen } = open({ "tamsel.workspace.local": [{ id: ACME, name: "Acme" }] });
  store.rememberSpace("personal", "shop");
  assert.ok(store.remove("personal").ok);
  assert.deepEqual(store.remove(ACME), { ok: false, error: "Keep at least one workspace." });
  assert.equal(store.select("personal"), false);
  assert.deepEqual(
    [names(reopen()), reopen().rememberedSpace("personal"), heard],
    [["Acme"], null, ["removed"]],
  );
  assert.deepEqual(spacesIn([{ id: "shop" }], ACME, store.knownIds()), [{ id: "shop" }]);
});

test("a damaged store still gives a workspace to be in", () => {
  const list = [
    null,
    { id: ACME.slice(1), name: "Short" },
    { id: ACME, name: " " },
    { id: ACME, name: "Acme" },
    { id: ACME, name: "Twin" },
  ];
  const { store } = open({ "tamsel.workspace.local": list, "tamsel.workspace.current": "gone" });
  assert.deepEqual([names(store), store.current().id], [["My workspace", "Acme"], "personal"]);
  assert.equal(open({ "tamsel.workspace.defaultRemoved": true }).store.current().id, "personal");
});

test("arriving in a workspace opens its remembered project, else its first top-level one", () => {
  const members = [{ id: "web", parentId: "crm" }, { id: "crm" }];
  assert.equal(pickSpace(members, "web"), "web");
  assert.equal(pickSpace(members, "of another workspace"), "crm");
  assert.equal(pickSpace([], null), null);
});
