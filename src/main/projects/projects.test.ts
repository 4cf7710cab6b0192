import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import fs, {
  chmodSync,
  existsSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../test/folders.ts";
import { git, made } from "../../../test/git.ts";
import { until } from "../../../test/until.ts";
import type { Os } from "../../platform/desktop.ts";
import { createAgentShell } from "../clis/launch/index.ts";
import { agentsFor, given, openAgents } from "../turns/agents.fixture.ts";
import { ensureDefaultProject, isDefaultProjectPath } from "./default-project.ts";
import { createGit } from "./git.ts";
import { checkProjectFolder, realFolder } from "./project-folder.ts";
import { isTooBroad } from "./project-git-init.ts";
import { migrateStateFolder, stateFolder } from "./state-folder.ts";
import { branchNameFrom } from "./worktrees/branch-names.ts";

const NEEDS_LINKS = { skip: process.platform === "win32" };

test("an older state folder is used until it could be renamed", (t) => {
  const project = scratchFolder(t);
  const log: string[] = [];
  assert.equal(stateFolder(project, "chats"), join(project, ".tamsel", "chats"));
  const legacy = made(project, ".quenbar");

  assert.equal(
    migrateStateFolder(
      project,
      (line) => log.push(line),
      () => assert.fail("held open"),
    ),
    legacy,
  );
  assert.equal(stateFolder(project), legacy);
  migrateStateFolder(project, (line) => log.push(line));
  made(legacy);
  migrateStateFolder(project, (line) => log.push(line));

  assert.equal(stateFolder(project), join(project, ".tamsel"));
  assert.deepEqual(log, [
    `project dir migration deferred (.quenbar) in ${project}: held open`,
    `migrated project dir .quenbar -> .tamsel in ${project}`,
  ]);
});

test("a save that is still held moves with the state folder", async (t) => {
  const app = agentsFor(t);
  const legacy = made(app.repoPath, ".quenbar");
  const chat = await app.newChat();
  await app.zp.chatRename({ ...chat, agentName: "Held" });

  await app.zp.prepareAgent({
    repoPath: app.repoPath,
    agentName: "A",
    coderChoiceId: "",
    useWorktree: false,
  });

  await app.chats.saveAll();
  assert.deepEqual([existsSync(legacy), (await app.open(chat)).agentName], [false, "Held"]);
});

test("a state folder isn't moved away under a list that is being read", async (t) => {
  const { zp, list, repoPath } = agentsFor(t);
  for (let number = 0; number < 8; number++)
    writeFileSync(join(made(repoPath, ".quenbar", "chats"), `c${number}.json`), `{"id":"c${number}"}`);
  const listing = list();
  await zp.prepareAgent({ repoPath, agentName: "A", coderChoiceId: "", useWorktree: false });
  assert.deepEqual([(await listing).length, (await list()).length], [8, 8]);
});

test("a folder is inside a project by its real path", async (t) => {
  const root = scratchFolder(t);
  const project = made(root, "app");
  symlinkSync(made(project, "src"), join(root, "way-in"));
  symlinkSync(made(root, "elsewhere"), join(project, "way-out"));
  for (const [folder, expected] of [
    [join(root, "way-in"), "src"],
    [made(project, "..data "), "..data "],
    [join(project, "way-out"), "Choose a folder inside App."],
    [made(root, "app-two"), "Choose a folder inside App."],
    [root, "Choose a folder inside App."],
    [project, "That is App itself. Use + on App to start an agent there."],
    [join(project, "none"), "That folder could not be opened."],
  ] as const) {
    const answer = await checkProjectFolder(project, folder, { projectName: "App" });
    assert.equal(answer.ok ? answer.relative : answer.error, expected);
    if (answer.ok) assert.equal(answer.path, folder);
  }
  assert.equal((await checkProjectFolder(project, project, { allowProject: true })).ok, true);
});

test("a folder that was made while somebody looked for it is there", async (t) => {
  const folder = join(scratchFolder(t), "app");
  t.mock.method(fs.promises, "stat", async () => {
    made(folder);
    throw new Error("The look came before the folder.");
  });
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.reset();
    syncBuiltinESMExports();
  });
  assert.equal(await realFolder(folder), folder);
});

