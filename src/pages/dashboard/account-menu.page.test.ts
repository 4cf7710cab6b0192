import "./dashboard.css";
import { assertAccessible } from "../../../test/pages/accessibility.ts";
import { assert, person, test, until } from "../../../test/pages/harness.ts";
import { h } from "../design/elements.ts";
import { add, one } from "../design/page.fixture.ts";
import { displayNameFrom, initialsFrom, initProfile } from "./account-menu.ts";

const SIGNED_IN = { authenticated: true, user: { sub: "1", email: "jo.smith+x@example.com" } };

async function open(authStatus: () => Promise<unknown>, signOut?: () => Promise<unknown>): Promise<string[]> {
  const told: string[] = [];
  Object.assign(window, { zpDash: { platform: "win32", authStatus, signOut } });
  document.body.replaceChildren();
  const place = add(h("div", { style: "position: fixed; left: 6px; bottom: 8px" }));
  await initProfile({ place, showView: (view) => told.push(view), setOwnerName: (name) => told.push(name) });
  await person.click(one(".rail-button"));
  return told;
}

const focused = () => one(":focus").ariaLabel ?? one(":focus .t-menu__text").textContent;
const isOpen = () => !one(".account-menu").hidden;

test("an initial and a name come from the name, else from the address", () => {
  for (const [user, expected] of [
    [{ name: "  ", email: "jo.smith+x@example.com" }, ["J", "Jo"]],
    [{ name: " 🦊 Fox " }, ["🦊", "🦊 Fox"]],
    [{ email: "_x@example.com" }, ["_", "Your account"]],
    [{}, ["", "Your account"]],
  ] as const) {
    assert.deepEqual([initialsFrom(user), displayNameFrom(user)], expected);
  }
});

test("the keys go round the items, and Escape closes the menu without reaching the page", async () => {
  const told = await open(async () => SIGNED_IN);
  const visited = [focused()];
  for (const key of ["Shift+Tab", "Tab", "ArrowDown", "ArrowUp"]) {
    await person.press(key);
    visited.push(focused());
  }
  assert.deepEqual(visited, ["Settings", "Log out", "Settings", "Help", "Settings"]);
  assert.equal(one("kbd").textContent, "Ctrl+,");
  await assertAccessible("the account menu, with the focus on an item that has a key");

  let heard = 0;
  document.addEventListener("keydown", ({ key }) => key === "Escape" && heard++);
  await person.press("Escape");
  assert.deepEqual([isOpen(), focused(), heard], [false, "Account", 0]);
  await person.press("Escape");
  assert.equal(heard, 1);

  for (const key of ["Enter", "Tab", "Enter"]) await person.press(key);
  assert.deepEqual([told, isOpen()], [["Jo", "help"], false]);
});

test("whoever is signed in as somebody else than before is told as whom", async () => {
  const toldOf = async (email: string) => {
    await open(async () => ({ authenticated: true, user: { sub: "1", email } }));
    return document.querySelector("#toast")?.textContent ?? "";
  };
  await toldOf("jo@example.com");
  assert.equal(await toldOf("jo@example.com"), "");
  assert.match(await toldOf("eve@example.com"), /^Signed in as eve@example\.com\./);
});

test("without a session there is no name and no Log out, and a click elsewhere closes the menu", async () => {
  for (const [status, rest] of [
    [async () => ({ ...SIGNED_IN, authenticated: false }), "Signed outSettingsCtrl+,HelpSign in"],
    [() => Promise.reject(new Error("gone")), "Account unavailableSettingsCtrl+,Help"],
  ] as const) {
    const told = await open(status);
    assert.deepEqual([told, one(".account-menu").textContent], [[], `Your account${rest}`]);
    await person.click({ x: 600, y: 100 });
    assert.equal(isOpen(), false);
  }
});

test("a sign-out that fails says so and can be tried again", async () => {
  const attempts: ((error: Error) => void)[] = [];
  await open(
    async () => SIGNED_IN,
    () => new Promise((_, reject) => attempts.push(reject)),
  );
  for (const key of ["ArrowUp", "Enter", "Enter"]) await person.press(key);
  assert.deepEqual([focused(), attempts.length], ["Signing out...", 1]);
  attempts[0]!(new Error("gone"));
  await until(() => focused() === "Log out");
  assert.equal(one("#toast").textContent, "Could not sign out. Try again.");
  await person.press("Enter");
  assert.equal(attempts.length, 2);
});
