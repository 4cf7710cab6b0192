import assert from "node:assert/strict";
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, symlinkSync } from "node:fs";
import { basename, join } from "node:path";
import { type TestContext, test } from "node:test";
import { turnedClock } from "../../../../test/clock.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { until } from "../../../../test/until.ts";
import { stageCloud } from "../../../account-service/account-service.fixture.ts";
import { accountFolder } from "../../backend/index.ts";
import { type Clock, systemClock } from "../../base/clock.ts";
import { writeWhole } from "../../base/files/whole-file.ts";
import { ADA, GRACE } from "../../cloud/cloud.fixture.ts";
import { launchDeletion } from "./deletion.fixture.ts";

/** Grace has used this computer too, and Ada is signed in. */
async function openComputer(t: TestContext, clock: Clock = systemClock) {
  const service = await stageCloud();
  t.after(service.close);
  const folder = scratchFolder(t);
  const env = service.variablesFor({});
  const launch = () => launchDeletion(folder, env, clock);
  const app = launch();
  const { dataDir } = app;
  const ids: string[] = [];
  for (const person of [GRACE, ADA]) {
    service.accounts.admit(person.email, person);
    const user = (await app.cloud.auth.loginEmail(person.email, person.password))!;
    writeWhole(join(accountFolder(dataDir, user), "usage.db"), person.name);
    app.cloud.countHourly("chat_created");
    ids.push(user.sub);
  }
  await app.cloud.quitSteps?.exit?.hours?.();
  const [grace, ada] = ids as [string, string];
  const own = accountFolder(dataDir, { sub: ada });
  writeWhole(join(dataDir, "usage.db"), "shared");
  writeWhole(join(dataDir, "account-db-migration.json"), JSON.stringify({ account: basename(own) }));
  writeWhole(
    join(dataDir, "connectors/accounts.json"),
    JSON.stringify({ connections: ids.map((ownerId) => ({ ownerId })) }),
  );
  for (const id of ids)
    writeWhole(join(dataDir, `connectors/accounts.json.damaged-${id}`), `{"ownerId":"${id}"`);
  const read = (name: string) => JSON.parse(readFileSync(join(dataDir, name), "utf8"));

  function assertGone(what?: string): void {
    assert.equal(launch().cloud.auth.currentUser(), null, what);
    // A sign-out empties the session's file before it removes it.
    const left = readdirSync(dataDir).filter((name) => !name.endsWith(".tmp") && name !== "session.json");
    assert.deepEqual(
      left.sort(),
      ["account-db-migration.json", "accounts", "connectors", "hourly-usage.json"],
      what,
    );
    assert.deepEqual(
      readdirSync(join(dataDir, "accounts")),
      [basename(accountFolder(dataDir, { sub: grace }))],
      what,
    );
    assert.deepEqual(read("connectors/accounts.json"), { connections: [{ ownerId: grace }] }, what);
    assert.deepEqual(
      readdirSync(join(dataDir, "connectors")).filter((name) => name.includes(".damaged-")),
      [`accounts.json.damaged-${grace}`],
      what,
    );
    assert.deepEqual(Object.keys(read("hourly-usage.json").owners), [grace], what);
    assert.deepEqual(
      [service.accounts.has(ADA.email), service.accounts.has(GRACE.email)],
      [false, true],
      what,
    );
  }

  return { app, launch, service, folder, env, dataDir, own, ada, assertGone };
}

test("a deletion killed before any one of its changes on disk is finished at the next start", async (t) => {
  for (let change = 1; ; change++) {
    const { launch, folder, env, service, own, assertGone } = await openComputer(t);
    const program = join(import.meta.dirname, "deletion.fixture.ts");
    const child = spawn(process.execPath, [program, folder, String(change)], {
      // The test run's own variables say where the program lies compiled already.
      env: { ...process.env, ...env },
      stdio: "inherit",
    });
    const [, signal] = await once(child, "exit");
    const next = launch();
    await next.start();
    // The first change is the receipt, and before it nothing has begun.
    if (change === 1) assert.ok(service.accounts.has(ADA.email) && existsSync(own));
    else assertGone(`killed before change ${change}`);
    assert.deepEqual(next.boxes, []);
    if (signal) continue;
    assert.ok(change > 8, "the kills were counted");
    return;
  }
});

test("the cloud is asked only when all has stopped, and again for as long as it is still deleting", async (t) => {
  const clock = turnedClock(Date.now());
  const { app, service, assertGone } = await openComputer(t, clock);
  service.answer("/me", { status: 202, body: { pending: true } });
  const deleting = app.deleteAccount();
  await until(() => service.calls("/me").length === 1 && clock.waiting() === 1);
  assert.deepEqual([app.steps, app.cloud.account.isBeingDeleted()], [["work", "backend"], true]);
  assert.deepEqual(await app.deleteAccount(), { ok: false, error: "Account deletion is already running." });
  service.answer("/me");
  await clock.turn(250);
  assert.deepEqual(await deleting, { ok: true });
  assertGone();
  assert.deepEqual(app.steps.slice(-2), ["rows", "sign-in screen"]);
  assert.equal(app.cloud.account.isBeingDeleted(), false);
});