test("no repository is started around a user's own files", () => {
  const cases: [Os, home: string, broad: string[], fine: string[]][] = [
    [
      "darwin",
      "/Users/me",
      ["/", "/Users", "/Users/me", "/Users/me/Documents", "/Volumes/Backup"],
      ["/Users/me/Documents/app", "/Users/me/dev", "/Users/m", "/Volumes/Backup/app", "/Users/me/OneDrive"],
    ],
    [
      "win32",
      "C:\\Users\\me",
      ["D:\\", "D:\\work", "c:\\users\\ME\\OneDrive - Work", "C:\\Users\\me\\OneDrive\\documents"],
      ["C:\\Users\\me\\OneDrive\\Documents\\app", "C:\\Users\\me\\code"],
    ],
    [
      "linux",
      "/home/me",
      ["/mnt", "/mnt/data", "/media/usb", "/media/me/Backup", "/run/media/me/Backup"],
      ["/mnt/data/app", "/media/me/Backup/app", "/run/media/me/Backup/app", "/home/me/media/app"],
    ],
  ];
  for (const [os, home, broad, fine] of cases)
    assert.deepEqual(
      [...broad, ...fine].filter((folder) => isTooBroad(folder, home, os)),
      broad,
    );
});

test("git is started only in a folder that has none in, around or under it", async (t) => {
  const { zp, folder, repoPath } = agentsFor(t);
  const start = async (folder: string) => (await zp.initProjectGit({ folder })).reason ?? "started";
  made(folder, "services", "api", ".git");
  assert.deepEqual(
    [
      await start(repoPath),
      await start(repoPath),
      await start(made(repoPath, "src")),
      await start(join(folder, "services")),
    ],
    ["started", "already-git", "already-git", "holds-repositories"],
  );
  assert.deepEqual(
    [await start(made(folder, "Documents")), await start(join(folder, "none"))],
    ["too-broad", "not-a-folder"],
  );
  assert.equal(existsSync(join(repoPath, "src", ".git")), false);
});

test("a Mac's /usr/bin/git is never run, and everywhere else it is", async () => {
  const find = (os: Os, present: string[], developerTools = "") =>
    createGit(
      {
        os,
        home: "/home/ada",
        warmLoginPath: async () => "/usr/bin/:/bin",
        resolveExecutable: (name, path) =>
          path
            .split(":")
            .map((folder) => join(folder, name))
            .find((file) => present.includes(file)) ?? "",
        runEnv: () => ({}),
        newScratch: () => "",
      },
      async () => ({ ok: developerTools !== "", code: 0, stdout: `${developerTools}\n`, stderr: "" }),
    ).findGit();

  assert.equal(await find("linux", ["/usr/bin/git"]), "/usr/bin/git");
  assert.equal(await find("darwin", ["/usr/bin/git"]), "");
  assert.equal(await find("darwin", ["/usr/bin/git", "/opt/homebrew/bin/git"]), "/opt/homebrew/bin/git");
  assert.equal(await find("darwin", ["/usr/bin/git", "/Tools/usr/bin/git"], "/Tools"), "/Tools/usr/bin/git");
});

