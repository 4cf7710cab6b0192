import assert from "node:assert/strict";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { until } from "../../../test/until.ts";
import { keptFilesIn } from "../../common/rules/composer/attachment-kinds.ts";
import { keepToSharesOf } from "../base/files/network-paths.ts";
import { hostIn } from "../base/host.fixture.ts";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { agentsFor, given, openAgents, untilStopped } from "../turns/agents.fixture.ts";
import { createDropFolder } from "./drop-folder.ts";
import { imageBlocks } from "./image-blocks.ts";
import { createAttachments } from "./index.ts";

const MB = 1024 * 1024;

function png(width: number, size = 32): Buffer {
  const bytes = Buffer.alloc(size);
  bytes.write("\x89PNG\r\n", "latin1");
  bytes.writeUInt32BE(width, 16);
  return bytes;
}

/** Whether a chat has the file. */
const isHeld = ({ path }: { path: string }) =>
  readdirSync(dirname(path)).some((name) => name.startsWith("of-"));

test("an edit through a plain second name reaches the file itself, also when it saves by replacing", async (t) => {
  const folder = scratchFolder(t);
  const clock = turnedClock(Date.now());
  const places = [scratchFolder(t)];
  if (existsSync("/dev/shm")) {
    // On a disk of its own, where no hard link leads to the user's file.
    const other = mkdtempSync("/dev/shm/drops-");
    t.after(() => rmSync(other, { recursive: true }));
    places.push(other);
  }
  const replaces = (path: string, text: string) => {
    writeFileSync(`${path}.new`, text);
    renameSync(`${path}.new`, path);
  };
  mkdirSync(join(folder, "Téléchargements"));
  for (const place of places)
    for (const [name, save] of [
      ["отчёт.md", writeFileSync],
      ["Téléchargements/notes.md", writeFileSync],
      ["Téléchargements/notes.md", replaces],
    ] as const) {
      const file = join(folder, name);
      writeFileSync(file, "old");
      const drops = createDropFolder(join(place, "drops"), clock);
      const staged = await drops.stage(file);
      assert.match(staged, /^[\x20-\x7e]+$/);
      save(staged, "new");
      assert.equal(readFileSync(file, "utf8"), "new", `${place} ${name}`);

      await clock.turn(25 * 3600_000);
      await drops.newPath("");
      assert.deepEqual([existsSync(staged), readFileSync(file, "utf8")], [false, "new"]);
    }
  await assert.rejects(createDropFolder(folder, clock).stage(folder), /That is not a file/);
});

test("pasted text and pictures live as long as a chat that has them, and a month longer", async (t) => {
  const clock = turnedClock(Date.now());
  const { rooms, shell, turns, host, registry, zp, newChat, open } = agentsFor(t, { clock });
  const domain = createAttachments(host, { ...rooms, shell });
  domain.operations?.(registry);
  turns.setParticipants([domain.participant]);
  const save = async (name: string) => {
    const { path } = given(await zp.saveDroppedFile({ name, bytes: png(1) }));
    return { path, name };
  };
  const paste = given(await zp.savePastedText("A long log"));
  const [picture, cut, waiting, forgotten, stopped] = await Promise.all(
    ["図.png", "b.png", "c.png", "d.png", "e.png"].map(save),
  );
  const files = [paste, picture!, cut!, waiting!, forgotten!];
  const there = () => files.map(({ path }) => existsSync(path));
  assert.deepEqual(
    [picture!.path, dirname(picture!.path)].map((path) => statSync(path).mode & 0o777),
    [0o600, 0o700],
  );

  const [chat, other] = [await newChat(), await newChat()];
  given(await zp.chatSend({ ...chat, text: "Look", attachments: [paste, picture!] }));
  given(await zp.chatSend({ ...chat, text: "And here", attachments: [picture!, cut!] }));
  given(await zp.chatSend({ ...other, text: "You too", attachments: [paste] }));
  const turn = zp.chatSend({ ...chat, text: "Stopped at once", attachments: [stopped!] });
  await turns.stop(chat);
  assert.equal((await turn).ok, false);
  await clock.turn(48 * 3600_000);
  given(await zp.keepUnsentFiles(keptFilesIn(JSON.stringify({ path: waiting!.path }))));
  assert.deepEqual([...there(), existsSync(stopped!.path)], [true, true, true, true, false, true]);

  const second = (await open(chat)).messages.find(({ text }) => text === "And here")!;
  for (const [step, left] of [
    [() => zp.chatDeleteExchange({ ...chat, messageId: second.id }), [true, true, false, true, false]],
    [() => zp.chatDelete(chat), [true, false, false, true, false]],
    [() => zp.chatDelete(other), [false, false, false, true, false]],
  ] as const) {
    const before = there();
    given(await step());
    for (const [days, wanted] of [
      [29, before],
      [2, left],
    ] as const) {
      await clock.turn(days * 24 * 3600_000);
      given(await zp.keepUnsentFiles(keptFilesIn(JSON.stringify({ path: waiting!.path }))));
      assert.deepEqual(there(), wanted, `${step} ${days}`);
    }
  }
});

