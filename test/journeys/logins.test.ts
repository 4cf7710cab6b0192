/** Says marked words on two logins of one maker and in three projects, and looks where they turn up again. */
import assert from "node:assert/strict";
import { mkdirSync, writeFileSync } from "node:fs";
import { basename, join } from "node:path";
import { test } from "node:test";
import { ended, leaveNoJobs, POSIX, untilFile } from "../../src/main/jobs/jobs.fixture.ts";
import { openApp } from "../app.ts";
import { until } from "../until.ts";
import { savedChat, visitAgents } from "./visitor.ts";

const PROJECTS = ["shop", "blog", "game"];
const MARKS = ["home", "work"].flatMap((login) =>
  PROJECTS.map((project) => ({ login, project, mark: login + project })),
);

test("no login hears what was said to another, and no project another's answers", POSIX, async (t) => {
  let root = "";
  leaveNoJobs(t, () => [root]);
  const open = await openApp(t, { agents: ["claude", "codex"] });
  const { stage, home, dataDir } = open.computer;
  const { page } = await visitAgents(open);
  const call = (name: string, payload: object) => page.run(`zpAgent.${name}(${JSON.stringify(payload)})`);
  const { profile } = (await call("profileAdd", { cli: "claude", label: "Work" })) as {
    profile: { id: string; dir: string };
  };
  writeFileSync(join(profile.dir, ".claude-stand-in-login"), "ada@work.example");

  const startsJob = `tamsel-job start --key build --verify true --command '${untilFile("build")}' > /dev/null`;
  const answers = MARKS.map(({ mark }) => [
    `${mark}question`,
    [{ say: `${mark}answer it is. Shall I go on?` }],
  ]);
  stage.play({
    claude: {
      replies: {
        ...Object.fromEntries(answers),
        workshopbuild: [{ shell: `${startsJob} && echo Started.` }, { refuse: "usage-limit" }],
      },
      passes: { Summarise: [{ say: "They talked." }] },
    },
    codex: {},
  });

  async function newChat(project: string, fields: object) {
    const repoPath = join(home, "code", project);
    mkdirSync(repoPath, { recursive: true });
    const { chat } = (await call("chatCreate", { repoPath, agentName: "Untitled", ...fields })) as {
      chat: { id: string };
    };
    return { repoPath, chatId: chat.id };
  }
  /** What each login of Claude's was told so far, and in which project. */
  const heard = () =>
    stage.calls("claude").map(({ variables, folder, input }) => ({
      login: variables.CLAUDE_CONFIG_DIR ? "work" : "home",
      project: basename(folder),
      text: input.join("\n"),
    }));
  const passes = (opening: string) => heard().filter(({ text }) => text.startsWith(opening));
  function assertKept() {
    for (const { login, project, text } of heard())
      for (const { mark, ...said } of MARKS) {
        assert.ok(said.login === login || !text.includes(mark), `${mark} on ${login}: ${text}`);
        assert.ok(
          said.project === project || !text.includes(`${mark}answer`),
          `${mark} in ${project}: ${text}`,
        );
      }
  }

  for (const { login, project, mark } of MARKS) {
    const accountId = login === "work" ? profile.id : "default";
    const chat = await newChat(project, { coderChoiceId: "claude:opus", accountId });
    for (const text of [`${mark}question`, `yes ${mark}reply`]) {
      const before = passes("You suggest").length;
      await call("chatSend", { ...chat, text });
      await until(() => passes("You suggest").length > before, "a suggestion");
    }
    await call("chatExport", { ...chat, mode: "summary" });
  }
  assert.equal(passes("Summarise").length, MARKS.length);
  assertKept();

  const codex = await newChat("shop", { coderChoiceId: "codex:gpt-5.5" });
  await call("chatSend", { ...codex, text: "codexquestion" });
  const toldToCodex = () =>
    stage
      .calls("codex")
      .flatMap(({ input }) => input)
      .join("\n");
  await until(() => toldToCodex().includes("You suggest"), "a suggestion");
  assert.ok(MARKS.every(({ mark }) => !toldToCodex().includes(mark)));

  // The login reaches its limit, and the app moves the chat to the other one. That login is told of the chat
  // only with the user's next message.
  const chat = await newChat("shop", { coderChoiceId: "claude:opus", accountId: profile.id });
  root = join(dataDir, "jobs", chat.chatId);
  await call("chatSend", { ...chat, text: "workshopbuild" });
  writeFileSync(join(chat.repoPath, "build"), "");
  await ended(root, "build");
  const errors = () => savedChat(chat.repoPath, chat.chatId).messages.filter(({ kind }) => kind === "error");
  await until(() => errors().at(-1)?.text.startsWith("Job “build” finished. Tamsel could not ask the agent"));
  assert.match(errors().at(-2)!.text, /^Work hit its limit, so this chat moved to Default\./);
  assertKept();
  await call("chatSend", { ...chat, text: "Go on" });
  assert.match(heard().findLast(({ login }) => login === "home")!.text, /workshopbuild.*Go on/s);
});