test("no chat gets into a commit or a package, however late the repository is made", async (t) => {
  const app = agentsFor(t);
  const { repoPath } = app;
  const wouldShip = () => {
    git(repoPath, "add", "-A");
    const packed = execFileSync("npm", ["pack", "--dry-run", "--json"], {
      cwd: repoPath,
      encoding: "utf8",
      stdio: "pipe",
    });
    const [{ files }] = JSON.parse(packed);
    return [
      git(repoPath, "ls-files").split("\n").filter(Boolean),
      files.map(({ path }: { path: string }) => path),
    ];
  };
  writeFileSync(join(repoPath, "package.json"), '{"name":"shop","version":"1.0.0"}');
  await app.newChat();
  await app.chats.saveAll();
  git(repoPath, "init");
  assert.deepEqual(wouldShip(), [["package.json"], ["package.json"]]);

  // As an earlier version left it.
  rmSync(join(repoPath, ".tamsel", ".gitignore"));
  assert.equal((await openAgents(app.folder).list()).length, 1);
  assert.deepEqual(wouldShip(), [["package.json"], ["package.json"]]);
});

test("Prettier finds no chat to format, unless the user has settings of their own there", async (t) => {
  const app = agentsFor(t);
  const settings = join(app.repoPath, ".tamsel", ".prettierrc");
  await app.newChat();
  await app.chats.saveAll();
  assert.equal(JSON.parse(readFileSync(settings, "utf8")).rangeEnd, 0);

  // As an earlier version left it.
  rmSync(settings);
  await openAgents(app.folder).list();
  assert.equal(existsSync(settings), true);

  writeFileSync(settings, "semi: false");
  await openAgents(app.folder).list();
  assert.equal(readFileSync(settings, "utf8"), "semi: false");
});

test("a session takes its folder's branch, and chats never show as the user's changes", async (t) => {
  const app = agentsFor(t);
  const { repoPath } = app;
  const exclude = join(repoPath, ".git", "info", "exclude");
  const prepare = (agentName: string) =>
    app.zp.prepareAgent({ repoPath, agentName, coderChoiceId: "", useWorktree: false });
  git(repoPath, "init", "-b", "trunk");
  writeFileSync(join(made(repoPath, ".git", "info"), "exclude"), "mine");

  await app.newChat();
  await until(() => readFileSync(exclude, "utf8").includes(".tamsel/"));
  assert.equal(git(repoPath, "status", "--porcelain"), "");
  assert.equal(given(await prepare("My Agent")).branchSlug, "my-agent");
  git(repoPath, "commit", "--allow-empty", "-m", "First");
  assert.equal(given(await prepare("My Agent")).env.TAMSEL_MEMORY_BRANCH, "trunk");

  const patterns = readFileSync(exclude, "utf8")
    .split("\n")
    .filter((line) => !line.startsWith("#"));
  assert.deepEqual(patterns, ["mine", ".tamsel/", ".quenbar/", ".claude/settings.local.json", ""]);
  const names = {
    "Feature/.Auth.lock": "feature/auth",
    "../../x": "x",
    "a//b/": "a/b",
    "!!!": "",
    "❤️ 1️⃣": "1",
    登录功能: "登录功能",
    "Gro\u0308ße ändern": "größe-ändern",
    "हिन्दी की सेटिंग": "हिन्दी-की-सेटिंग",
  };
  assert.deepEqual(Object.keys(names).map(branchNameFrom), Object.values(names));
  assert.equal((await prepare("!!!")).ok, false);
});

test("a cloned folder that looks like a repository is not taken for one", NEEDS_LINKS, async (t) => {
  const { zp, folder, repoPath } = agentsFor(t);
  const victim = join(folder, "victim");
  writeFileSync(victim, "mine\n");
  git(repoPath, "init");
  const lookalike = made(repoPath, "docs");
  made(lookalike, "objects");
  made(lookalike, "refs");
  writeFileSync(join(lookalike, "HEAD"), "ref: refs/heads/main\n");
  symlinkSync(victim, join(made(lookalike, "info"), "exclude"));

  await zp.prepareAgent({ repoPath: lookalike, agentName: "A", coderChoiceId: "", useWorktree: false });

  assert.equal(readFileSync(victim, "utf8"), "mine\n");
  assert.equal((await createGit(createAgentShell()).run(lookalike, "rev-parse", "--git-dir")).ok, false);
  assert.equal((await zp.initProjectGit({ folder: lookalike })).reason, "already-git");
});