test("a wrong word, another account or a running dictation stops nothing", async (t) => {
  const { app } = await openComputer(t);
  for (const changes of [{ confirmation: "Delete" }, { userId: "somebody" }])
    assert.deepEqual(await app.deleteAccount(changes), {
      ok: false,
      error: "The signed-in account changed. Open Settings again.",
    });
  app.microphone.isInUse = true;
  assert.match(JSON.stringify(await app.deleteAccount()), /Stop the current recording/);
  assert.deepEqual([app.steps, app.cloud.account.isBeingDeleted()], [[], false]);
});

test("a deletion that was seen to fail removes nothing, and the next start doesn't take it up by itself", async (t) => {
  const replies = [
    [{ status: 200, body: "<html>" }, "Account deletion returned an invalid response. Try again."],
    [{ status: 200, body: { ok: "yes" } }, "Account deletion could not finish. Try again."],
    [{ status: 503, body: { error: "Try later." } }, "Try later."],
  ] as const;
  const { app, launch, service, own } = await openComputer(t);
  for (const [reply, error] of replies) {
    service.answer("/me", reply);
    assert.deepEqual(await app.deleteAccount(), { ok: false, error });
  }
  service.answer("/me");
  const next = launch();
  await next.start();
  assert.deepEqual(
    [service.accounts.has(ADA.email), existsSync(own), next.cloud.account.isBeingDeleted()],
    [true, true, true],
  );

  // Whoever signs in again has changed their mind.
  await next.cloud.auth.loginEmail(ADA.email, ADA.password);
  assert.deepEqual([next.cloud.deletion.receipts.all(), next.cloud.account.isBeingDeleted()], [[], false]);
});

test("when the cloud's answer was lost, trying again finishes, and so does a yes at the next start", async (t) => {
  for (const way of ["again", "start"]) {
    const { app, launch, service, assertGone } = await openComputer(t);
    const answer = service.hold("/me");
    const deleting = app.deleteAccount();
    await answer.arrived;
    service.isOnline = false;
    answer.release();
    assert.match(JSON.stringify(await deleting), /Could not reach/);
    service.isOnline = true;
    if (way === "again") assert.deepEqual(await app.deleteAccount(), { ok: true });
    else {
      const next = launch();
      await next.start();
      await next.press(1);
    }
    assertGone(way);
  }
});

test("a session that was revoked before the deletion is not taken for a deleted account", async (t) => {
  const { app, launch, service, own } = await openComputer(t);
  service.accounts.admit(ADA.email, { password: "a new password" });
  assert.deepEqual(await app.deleteAccount(), {
    ok: false,
    error: "Sign in to the account you want to delete.",
  });
  await launch().start();
  assert.ok(existsSync(own));
});

test("a password changed after a deletion has failed loses nothing, and a sign-in settles the question", async (t) => {
  const { app, launch, service, own } = await openComputer(t);
  service.answer("/me", { status: 503, body: { error: "Try later." } });
  await app.deleteAccount();
  service.accounts.admit(ADA.email, { password: "a new password" });

  const declining = launch();
  await declining.start();
  await declining.press(0);
  assert.deepEqual(
    [declining.boxes, existsSync(own)],
    [["Remove the data of the account you tried to delete?"], true],
  );

  const signingIn = launch();
  await signingIn.start();
  await signingIn.cloud.auth.loginEmail(ADA.email, "a new password");
  await signingIn.press(1);
  assert.deepEqual(
    [signingIn.boxes.length, existsSync(own), signingIn.cloud.deletion.receipts.all()],
    [1, true, []],
  );
});

test("a killed deletion that the next start fails to finish says so, and doesn't go on behind the user's back", async (t) => {
  const { app, launch, service, own, ada } = await openComputer(t);
  app.cloud.deletion.receipts.note(ada, { cloudAsked: true });
  service.answer("/me", { status: 503, body: { error: "Try later." } });
  const next = launch();
  await next.start();
  service.answer("/me");
  await launch().start();
  assert.deepEqual(
    [next.boxes, service.accounts.has(ADA.email), existsSync(own)],
    [["Your account deletion could not finish"], true, true],
  );
});

test("a deletion tried without a network leaves nothing to finish, and the account in use", async (t) => {
  const { app, service } = await openComputer(t);
  service.close();
  assert.match(JSON.stringify(await app.deleteAccount()), /Could not reach/);
  assert.deepEqual(app.cloud.deletion.receipts.all(), []);
  assert.deepEqual([app.steps.at(-1), app.cloud.account.isBeingDeleted()], ["backend again", false]);
});

test("neither a torn receipt nor another account's keeps an account from being deleted", async (t) => {
  const { app, dataDir, own } = await openComputer(t);
  const others = JSON.stringify({ userId: "other", cloudDeleted: false });
  writeWhole(join(dataDir, "account-deletion.json"), others);
  writeWhole(join(dataDir, "account-deletion-0a.json"), '{"userId":"oth');
  assert.deepEqual([await app.deleteAccount(), existsSync(own)], [{ ok: true }, false]);
  assert.equal(readFileSync(join(dataDir, "account-deletion.json"), "utf8"), others);
});

test("an account folder that is a link into a project is not followed, and the next start says so", async (t) => {
  const { app, launch, folder, own } = await openComputer(t);
  mkdirSync(join(folder, "project/src"), { recursive: true });
  rmSync(own, { recursive: true });
  symlinkSync(join(folder, "project"), own);
  assert.deepEqual(await app.deleteAccount(), { ok: false, error: "The account folder is a symbolic link." });
  const next = launch();
  await next.start();
  assert.deepEqual([next.boxes, readdirSync(own)], [["Local account cleanup could not finish"], ["src"]]);
});
