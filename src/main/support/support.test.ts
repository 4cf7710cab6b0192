import assert from "node:assert/strict";
import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { gunzipSync } from "node:zlib";
import { scratchFolder } from "../../../test/folders.ts";
import { TICKET_ATTACH_MAX_BYTES } from "../../common/rules/support/ticket-images.ts";
import { writeWhole } from "../base/files/whole-file.ts";
import { hostIn } from "../base/host.fixture.ts";
import { ADA, GRACE, openCloud } from "../cloud/cloud.fixture.ts";
import { sendLogs } from "./send-logs.ts";
import { createTicket, listTickets } from "./tickets.ts";

const TICKET = { subject: "It hangs", message: "After a minute." };
const image = (size: number, type = "image/PNG") => ({
  ...TICKET,
  attachment: { type, bytes: new Uint8Array(size).fill(7) },
});

async function open(t: TestContext) {
  const opened = await openCloud(t);
  const home = scratchFolder(t);
  const app = { version: "1.2.3", osVersion: () => "", shellVersion: () => "140", isPackaged: true };
  await opened.signIn(ADA);
  return { ...opened, home, host: hostIn(home, { logDir: join(home, "logs"), desktop: { app } }) };
}

test("a ticket goes with its image, and only its own account lists it", async (t) => {
  const { host, cloud, signIn, service } = await open(t);
  const answer = await createTicket(host, cloud, image(TICKET_ATTACH_MAX_BYTES));
  assert.ok(answer.ok && !answer.emailed);
  const [sent] = service.calls("/support/ticket");
  assert.deepEqual(
    [sent!.body.subject, sent!.body.category, service.lastUpload().length],
    ["It hangs", "Other", TICKET_ATTACH_MAX_BYTES],
  );
  assert.deepEqual(await listTickets(cloud), {
    signedIn: true,
    tickets: [answer.ticket],
    remainingToday: null,
  });
  await signIn(GRACE);
  assert.deepEqual((await listTickets(cloud)).tickets, []);
});

test("a ticket that can't be filed says why, and a wrong image is never uploaded", async (t) => {
  const { host, cloud, service } = await open(t);
  const why = async (sent: object) => Object.values(await createTicket(host, cloud, sent)).join();
  assert.match(await why(image(0)), /^false,The attached image is empty/);
  assert.match(await why(image(TICKET_ATTACH_MAX_BYTES + 1)), /^false,Images can be up to 5 MB/);
  assert.match(await why(image(9, "image/svg+xml")), /^false,Only PNG/);
  assert.deepEqual(service.calls("/support/ticket/attachment"), []);
  service.answer("/support/ticket", { status: 429, body: { error: "Enough." } });
  assert.equal(await why(TICKET), "false,Enough.,429");
  service.answer("/support/ticket", { status: 200, body: "<html>Join our network</html>" });
  assert.equal(await why(TICKET), "false,,0");
  service.isOnline = false;
  assert.ok((await listTickets(cloud)).error);
  cloud.auth.signOut();
  assert.equal(await why(TICKET), "false,not signed in,401");
});

test("only an image on the cloud's own storage is given to the page", async (t) => {
  const { cloud, service } = await open(t);
  const good = ["https://files.example/tickets/a.png", "https://eu.files.example/tickets/a.png"];
  const bad = [
    "https://evilfiles.example/tickets/a",
    "http://files.example/tickets/a",
    "https://files.example/tickets/../a",
    "nonsense",
  ];
  service.answer("/support/tickets", {
    status: 200,
    body: { tickets: [...good, ...bad].map((url) => ({ attachment: { url } })) },
  });
  const { tickets } = await listTickets({
    ...cloud,
    config: { ...cloud.config, attachmentHost: "files.example" },
  });
  assert.deepEqual(
    tickets.flatMap(({ attachment }) => attachment?.url ?? []),
    good,
  );
});

test("the logs go scrubbed, oldest first, without a cut line and without what a link leads to", async (t) => {
  const { host, cloud, home, service } = await open(t);
  assert.deepEqual(await sendLogs(host, cloud), { ok: false, error: "No log files found on this Mac." });
  writeWhole(join(home, "Library/Logs/ZenPod/backend.log"), "from the earlier product");
  assert.partialDeepStrictEqual(await sendLogs(host, cloud), { ok: true, files: 1 });
  const log = (name: string, text: string) => writeWhole(join(host.logDir, name), text);
  log("backend.log", `opened ${home}/shop\n`);
  log("backend.log.1", `transcript: ${"my words ".repeat(120_000)}\nolder\n`);
  log("notes.txt", "my words");
  symlinkSync(join(host.logDir, "notes.txt"), join(host.logDir, "link.log"));

  const answer = await sendLogs(host, cloud);
  assert.ok(answer.ok && answer.files === 2);
  const text = gunzipSync(service.lastUpload()).toString();
  assert.match(
    text,
    /Log folder: <HOME>\/<PATH>\n\n===== backend.log.1 .* kept\) =====\nolder\n\n\n===== backend.log .*\nopened <HOME>\/<PATH>\n$/,
  );
  cloud.auth.signOut();
  assert.deepEqual(await sendLogs(host, cloud), { ok: false, status: 401, error: "Sign in to send logs." });
});