test("git's list of excludes is never written through a link", NEEDS_LINKS, async (t) => {
  const outside = scratchFolder(t);
  writeFileSync(join(outside, "exclude"), "mine\n");
  const { ensureGitExcludes } = createGit(createAgentShell());
  for (const [link, target] of [
    ["info", outside],
    [join("info", "exclude"), join(outside, "exclude")],
    [join("info", "exclude"), join(outside, "new")],
  ] as const) {
    const project = scratchFolder(t);
    git(project, "init");
    rmSync(join(project, ".git", link), { recursive: true, force: true });
    symlinkSync(target, join(project, ".git", link));
    assert.equal(await ensureGitExcludes(project, [".tamsel/"]), false, link);
  }
  assert.deepEqual(
    [readdirSync(outside), readFileSync(join(outside, "exclude"), "utf8")],
    [["exclude"], "mine\n"],
  );
});

test("the picker answers a branch, or checks the pick against its project", async (t) => {
  const { zp, dialog, repoPath, folder } = agentsFor(t);
  assert.deepEqual(await zp.pickSpaceFolder({ startIn: join(folder, "moved") }), {
    ok: false,
    canceled: true,
  });
  assert.equal(dialog.asked[0]?.defaultPath, undefined);
  dialog.chosen = [repoPath];
  assert.equal(given(await zp.pickSpaceFolder({})).branch, "main");
  assert.equal(given(await zp.pickSpaceFolder({ within: folder })).relative, "project");
  const outside = await zp.pickSpaceFolder({ within: made(folder, "other") });
  assert.deepEqual(outside, { ok: false, error: "Choose a folder inside this project." });
});

test("a folder that can only be read is refused when it is picked", {
  skip: process.platform === "win32" || process.getuid?.() === 0,
}, async (t) => {
  const { zp, dialog, repoPath, folder } = agentsFor(t);
  const locked = made(folder, "locked");
  chmodSync(locked, 0o500);
  dialog.chosen = [repoPath, locked];
  assert.match(JSON.stringify(await zp.pickSpaceFolder({ multi: true })), /can't write in \\"locked\\"/);
});

test("the Default project lies where the system keeps documents, and an older one stays where it is", async (t) => {
  const { zp, folder } = agentsFor(t);
  writeFileSync(join(made(folder, ".config"), "user-dirs.dirs"), 'XDG_DOCUMENTS_DIR="$HOME/Dokumente"\n');
  const place = async () => given(await zp.defaultProject()).path;
  assert.equal(await place(), join(folder, "Dokumente", ".tamsel", "default"));
  assert.equal(existsSync(join(folder, "Documents")), false);
  assert.equal((await zp.initProjectGit({ folder: join(folder, "Dokumente") })).reason, "too-broad");

  const older = made(folder, "Documents", ".tamsel", "default");
  assert.equal(await place(), older);
});

test("the Default project comes back after it was deleted, and no odd id becomes a folder", (t) => {
  const home = scratchFolder(t);
  for (const id of ["../x", "A".repeat(32), "a".repeat(31), `${"a".repeat(32)}\n`])
    assert.deepEqual(ensureDefaultProject(home, id), { ok: false, error: "That workspace id is not valid." });
  assert.equal(existsSync(join(home, "Documents")), false);

  const { id, path } = given(ensureDefaultProject(home));
  const team = given(ensureDefaultProject(home, "a".repeat(32)));
  assert.deepEqual([id, team.id], ["default", `default:${"a".repeat(32)}`]);
  assert.deepEqual(
    [isDefaultProjectPath(`${path}/`, home), isDefaultProjectPath(team.path, home)],
    [true, false],
  );
  rmSync(path, { recursive: true });
  assert.ok(existsSync(given(ensureDefaultProject(home)).path));
  rmSync(path, { recursive: true });
  writeFileSync(path, "");
  assert.match(JSON.stringify(ensureDefaultProject(home)), /Could not create the Default project folder at /);
});