test("a pasted text outlives its chat for a project's copy that is opened only later", async (t) => {
  const clock = turnedClock(Date.now());
  const app = agentsFor(t, { clock });
  const domain = createAttachments(app.host, { ...app.rooms, shell: app.shell });
  domain.operations?.(app.registry);
  app.turns.setParticipants([domain.participant]);
  const chat = await app.newChat();
  const paste = given(await app.zp.savePastedText("A long list"));
  given(await app.zp.chatSend({ ...chat, text: "Sort this", attachments: [paste] }));
  await app.chats.saveAll();
  const copy = `${app.repoPath}-v2`;
  cpSync(app.repoPath, copy, { recursive: true });
  given(await app.zp.chatDelete(chat));
  await app.close();
  // As a Mac's Finder does when the user has looked into the folder.
  writeFileSync(join(dirname(dirname(paste.path)), ".DS_Store"), "");

  const later = openAgents(app.folder, { clock });
  createAttachments(later.host, { ...later.rooms, shell: later.shell }).operations?.(later.registry);
  assert.equal((await later.list(copy)).length, 1);
  await until(() => readdirSync(dirname(paste.path)).includes(`of-${chat.chatId}`));
  await clock.turn(60 * 24 * 3600_000);
  given(await later.zp.keepUnsentFiles([]));
  assert.equal(readFileSync(paste.path, "utf8"), "A long list");
  await later.close();
});

test("what an edit took out keeps its pasted text, also after the correction is deleted", async (t) => {
  const { rooms, shell, turns, host, registry, zp, newChat, open } = agentsFor(t);
  const domain = createAttachments(host, { ...rooms, shell });
  domain.operations?.(registry);
  turns.setParticipants([domain.participant]);
  const paste = given(await zp.savePastedText("A long log"));
  const chat = await newChat();
  const ask = async (text: string) => {
    given(await zp.chatSend({ ...chat, text, attachments: [paste] }));
    return { ...chat, messageId: (await open(chat)).messages.find((row) => row.text === text)!.id };
  };
  given(await zp.chatRewind(await ask("Sort tihs")));
  given(await zp.chatDeleteExchange(await ask("Sort this")));
  assert.equal(isHeld(paste), true);
});

test("a copied project's chat and a fork keep what the first chat was given when that is deleted", async (t) => {
  const clock = turnedClock(Date.now());
  const app = agentsFor(t, { clock });
  const domain = createAttachments(app.host, { ...app.rooms, shell: app.shell });
  domain.operations?.(app.registry);
  app.turns.setParticipants([...Object.values(app.turns.participants), domain.participant]);
  const { zp, repoPath } = app;
  const chat = await app.newChat();
  const paste = given(await zp.savePastedText("A long list"));
  given(await zp.chatSend({ ...chat, text: "Sort this", attachments: [paste] }));
  await app.chats.saveAll();

  const copy = `${repoPath}-v2`;
  cpSync(repoPath, copy, { recursive: true });
  const copied = { repoPath: copy, chatId: (await app.list(copy))[0]!.id };
  const fork = await app.newChat();
  given(await zp.chatSetContext({ ...fork, contextChatIds: [chat.chatId], forkOf: chat.chatId }));
  given(await zp.chatSend({ ...fork, text: "Go on", attachments: [paste] }));

  const exchange = async (of: typeof chat) => ({ ...of, messageId: (await app.open(of)).messages[0]!.id });
  for (const [step, isThere] of [
    [async () => zp.chatDeleteExchange(await exchange(chat)), true],
    [() => zp.chatDelete(chat), true],
    [async () => zp.chatDeleteExchange(await exchange(copied)), true],
    // The fork keeps the talk that it was forked from, and that still names the file.
    [async () => zp.chatDeleteExchange(await exchange(fork)), true],
    [() => zp.chatDelete(fork), false],
  ] as const) {
    given(await step());
    assert.equal(isHeld(paste), isThere, `${step}`);
  }
  await clock.turn(60 * 24 * 3600_000);
  given(await zp.keepUnsentFiles([]));
  assert.equal(existsSync(paste.path), false);
});

