import assert from "node:assert/strict";
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { before, type TestContext, test } from "node:test";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StdioClientTransport } from "@modelcontextprotocol/sdk/client/stdio.js";
import { BUILD } from "../../../../scripts/build.ts";
import { provideBuild } from "../../../../test/build.ts";
import { scratchFolder } from "../../../../test/folders.ts";
import { requestFor } from "../../../common/rules/rights/browser-commands.ts";
import { hostIn } from "../../base/host.fixture.ts";
import { runProgram } from "../../base/programs/run-program.ts";
import { createSocketServer } from "../../base/sockets/socket-server.ts";
import { agentToolsDir, toolScript } from "../../base/tool-scripts.ts";

const PICTURE = Buffer.from("a picture").toString("base64");
const scriptOf = (name: string) => toolScript(agentToolsDir(BUILD), name);

before(provideBuild);

test("a line in the shell becomes a request of one step", () => {
  const cases: [string[], object | undefined][] = [
    [["click", "e12", "--name", "Save"], { action: "click", ref: "e12" }],
    [["click", "button", "--name", "Sign in"], { action: "click", selector: "button", name: "Sign in" }],
    [["--name"], undefined],
    [["click", "e12x", "--name"], { action: "click", selector: "e12x", name: "" }],
    [["fill", "f2e31", "two", "words"], { action: "fill", ref: "f2e31", text: "two words" }],
    [["scroll", "sideways"], { action: "scroll", direction: "down" }],
    [["wait", "All", "done", "--gone"], { action: "wait", text: "All done", gone: true }],
    [["wait-for", "#a"], { action: "wait", selector: "#a" }],
    [["viewport", "390", "844", "mobile"], { action: "viewport", width: 390, height: 844, mobile: true }],
    [["viewport", "reset"], { action: "viewport", reset: true }],
    [["upload", "e1", "/a b", "/c"], { action: "upload", ref: "e1", paths: ["/a b", "/c"] }],
    [["toString"], undefined],
  ];
  for (const [words, step] of cases) assert.deepEqual(requestFor(words)?.steps[0], step, words.join(" "));
  assert.deepEqual(requestFor(["read", "--full"]), { steps: [], observe: "full" });
});

/** A browser that answers with what it was asked, and with a picture when it was asked for one. */
async function openBrowser(t: TestContext) {
  const dataDir = scratchFolder(t);
  const server = createSocketServer(hostIn(dataDir, { dataDir }), {
    name: "browser.sock",
    label: "browser",
    maxRequestChars: 1000,
    maxAnswerMs: 60_000,
    answer(asked) {
      const { observe, toFile } = asked as { observe?: string; toFile?: boolean };
      return {
        ok: observe !== "none",
        text: JSON.stringify(asked),
        ...(observe === "screenshot" && (toFile ? { file: "/drops/page.jpg" } : { image: PICTURE })),
      };
    },
  });
  t.after(server.close);
  await server.open();
  const env = { TAMSEL_BROWSER_SOCK: server.path(), TAMSEL_BROWSER_CHAT: "c1", TAMSEL_BROWSER_KEY: "k" };
  return { env, dataDir, close: server.close };
}

test("the official MCP client lists the tool, and gets the browser's words and its picture", async (t) => {
  const { env } = await openBrowser(t);
  const client = new Client({ name: "test", version: "1" });
  t.after(() => client.close());
  const args = [scriptOf("tamsel-browser-mcp")];
  await client.connect(new StdioClientTransport({ command: process.execPath, args, env }));

  const { tools } = await client.listTools();
  assert.deepEqual(
    [tools.length, tools[0]?.name, (tools[0]?.description?.length ?? 0) < 2048],
    [1, "browser", true],
  );
  const call = (name: string, asked: Record<string, unknown>) => client.callTool({ name, arguments: asked });
  const steps = [{ action: "back" }];
  const text = (observe: string) => ({
    type: "text",
    text: JSON.stringify({ steps, observe, chat: "c1", key: "k" }),
  });
  assert.deepEqual(await call("browser", { steps, observe: "screenshot", chat: "c2" }), {
    content: [text("screenshot"), { type: "image", data: PICTURE, mimeType: "image/jpeg" }],
  });
  assert.deepEqual(await call("browser", { steps, observe: "none" }), {
    content: [text("none")],
    isError: true,
  });
  for (const [name, told] of [
    ["other", "other"],
    // Half an emoji is left where a page's words were cut. Codex takes no answer that has one.
    ["other 🚀".slice(0, -1), "other \ufffd"],
    // Some programs put this between two lines. It doesn't end a request.
    ["other\u2028line", "other\u2028line"],
  ] as const)
    assert.deepEqual(await call(name, {}), {
      content: [{ type: "text", text: `Unknown tool ${told}` }],
      isError: true,
    });
});

test("garbage on its input leaves the MCP server running", async () => {
  const lines = [
    "{oops",
    "",
    "[1]",
    '{"jsonrpc":"2.0","method":"notifications/initialized"}',
    '{"jsonrpc":"2.0","id":1,"method":"toString"}',
    '{"jsonrpc":"2.0","id":2,"method":"initialize","params":{"protocolVersion":"1999-01-01"}}',
  ];
  const program = { command: process.execPath, args: [scriptOf("tamsel-browser-mcp")] };
  const { stdout } = await runProgram(program, { input: lines.join("\r\n"), timeoutMs: 60_000 });
  const answers = stdout
    .trim()
    .split("\n")
    .map((line) => JSON.parse(line));
  assert.deepEqual(
    answers.map(({ id, error, result }) => [id, error?.code ?? result.protocolVersion]),
    [
      [null, -32700],
      [1, -32601],
      [2, "2025-06-18"],
    ],
  );
});

test("the command saves a picture where nothing lies yet, and says so when the app is closed", async (t) => {
  const { env, dataDir, close } = await openBrowser(t);
  const run = async (words: string[], variables: Record<string, string> = env, flags: string[] = []) => {
    const program = { command: process.execPath, args: [...flags, scriptOf("tamsel-browser-cli"), ...words] };
    const { stdout, code } = await runProgram(
      { ...program, env: variables, cwd: dataDir },
      { timeoutMs: 60_000 },
    );
    return [code, stdout.trim().split("\n").at(-1)];
  };
  const file = join(dataDir, "shot.jpg");
  assert.deepEqual(await run(["screenshot", "shot.jpg"]), [0, `Screenshot saved to ${file}`]);
  assert.equal(readFileSync(file, "utf8"), "a picture");
  writeFileSync(file, "mine");
  assert.equal((await run(["screenshot", "shot.jpg"]))[0], 1);
  assert.equal(readFileSync(file, "utf8"), "mine");
  const asPlanner = (...words: string[]) => run(words, env, ["--permission", "--allow-fs-read=*"]);
  assert.deepEqual(await asPlanner("screenshot"), [0, "Screenshot saved to /drops/page.jpg"]);
  assert.equal((await asPlanner("screenshot", "new.jpg"))[0], 1);
  assert.equal(existsSync(join(dataDir, "new.jpg")), false);
  assert.equal((await run(["console"]))[0], 1);
  assert.deepEqual([(await run(["help"]))[0], (await run(["dance"]))[0]], [0, 2]);
  close();
  assert.deepEqual(await run(["read"]), [
    1,
    "The Tamsel app could not be reached (ENOENT). Is it still running?",
  ]);
  assert.match(String(await run(["read"], {})), /^1,The Tamsel preview browser is not available here/);
});
