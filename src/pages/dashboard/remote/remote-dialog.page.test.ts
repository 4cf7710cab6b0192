import { assertAccessible } from "../../../../test/pages/accessibility.ts";
import { project } from "../../../../test/pages/agents/records.ts";
import { openAgentsView, setTheme } from "../../../../test/pages/agents/view.ts";
import { assert, person, picture, seenText, test, until } from "../../../../test/pages/harness.ts";
import type { RemotePairing, RemoteProject } from "../../../common/contract/remote.ts";
import { dialog } from "../../design/dialog.ts";

const QR = `data:image/svg+xml,${encodeURIComponent('<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"><path fill="white" d="M0 0h9v9H0z"/><path d="M1 1h3v3H1zM5 1h1v1H5zM1 5h1v3H1zM5 5h3v1H5zM4 7h2v1H4z"/></svg>')}`;
const OFF: RemotePairing = {
  state: "off",
  error: "",
  mode: "relay",
  projectName: "",
  origin: "",
  connected: false,
  clients: 0,
  expires: 0,
  pairingAvailable: false,
  pending: [],
  approved: [],
  account: "ada@example.com",
  page: "https://agents.example/",
  device: "tower",
  linkError: "",
};
const ON: Partial<RemotePairing> = { state: "on", projectName: "shop", connected: true };

/** Plays the main process. The test changes its status. */
function script(first: Partial<RemotePairing> = {}) {
  const main = {
    status: { ...OFF, ...first },
    started: [] as RemoteProject[],
    asked: [] as unknown[][],
  };
  const answer = async (changes: Partial<RemotePairing> = {}) => Object.assign(main.status, changes);
  const note = (...call: unknown[]) => {
    main.asked.push(call);
    return answer({ pending: [], approved: [] });
  };
  Object.assign(window, {
    zpRemote: {
      status: async () => ({ ...main.status, allowed: true }),
      pairing: async () => ({ ...main.status, ...(main.status.mode === "relay" && { pageQr: QR }) }),
      start(project: RemoteProject) {
        main.started.push(project);
        return answer(ON);
      },
      stop: () => answer({ ...OFF, mode: main.status.mode }),
      renew: () =>
        answer({ pairingAvailable: true, expires: Date.now() + 290_000, url: "http://127.0.0.1:1/#pair=b" }),
      approve: (...call: unknown[]) => note("approve", ...call),
      revoke: (...call: unknown[]) => note("revoke", ...call),
    },
  });
  return main;
}

const button = (label: string) =>
  [...document.querySelectorAll<HTMLElement>(".t-dialog button")].find(
    (one) => one.checkVisibility() && (one.ariaLabel ?? seenText(one)) === label,
  );
const buttons = () =>
  [...document.querySelectorAll<HTMLElement>(".t-dialog__foot > button")]
    .filter((one) => one.checkVisibility())
    .map(seenText);
const body = () => seenText(document.querySelector<HTMLElement>(".remote-dialog")!);

async function open(first?: Partial<RemotePairing>) {
  dialog.close(true);
  const main = script(first);
  await openAgentsView({ projects: [project("shop"), project("secret plans")] });
  const opener = document.getElementById("agentRemoteBtn")!;
  await until(() => !opener.hidden, "the phone in the bar");
  await person.click(opener);
  await until(() => dialog.isOpen() && buttons().length < 7);
  return main;
}

test("opening it shares the open project alone, and a phone that asks is let in with Return", async () => {
  const main = await open();
  await until(() => body().includes("Scan with your phone's camera"));
  assert.deepEqual(
    main.started.map(({ path, spaces }) => [path, spaces.map(({ name }) => name)]),
    [[project("shop").path, ["shop"]]],
  );
  assert.match(body(), /^Sharing shop/);
  assert.deepEqual(buttons(), ["Stop sharing", "Done"]);
  await picture("remote-new-phone");
  await assertAccessible("a project that is shared");

  main.status.pending = [{ browserId: "b1", name: "Ada's iPhone" }];
  await until(() => document.activeElement === button("Allow"), "the focus on Allow");
  await picture("remote-asked");
  await assertAccessible("a phone that asks");
  await person.press("Enter");
  await until(() => main.asked.length === 1);
  assert.deepEqual(main.asked, [["approve", "b1", true, "Ada's iPhone"]]);

  main.status.approved = [{ browserId: "b1", name: "Ada's iPhone", approvedAt: Date.UTC(2026, 0, 5, 12) }];
  main.status.clients = 1;
  await until(() => button("Remove Ada's iPhone"));
  assert.match(body(), /1 phone connected/);
  setTheme("light");
  await picture("remote-allowed-light");
  setTheme("tamsel");
  await person.click(button("Remove Ada's iPhone")!);
  await until(() => main.asked.length === 2);
  await person.click(button("Stop sharing")!);
  await until(() => body().startsWith("Not sharing"));
});

test("without a relay it offers a link for this computer's browsers, and says that phones need more", async () => {
  await open({ mode: "local", page: "" });
  await until(() => buttons().includes("New link"));
  await person.click(button("New link")!);
  await until(() => buttons().includes("Copy pairing link"));
  assert.match(body(), /expires in 5 min.*A phone can't connect yet/s);
  await picture("remote-local");
  await assertAccessible("a pairing link");
  // It says so for a moment only.
  await Promise.all([until(() => button("Copied")), person.click(button("Copy pairing link")!)]);
  await until(() => button("Copy pairing link"));
});

test("a dialog that opens while sharing starts gets the link too", async () => {
  const main = await open({ mode: "local", state: "starting" });
  const pairing = { ...main.status, ...ON, pairingAvailable: true, expires: Date.now() + 290_000 };
  Object.assign(main.status, pairing);
  Object.assign(window.zpRemote, {
    pairing: async () => ({ ...pairing, url: "http://127.0.0.1:1/#pair=a" }),
  });
  await until(() => button("Copy pairing link"));
  assert.ok(!button("New link"));
});

test("a dialog that is closed at once shares nothing", async () => {
  const main = await open({ state: "on" });
  dialog.close(true);
  const { promise: answered, resolve: answer } = Promise.withResolvers<object>();
  Object.assign(window.zpRemote, { pairing: () => answered });
  await person.click(document.getElementById("agentRemoteBtn")!);
  await until(dialog.isOpen);
  await person.press("Escape");
  assert.ok(!dialog.isOpen());
  answer(OFF);
  await until(() => document.getElementById("agentRemoteBtn")!.ariaLabel === "Remote access is off");
  assert.deepEqual(main.started, []);
});

test("a start that failed says why and waits for Try again", async () => {
  const main = await open({ state: "error", error: "Sign in to Tamsel to share agents." });
  await until(() => buttons().includes("Try again"));
  assert.match(body(), /Sign in to Tamsel to share agents\./);
  assert.equal(main.started.length, 0);
  await picture("remote-error");
  await person.click(button("Try again")!);
  await until(() => body().startsWith("Sharing shop"));
});
