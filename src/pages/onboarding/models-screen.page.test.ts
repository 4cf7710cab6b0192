import "./onboarding.css";
import { assertAccessible } from "../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../test/pages/harness.ts";
import { one } from "../design/page.fixture.ts";
import { readModelStatus, statusLine } from "../shared/model-status.ts";
import { startOnboarding } from "./onboarding.ts";

const READY = { ready: true, gpu: 1, appleSpeech: { locale: "de_DE" } };
const FALLBACK = { ready: true, speechEngine: { fallback: true }, progress: { error: "offline" } };

/** The backend is away until the test gives it a status. */
async function open({ isUpdateMode }: { isUpdateMode: boolean }) {
  const world = {
    status: null as object | null,
    asked: [] as string[],
    counted: [] as [string, Record<string, unknown>][],
    push() {},
  };
  const zp = {
    isUpdateMode: async () => isUpdateMode,
    onUpdateMode: (push: () => void) => Object.assign(world, { push }),
    authStatus: async () => ({ authenticated: false }),
    enterDashboard: async () => world.asked.push("dashboard"),
    track: async (name: string, props: Record<string, unknown>) => world.counted.push([name, props]),
  };
  async function request(method: string, path: string) {
    if (method === "POST") world.asked.push(path);
    return world.status ? { status: 200, data: world.status } : { status: 0 };
  }
  Object.assign(window, { zp, zpBackend: { request } });
  document.body.replaceChildren();
  await startOnboarding();
  return world;
}

const says = (text: string) => until(() => one(".models-status").textContent.includes(text), `"${text}"`);

test("a status reads as a line and a percentage", () => {
  const cases = [
    [{ ready: true, appleSpeech: { locale: "en-US" } }, "Apple's speech model for English is ready", 100],
    [{ appleSpeech: { locale: "english" }, onboardingPresent: true }, "Downloading Apple's speech model", 99],
    [{ appleSpeech: { locale: "zzz" }, progress: { pct: 40 } }, "Downloading Apple's speech model", 0],
    [{ progress: { active: true, pct: 40, error: "offline" } }, "Connection lost. Retrying…", 40],
    [{ ...FALLBACK, progress: { active: true, pct: 7 } }, "Retrying the download in the background…", 7],
  ] as const;
  for (const [data, line, percent] of cases) {
    const status = readModelStatus(data);
    assert.deepEqual([statusLine(status), status.percent], [line, percent]);
  }
});

test("the screen follows a download that fails and is tried again, and hands over when the model is ready", async () => {
  const world = await open({ isUpdateMode: true });
  world.push();
  await says("Starting…");
  world.status = { progress: { active: true, pct: 40, totalMb: 310.4 } };
  await says("40%");
  await picture("models-downloading");

  world.status = FALLBACK;
  await says("Couldn't finish the download.");
  await picture("models-fallback");
  await assertAccessible("a download that failed");
  await person.click(one(".models-fallback button"));
  assert.deepEqual(world.asked, ["/api/model/download"]);

  world.status = READY;
  await says("for German is ready100%");
  assert.equal(one(".models-fallback").checkVisibility(), false);
  await until(() => world.asked.includes("dashboard"));
  assert.deepEqual(
    world.counted.map(([name, { attempt_count, sizeMB }]) => [name, attempt_count ?? sizeMB]),
    [
      ["model_download_started", 1],
      ["model_download_failed", 1],
      ["model_download_retried", 2],
      ["model_download_completed", 310],
    ],
  );
});

test("a push takes the sign-in screen's place, and someone who can dictate already may go on", async () => {
  const world = await open({ isUpdateMode: false });
  assert.equal(one("h1").textContent, "Sign in to Tamsel");
  world.status = FALLBACK;
  world.push();
  await says("Couldn't finish the download.");
  assert.equal(one("h1").textContent, "New speech engine");
  await person.click(one(".models-fallback .t-btn--primary"));
  assert.deepEqual(world.asked, ["dashboard"]);
});
