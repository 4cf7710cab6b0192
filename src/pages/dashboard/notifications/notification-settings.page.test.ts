import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { assert, picture, test, until } from "../../../../test/pages/harness.ts";
import { control, openSettings, texts } from "../settings/settings.fixture.ts";

const says = (text: string) => until(() => texts(".t-set-row__sub").includes(text), text);

test("the switches show only what was read, and keep their state when a change fails", async () => {
  const backend = {
    data: { enabled: "yes", popup: true, sound: true } as object,
    postStatus: 200,
    posts: [] as string[],
  };
  async function request(method: string, path: string) {
    if (method === "GET") return { status: 200, data: backend.data };
    backend.posts.push(path);
    const [name, value] = path.split("?")[1]!.split("=");
    if (backend.postStatus === 200) backend.data = { ...backend.data, [name!]: value === "true" };
    return { status: backend.postStatus };
  }
  await openSettings("agents", { prepare: () => Object.assign(window.zpBackend, { request }) });
  await says("Cannot read notification settings.");
  assert.ok(control("Agent notifications").disabled);

  backend.data = { enabled: true, popup: true, sound: true };
  control("Check again").click();
  await says("A tone when an agent needs you.");
  await assertAccessible("the notification switches");
  await picture("notification-settings");
  control("Notification sound").click();
  await until(() => control("Notification sound").ariaChecked === "false");

  backend.postStatus = 500;
  control("Agent notifications").click();
  await says("Could not update notifications. Check again.");
  assert.equal(control("Agent notifications").ariaChecked, "true");
  // The sentence also stays when the switches are read again, which happens every two seconds.
  window.dispatchEvent(new Event("focus"));
  await new Promise((resolve) => setTimeout(resolve));
  await says("Could not update notifications. Check again.");

  backend.postStatus = 200;
  control("Agent notifications").click();
  await says("Off. Agents finish and ask without telling you.");
  assert.ok(!texts(".settings-row-title").includes("Pop-up notification"));
  assert.deepEqual(backend.posts, [
    "/api/agent-nudge/config?sound=false",
    ...Array(2).fill("/api/agent-nudge?enabled=false"),
  ]);
});

test("a search finds the switches that come only once they are read", async () => {
  const request = async () => ({ status: 200, data: { enabled: true, popup: true, sound: true } });
  await openSettings("general", { prepare: () => Object.assign(window.zpBackend, { request }) });
  const field = control<HTMLInputElement>("Search settings");
  field.value = "pop-up";
  field.dispatchEvent(new Event("input"));
  await until(() => texts(".settings-row-title").includes("Pop-up notification"));
});
