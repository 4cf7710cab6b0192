import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../../test/pages/harness.ts";
import { menu } from "../../design/menu.ts";
import { control, openDashboard, seen, texts, toast } from "../settings/settings.fixture.ts";
import { GMAIL, NOTES, scriptConnectors } from "./connectors.fixture.ts";

async function openScreen(...connections: Parameters<typeof scriptConnectors>) {
  let main!: ReturnType<typeof scriptConnectors>;
  const frame = await openDashboard({
    prepare() {
      main = scriptConnectors(...connections);
    },
  });
  await frame.showView("connectors");
  await until(() => seen(".connectors .settings-row").length > 0);
  return main;
}

const names = () => texts(".connectors section:first-of-type .settings-row-title");

async function pickMore(name: string, label: string): Promise<void> {
  await person.click(control(`More for ${name}`));
  // The last menu may still be fading out.
  await until(() => menu.isOpen());
  const items = [...menu.element()!.querySelectorAll(".t-menu__item")];
  await person.click(items.find((item) => item.textContent === label)!);
}

test("an app is found, and its sign-in waits until it is done or cancelled", async () => {
  const main = await openScreen([]);
  await assertAccessible("no account");
  await person.click(control("Search apps"));
  await person.type("mail");
  assert.deepEqual(texts(".connectors section:last-of-type .settings-row-title"), ["Gmail"]);
  await person.click(control("Connect Gmail"));
  await until(() => seen(".connectors-waiting").length > 0);
  assert.match(texts(".connectors-waiting")[0]!, /Sign in to Gmail in your browser/);
  await assertAccessible("a sign-in that waits");
  await picture("connectors-waiting");
  await person.click(control("Cancel"));
  await until(() => toast() === "The sign-in was cancelled.");
  assert.deepEqual([seen(".connectors-waiting").length, names()], [0, []]);

  await person.click(control("Connect Gmail"));
  await until(() => main.signingIn);
  main.signIn.reject(new Error("The app did not let Tamsel in."));
  await until(() => texts(".connectors-waiting")[0]?.startsWith("Gmail: The app did not let Tamsel in."));
  assert.equal(toast(), "The sign-in was cancelled.", "it is not said twice");
  await assertAccessible("a sign-in that failed");
  await picture("connectors-failed");
  await person.click(control("Connect Gmail"));
  await until(() => main.signingIn);
  main.signIn.resolve(GMAIL);
  await until(() => names().length > 0);
  assert.deepEqual([names(), toast()], [["Gmail"], "Gmail is connected."]);
});

test("Connect pressed again begins anew, and tells of no cancelled sign-in", async () => {
  const main = await openScreen([]);
  const told = new Set<string | undefined>();
  new MutationObserver(() => told.add(toast())).observe(document.body, { childList: true, subtree: true });
  for (const times of [1, 2]) {
    await person.click(control("Connect Gmail"));
    await until(() => main.asked("connect").length === times && seen(".connectors-waiting").length > 0);
  }
  main.signIn.resolve(GMAIL);
  await until(() => told.has("Gmail is connected."));
  assert.equal(told.has("The sign-in was cancelled."), false);
});

test("a server's mistyped address stays to be mended, and closing the sheet cancels the sign-in", async () => {
  const main = await openScreen([]);
  main.refuse.connect = "The server's address must begin with https://, because your sign-in goes there.";
  await person.click(control("Add a server"));
  await until(() => document.activeElement?.id === "connectorServerName");
  await person.type("notes");
  await person.press("Tab");
  await person.type("http://notes.example.com");
  await person.press("Enter");
  await until(() => texts(".t-field-msg")[0]?.includes("must begin with https://"));
  await assertAccessible("a refused address");
  await picture("connectors-server");
  main.refuse = {};
  await person.press("Enter");
  await until(() => main.signingIn);
  assert.deepEqual(main.asked("connect").at(-1), { name: "notes", address: "http://notes.example.com" });
  await person.press("Escape");
  await until(() => !main.signingIn);
  assert.deepEqual(names(), []);
});

test("an account is renamed, loses a tool, signs in again and is disconnected", async () => {
  const main = await openScreen([
    { ...GMAIL, status: "expired" },
    { ...NOTES, wantsRights: true },
  ]);
  assert.deepEqual(texts(".connectors .t-badge"), ["Sign in again", "Wants more rights"]);
  for (const width of [720, 1440]) {
    await person.resize(width, 900);
    await picture(`connectors-${width}`);
  }
  await assertAccessible("accounts");
  await person.click(control("Reconnect"));
  await until(() => main.signingIn);
  main.signIn.resolve(GMAIL);
  await until(() => !texts(".connectors .t-badge").includes("Sign in again"));

  await pickMore("Gmail", "Rename…");
  await until(() => document.activeElement?.id === "connectorLabel");
  await person.type("Work");
  await person.press("Enter");
  await until(() => texts(".connectors .t-set-row__sub").includes("Work · ada@example.com"));

  await pickMore("Gmail", "Tools…");
  await until(() => seen(".connectors-tools").length > 0);
  const [list] = seen(".connectors-tools");
  assert.equal(list!.scrollHeight, list!.clientHeight, "both tools are in sight");
  await person.click(control("SEND_MAIL"));
  await until(() => main.asked("permissions").length > 0);
  assert.deepEqual(main.asked("permissions")[0]!.offTools, ["SEND_MAIL"]);
  await assertAccessible("tools");
  await picture("connectors-tools");
  await person.click(control("Done"));
  await until(() => seen(".t-scrim").length === 0);

  await pickMore("Gmail", "Disconnect…");
  await until(() => texts(".t-scrim").some((text) => text.includes("Disconnect Gmail (Work)?")));
  const { promise, resolve } = Promise.withResolvers<void>();
  main.goodbye = promise;
  await person.click(control("Disconnect"));
  await until(() => names().length === 1 && seen(".t-scrim").length === 0);
  resolve();
  await until(() => toast() === "Gmail is disconnected.");
  assert.deepEqual(names(), ["notes"]);
});
