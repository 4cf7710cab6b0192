import "./onboarding.css";
import { assertAccessible } from "../../../test/pages/accessibility.ts";
import { assert, person, picture, test, until } from "../../../test/pages/harness.ts";
import type { PermissionStatus } from "../../common/contract/records/app.ts";
import { h } from "../design/elements.ts";
import { one } from "../design/page.fixture.ts";
import { openDictationScreen } from "./dictation-screen.ts";

function open(system: "MacIntel" | "Linux x86_64") {
  const world = {
    status: { microphone: "denied", accessibility: "denied", screen: "unknown" } as PermissionStatus,
    reads: 0,
    asked: [] as string[],
    tracked: [] as string[],
    finished: [] as unknown[],
    problem: "",
  };
  const ask = (name: string) => async () => world.asked.push(name);
  Object.defineProperty(navigator, "platform", { value: system, configurable: true });
  Object.assign(window, {
    zp: {
      permStatus: async () => {
        world.reads++;
        return world.status;
      },
      requestMic: ask("microphone"),
      openAccessibility: ask("accessibility"),
      track: async (name: string) => world.tracked.push(name),
    },
  });
  document.body.replaceChildren(h("main"));
  openDictationScreen(one("main"), async (choice) => {
    world.finished.push(choice);
    return world.problem;
  });
  return world;
}

const control = (name: string) =>
  [...document.querySelectorAll("button")].find(
    (button) => (button.ariaLabel ?? button.textContent) === name,
  )!;
const isSeen = (name: string) => control(name).checkVisibility();
const hint = () => one(".setup-hint").textContent;

test("whoever declines is asked for nothing, and goes on at once", async () => {
  const world = open("MacIntel");
  assert.ok(!isSeen("Allow microphone"));
  await picture("onboarding-dictation-off");
  await assertAccessible("the offer");
  world.problem = "Is the disk full?";
  await person.click(control("Continue"));
  await until(() => hint() === "Is the disk full?");
  assert.deepEqual([world.finished, world.asked], [[{ dictation: false }], []]);
});

test("whoever wants it must allow both, and sees each grant when it comes", async () => {
  const world = open("MacIntel");
  await person.click(control("Set up dictation"));
  await until(() => control("Continue").disabled);
  assert.deepEqual(
    [hint(), world.asked],
    ["Allow both to use dictation, or turn dictation off to skip it.", []],
  );
  await person.click(control("Allow microphone"));
  await person.click(control("Allow Accessibility"));
  await until(() => isSeen("Open settings"));
  await picture("onboarding-dictation-asked");
  await assertAccessible("the permissions");

  world.status = { ...world.status, microphone: "granted", accessibility: "granted" };
  await until(() => !control("Continue").disabled);
  // The backend restarts after a permission was granted. Until it is up, the state is unknown.
  world.status = { ...world.status, accessibility: "unknown" };
  const { reads } = world;
  await until(() => world.reads > reads + 1);
  assert.equal(hint(), "Dictation finishes setting up in the background.");
  await picture("onboarding-dictation-ready");
  await person.click(control("Continue"));
  await until(() => world.finished.length === 1);
  assert.deepEqual(
    [world.finished, world.asked, world.tracked],
    [
      [{ dictation: true }],
      ["microphone", "accessibility"],
      [
        "dictation_chosen",
        "permission_requested",
        "permission_denied",
        "permission_requested",
        "permission_granted",
        "permission_granted",
      ],
    ],
  );
});

test("elsewhere than on a Mac there is nothing to allow", async () => {
  const world = open("Linux x86_64");
  await person.click(control("Set up dictation"));
  await picture("onboarding-dictation-linux");
  await person.click(control("Continue"));
  await until(() => world.finished.length === 1);
  assert.deepEqual(world.finished, [{ dictation: true }]);
});
