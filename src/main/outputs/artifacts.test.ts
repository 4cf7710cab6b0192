import assert from "node:assert/strict";
import { symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { test } from "node:test";
import { lacksBirthTimes } from "../../../test/folders.ts";
import { git, made, repository } from "../../../test/git.ts";
import type { ChatRecord } from "../../common/contract/records/chat.ts";
import type { ChatMessage } from "../../common/contract/records/chat-message.ts";
import { given } from "../turns/agents.fixture.ts";
import { chatSources } from "./artifacts/chat-sources.ts";
import { outputsFor, reportEdit } from "./outputs.fixture.ts";

const table = (rows: number) => `| City | Sum |\n|---|---|\n${"| Bern | 1 |\n".repeat(rows)}`;
const several = (count: number, name: (at: number) => string) =>
  Array.from({ length: count }, (_, at) => name(at));

function touch(folder: string, ...paths: string[]): void {
  for (const path of paths)
    writeFileSync(join(made(dirname(join(folder, path))), path.split("/").at(-1)!), "x");
}

test("a chat lists what it made for a reader, and not code, bulk, checkouts or another chat's work", {
  skip: lacksBirthTimes(),
}, async (t) => {
  const { repoPath, folder, newChat, send, zp } = outputsFor(t);
  repository(repoPath);
  const [mine, other] = [await newChat(), await newChat()];
  const chart = '```chart\n{"type": "pie", "title": "Shares"}\n```';
  await send(mine, async (agent) => {
    touch(repoPath, ":checked*out.md");
    git(repoPath, "add", "-A");
    git(repoPath, "commit", "-m", "A checkout");
    touch(
      repoPath,
      "by command.pdf",
      "main.ts",
      "node_modules/a/readme.md",
      "theirs.csv",
      "their-log.md",
      "build/my deck.pptx",
    );
    touch(repoPath, ...several(41, (at) => `unzipped/${at}.pdf`), ...several(5, (at) => `gallery/${at}.png`));
    touch(
      repoPath,
      `.tamsel/proof/${mine.chatId}/shot.png`,
      `.tamsel/proof/${other.chatId}/shot.png`,
      "build/sample.pdf",
    );
    touch(folder, "Desktop/written.md", "Downloads/asked.pdf");
    reportEdit(agent, `${join(folder, "Desktop/written.md")}:1-2 · wrote it`);
    const links = `[deck](build/my%20deck.pptx) \`${join(folder, "Downloads/asked.pdf")}\`\n\n\`\`\`\n[x](build/sample.pdf)\n\`\`\``;
    agent.tell({
      kind: "text",
      text: [links, table(4), "## Sums:", table(3), chart, chart.replace(": ", ":")].join("\n\n"),
    });
    await send(other, (second) => {
      reportEdit(second, "theirs.csv");
      second.tell({ kind: "tool", name: "Bash", detail: "make >their-log.md;", toolUseId: "1" });
    });
  });
  given(
    await zp.chatSavedAnswer({
      ...mine,
      action: "save",
      id: "m",
      text: "Words.\n\n**Kept:**",
      model: "Opus",
    }),
  );

  const { items, complete } = given(await zp.chatArtifacts(mine));
  assert.equal(complete, true);
  assert.deepEqual(
    [...new Set(items.map(({ group }) => group))],
    ["answers", "documents", "slides", "sheets", "images", "folders"],
  );
  assert.deepEqual(items.map(({ name, type }) => `${name}: ${type}`).sort(), [
    "Kept: Saved answer, Opus",
    "Proof: 1 file",
    "Shares: Pie chart in an answer",
    "Sums: Table in an answer, 3 rows",
    "by command.pdf: PDF",
    "gallery: 5 files",
    "my deck.pptx: PowerPoint",
    "written.md: Markdown",
  ]);
  assert.deepEqual(await zp.chatArtifacts({ repoPath, chatId: "none" }), {
    ok: false,
    error: "That chat is gone.",
  });
});

test("a document leaves the list once another chat turns out to have made it", {
  skip: lacksBirthTimes(),
}, async (t) => {
  const { repoPath, newChat, send, zp } = outputsFor(t);
  const [mine, other] = [await newChat(), await newChat()];
  await send(mine, async () => {
    touch(repoPath, "plan.pdf", "my plan.pdf");
    await send(other, () => {});
  });
  const names = async () => given(await zp.chatArtifacts(mine)).items.map(({ name }) => name);
  assert.deepEqual((await names()).sort(), ["my plan.pdf", "plan.pdf"]);
  await send(other, (second) => reportEdit(second, "plan.pdf"));
  assert.deepEqual(await names(), ["my plan.pdf"]);
  await send(other, (second) => second.tell({ kind: "text", text: "See [the plan](my%20plan.pdf)." }));
  assert.deepEqual(await names(), []);
});

test("a long chat is gone through in pieces", async (t) => {
  const { newChat, rooms, zp } = outputsFor(t);
  const chat = await newChat();
  const text = "The report is `docs/report.md`. ".repeat(300);
  for (let n = 0; n < 100; n++) rooms.chats.appendMessage(chat, { role: "assistant", kind: "text", text });
  let others = 0;
  let next = setImmediate(function work() {
    others++;
    next = setImmediate(work);
  });
  given(await zp.chatArtifacts(chat));
  clearImmediate(next);
  assert.ok(others >= 30, `${others} others had their turn`);
});

test("in a project behind a link, a file that its agent names by both ways is listed once", async (t) => {
  const { repoPath, folder, zp, send } = outputsFor(t);
  const link = join(folder, "link");
  symlinkSync(repoPath, link);
  const chat = { repoPath: link, chatId: given(await zp.chatCreate({ repoPath: link })).chat.id };
  await send(chat, (agent) => {
    touch(repoPath, "docs/plan.md");
    reportEdit(agent, join(repoPath, "docs/plan.md"));
    agent.tell({ kind: "text", text: `Written: [plan](${link}/docs/plan.md)` });
  });
  const { items } = given(await zp.chatArtifacts(chat));
  assert.deepEqual(
    items.map((item) => item.kind === "file" && item.path),
    [join(link, "docs/plan.md")],
  );
});

test("a folder shows its folders first and then every file, but no links and nothing hidden", async (t) => {
  const { folder, zp } = outputsFor(t);
  const path = join(folder, "out");
  touch(path, "a.ts", "b.png", "Makefile", ".hidden", "z/inner.md");
  symlinkSync(folder, join(path, "link"));
  const { items } = given(await zp.artifactsFolder({ path })).folder;
  assert.deepEqual(
    items.map(({ name, type }) => `${name}: ${type}`),
    ["z: Folder", "a.ts: TS", "b.png: PNG", "Makefile: File"],
  );
  const pictures = await Promise.all(items.map((item) => zp.artifactThumbnail(item)));
  assert.deepEqual(pictures, ["", "", `files:${join(path, "b.png")}`, ""]);
  assert.deepEqual(await zp.artifactsFolder({ path: join(path, "none") }), {
    ok: false,
    error: "That folder is gone.",
  });
});

test("an answer of a megabyte of tables is looked through", async () => {
  const text = "# Prices\n\na|b\n-|-\n1|2\n3|4\n5|6\n\n".repeat(30_000);
  const messages = [{ id: "m1", role: "assistant", kind: "text", text, at: 1 }] as ChatMessage[];
  const { inChat } = await chatSources({ messages, cwd: "" } as ChatRecord, "");
  assert.deepEqual(
    inChat.map(({ name }) => name),
    ["Prices"],
  );
});