test("a picture goes as it is, redrawn, or not at all", async (t) => {
  const folder = scratchFolder(t);
  const jpeg = (width: string) => Buffer.from(`ffd8ffe00004aaaaffc0000b080010${width}`, "hex");
  // Only as a JPEG does a heavy picture come out light.
  const redraw = async (bytes: Uint8Array, { type }: { type: string }) =>
    Buffer.alloc(type === "image/png" && bytes.length > MB ? 4 * MB : 3);
  const cases: [string, Buffer, string | undefined][] = [
    ["small.PNG", png(1568), "image/png 32"],
    ["wide.png", png(1569), "image/png 3"],
    ["heavy.png", png(1000, 4 * MB), "image/jpeg 3"],
    ["misnamed.png", jpeg("0620"), "image/jpeg 17"],
    ["wide.jpg", jpeg("0621"), "image/jpeg 3"],
    ["cut.jpg", jpeg(""), undefined],
    ["heavy.gif", Buffer.alloc(5 * MB, "GIF89a"), undefined],
    ["words.png", Buffer.from("Not found"), undefined],
    ["other.bmp", png(1), undefined],
  ];
  for (const [name, bytes, wanted] of cases) {
    const path = join(folder, name);
    writeFileSync(path, bytes);
    const [block] = await imageBlocks([{ path, name }], { redraw });
    assert.equal(block && `${block.source.media_type} ${atob(block.source.data).length}`, wanted, name);
  }
});

test("a chat's picture is drawn, unless that would sign the user in on another computer", async (t) => {
  const folder = scratchFolder(t);
  const host = hostIn(folder, { desktop: { files: { allow: (path: string) => path } } });
  const needs = { shell: { resolveExecutable: () => "" }, chats: { readChat: () => null } };
  const { request } = callsFrom("dashboard", (registry) =>
    createAttachments(host, needs).operations?.(registry),
  );
  const path = join(folder, "a.png");
  writeFileSync(path, png(1));
  // Dragged from a web page, it has no path of its own.
  const dragged = await request("zpAgent.saveDroppedFile", { name: "図.png", bytes: png(1) });
  const { path: saved } = given(dragged as { ok: true; path: string });
  keepToSharesOf(() => []);
  t.after(() => keepToSharesOf(null));
  const addressOf = (path: string) => request("zpAgent.pictureAddress", { path }) as Promise<{ url: string }>;
  const first = await addressOf(path);
  assert.ok(first.url.startsWith(path));
  assert.ok((await addressOf(saved)).url.startsWith(saved));
  assert.deepEqual(await addressOf(`/${path}`), { ok: false, error: "That is not a picture." });

  // A design that is exported again under its name: a page shows what it has loaded from the same address before.
  utimesSync(path, 1, 1);
  assert.notEqual((await addressOf(path)).url, first.url);
});

test("pictures reach a turn and a joined message, and the Planner may read what was pasted", async (t) => {
  const { rooms, shell, turns, host, registry, zp, engine, folder, newChat } = agentsFor(t);
  const domain = createAttachments(host, { ...rooms, shell });
  domain.operations?.(registry);
  turns.setParticipants([domain.participant, turns.participants.liveJoin]);
  const paste = given(await zp.savePastedText("A long log"));
  assert.equal((await zp.savePastedText("é".repeat(12.5 * MB + 1))).ok, false);
  const attachments = [{ path: join(folder, "a.png"), name: "a.png" }];
  writeFileSync(join(folder, "a.png"), png(10));

  const chat = await newChat({ mode: "planner" });
  engine.next.push(untilStopped);
  void zp.chatSend({ ...chat, text: paste.path, attachments });
  await until(() => engine.agents[0]?.prompt);
  given(await zp.chatJoin({ ...chat, id: "q", text: "and this", attachments }));
  const { sendOptions, joined, options } = engine.last;
  assert.deepEqual([sendOptions.images?.length, joined[0]?.images?.length], [1, 1]);
  assert.deepEqual(options.extraDirs, []);

  // Claude's Planner may read these files wherever they lie. This one needs their folders.
  const confined = await newChat({ coderChoiceId: "opencode:a/b", mode: "planner" });
  given(await zp.chatSend({ ...confined, text: paste.path, attachments }));
  assert.deepEqual(engine.last.options.extraDirs, [dirname(dirname(paste.path)), folder]);
});

test("under Wayland the desktop's own box takes the screenshot, also where a program for the X server is there", async (t) => {
  const folder = scratchFolder(t);
  const [picked, program] = [join(folder, "Screenshot.png"), join(folder, "scrot")];
  writeFileSync(picked, "what is on the screen");
  writeFileSync(program, '#!/bin/sh\necho black > "$2"', { mode: 0o755 });
  const answers = [async () => picked, async () => null, () => Promise.reject(new Error("No such box"))];
  const host = hostIn(folder, {
    os: "linux",
    env: { WAYLAND_DISPLAY: "wayland-0" },
    desktop: { screen: { pickPicture: () => answers.shift()!() } },
  });
  const shell = { resolveExecutable: (name: string) => (name === "scrot" ? program : "") };
  const domain = createAttachments(host, { shell, chats: { readChat: () => null } });
  const { request } = callsFrom("dashboard", (registry) => domain.operations?.(registry));
  const capture = () => request("zpAgent.captureScreenshot");

  const { path } = (await capture()) as { path: string };
  assert.equal(readFileSync(path, "utf8"), "what is on the screen");
  assert.deepEqual(await capture(), { ok: false, canceled: true });
  assert.deepEqual(await capture(), {
    ok: false,
    error: "Screenshots are not available on this computer yet.",
  });
});
