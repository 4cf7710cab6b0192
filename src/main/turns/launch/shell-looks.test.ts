import assert from "node:assert/strict";
import { spawnSync } from "node:child_process";
import { symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { type TestContext, test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { git as gitIn, made, repository } from "../../../../test/git.ts";
import { until } from "../../../../test/until.ts";
import { onlyLooks } from "../../../common/rules/rights/looking-commands.ts";
import { gitOf } from "../../projects/git.fixture.ts";
import { lookingLine } from "./looking-line.ts";
import { shellLooks } from "./shell-looks.ts";

const skip = process.platform === "win32" && "The lines are for a POSIX shell.";

function shellIn(t: TestContext) {
  const folder = scratchFolder(t);
  const cwd = repository(join(folder, "it's a project"));
  const shell = { isChosenByFolder: (name: string) => name === "jq" };
  const planner = shellLooks(gitOf(folder), shell, cwd, "planner");
  return {
    cwd,
    elsewhere: made(folder, "elsewhere"),
    atAsk: shellLooks(gitOf(folder), shell, cwd, "build", [join(folder, "added")]),
    git: (...args: string[]) => gitIn(cwd, ...args),
    async run(line: string): Promise<string | undefined> {
      const command = await planner.lineFor(line, folder);
      if (command === undefined) return undefined;
      const { stdout, stderr } = spawnSync("bash", ["-c", command], { cwd: folder, encoding: "utf8" });
      return stdout + stderr;
    },
  };
}

test("a Planner's line that only reads does what it says", { skip }, async (t) => {
  const { cwd, git, run } = shellIn(t);
  writeFileSync(join(made(cwd, "sub"), "a.txt"), "one\ntwo\n");
  git("add", ".");
  git("commit", "-m", "Two lines & more");
  writeFileSync(join(cwd, "sub", "a.txt"), "one\nthree\n");
  for (const [line, printed] of [
    ["git diff --stat 2>/dev/null | cat", /sub\/a\.txt \| 2 \+-/],
    ['cd sub && git log --format="%s" -1 -- a.txt', /^Two lines & more\n$/],
    ["git -C sub show HEAD:./a.txt | grep -n two | head -1", /^2:two\n$/],
    ["git status -sb; git branch --show-current", /M sub\/a\.txt\n\w+\n$/],
    ["git blame sub/a.txt | tail -n 1", /three/],
    ["ls sub || echo 'none'", /^a\.txt\n$/],
    ["git describe --always", /^\w+\n$/],
    ["git worktree list", /it's a project/],
    ["find . -name '*.txt' -not -path './sub/*' # All others", /^\.\/notes\.txt\n$/],
    ["sed -n '/three/,$p;1p' sub/a.txt", /^one\nthree\n$/],
    ['[ -f sub/b.txt ] && echo yes; echo "ended with $?"', /^ended with 1\n$/],
    ["echo 'it'\\''s' \"a \\\"word\\\"\" $", /undefined/],
  ] as const)
    assert.match(String(await run(line)), printed, line);
});

test("a Planner's line shows nothing from elsewhere", { skip }, async (t) => {
  const { cwd, run } = shellIn(t);
  symlinkSync("/etc", join(cwd, "link"));
  for (const line of [
    "cat ../other/notes.txt",
    "cat link/hosts",
    "cat /proc/self/environ",
    "cd .. && ls",
    "grep -R root .",
  ])
    assert.equal(await run(line), undefined, line);
});

test("no line of a Planner writes, or runs another program", () => {
  for (const line of [
    "git diff > out",
    "git diff >out 2>&1",
    "git log 2>> /dev/null/../x",
    "git diff --output=out",
    "git diff --outp=out",
    "git diff -- a --output=out | tee out",
    "git log -L -- --output=out",
    "git shortlog --author -- --output=out HEAD",
    "git diff --ext-diff",
    "git log --textconv",
    "git log -p --remerge-diff",
    "git log --show-signature",
    "git grep -Ovim x",
    // This starts git anew in a repository inside, and there it heeds that one's settings.
    "git describe --dirty",
    "git config user.name Ada",
    "git config --get --unset user.name",
    "git log #'\ntouch x #'",
    "git -c core.pager=touch log",
    "git --exec-path=/tmp log",
    "git -p log",
    "git branch new",
    "git branch -D main",
    "git branch -vD main",
    "git branch -- new",
    "git tag v1",
    "git remote add x y",
    "git stash",
    "git stash pop",
    "git worktree add x",
    "git constructor",
    "toString",
    "git reflog expire --all",
    "git checkout .",
    "GIT_EXTERNAL_DIFF=touch git diff",
    "git diff $(touch x)",
    'git diff "`touch x`"',
    "git diff <(touch x)",
    "(touch x)",
    "git diff & touch x",
    "git diff\ntouch x",
    "git diff\r\ntouch x",
    "git diff \\\ntouch x; touch y",
    "cat a | sh",
    "find . -delete",
    "find . -name x -exec touch x ';'",
    "sed -i s/a/b/ x",
    "sed -n '1p;w x' a",
    "sed -n -i 1p a",
    // Some shells calculate what stands in the brackets, and run it.
    "[ 'a[$(touch x)]' -eq 1 ]",
    "test -v 'a[$(touch x)]'",
    "sort -o x x",
    "sort x -ox",
    "uniq a b",
    "env touch x",
    "./git diff",
    "command touch x",
    "tamsel-job start > out",
    "/tmp/tamsel-job start",
    "cd a; touch x",
    "cat 'x",
    "",
  ])
    assert.equal(lookingLine(line, "/shop"), undefined, line);
});

test("at Ask a line that only looks goes on in its folder, and one that a shell would change is left alone", {
  skip,
}, async (t) => {
  const { cwd, atAsk } = shellIn(t);
  made(cwd, "sub");
  const lineFor = (line: string) => atAsk.lineFor(line, cwd);
  const line = `${await lineFor("cd sub && git status --short")}; pwd`;
  assert.equal(spawnSync("bash", ["-c", line], { cwd, encoding: "utf8" }).stdout, `${join(cwd, "sub")}\n`);
  symlinkSync("/", join(made(cwd, "deep"), "out"));
  assert.equal(await lineFor("git diff --stat | grep 'a*'"), "git diff --stat | grep 'a*'");
  for (const changed of ["ls **/*.txt", "git diff {a,b}", "cat ~/a; git log"])
    assert.equal(await lineFor(changed), undefined, changed);
});

test("at Ask the everyday looks inside the project need no card, and none that reads elsewhere is among them", {
  skip,
}, async (t) => {
  const { cwd, atAsk } = shellIn(t);
  for (const name of ["a.txt", "b.txt", "package.json"]) writeFileSync(join(made(cwd, "sub"), name), "");
  symlinkSync("/", join(made(cwd, "deep"), "out"));
  symlinkSync("/etc/hosts", join(made(cwd, "linked"), "a.txt"));
  writeFileSync(join(made(cwd, "odd"), "--files0-from=x"), "");
  symlinkSync("/etc/hosts", join(cwd, "[b]key"));
  for (let at = 0; at < 30; at++) made(cwd, "many", `${at}`);
  const free = [
    "rg -n 'a/../b' --type=js -g '!dist' sub | head -20",
    "grep -rn '/api/users' sub && grep -e a -rn sub",
    "grep -A 3 '/api/users' sub/a.txt; rg -t js -g '!dist' '/api/users' sub",
    "sed -n '/from/,/to/p' sub/a.txt",
    "diff sub/a.txt sub/b.txt",
    String.raw`git ls-files | grep "\.ts$"; grep -nE "(a|b)$|c$" sub/a.txt`,
    "node --version; date +%F; which node",
    "tree -L 2 -I sub; awk 'NR>=1 && NR<=3' sub/a.txt",
    "ps aux | awk '{print $1, $NF}'",
    "ps aux | grep node; lsof -i :3000 | head -3",
    "cat ../added/a.txt sub/a.txt",
    "git diff HEAD -- . ':!sub'",
    "echo '--- /etc ---'; ls sub",
    "tamsel-memory tasks cart total | head -20; tamsel-memory task t-1a2b",
    "tamsel-memory search '/api/users'; tamsel-memory show",
    "tamsel-job list; tamsel-job status build && tamsel-job tail build | tail -5",
    "tamsel-job help; tamsel-browser help | head -40",
  ];
  const asked = [
    "cat ../a; git log",
    "cd deep && cat out/etc/hosts",
    "cat deep/out/../sub",
    "grep -R root sub",
    "git grep --untracked -n root :/",
    "git -C sub log -p -- ':(top)sub'",
    "grep root /etc/passwd",
    "grep /etc/passwd -e root",
    "grep - /etc/passwd",
    "rg -A9 - /etc/passwd",
    "rg -g -g root /etc/passwd",
    "rg -A 3 root /etc/passwd",
    "grep -eroot /etc/passwd",
    "cat linked/*.txt",
    "cat linked/?.txt",
    "diff sub linked",
    "cd odd && wc *",
    "du --files0-from=../x",
    "rg -L x",
    "rg -.L x",
    "rg --files -.L",
    "rg --pre=./x x",
    "rg -e -- --pre=./x x",
    "rg -f ../x sub",
    "date --file=../x",
    "date 0101",
    "ps auxe",
    "ps -auxe",
    "echo 'x()' | node",
    "node x --version",
    "yarn --version",
    "awk '{print > $1}' sub/a.txt",
    "awk '' sub/a.txt",
    "awk -f sub/a.txt",
    "awk -F '{print $1}' 'BEGIN{system($1)}'",
    "awk 'BEGIN{system($1)}' sub/a.txt",
    "echo a | awk -- '-F system(\"touch ran\")'",
    "tree -Io x sub/a.txt",
    "npm --version",
    "docker compose ps",
    "lsof -i@example.com",
    "sed -n -- -i sub/a.txt",
    "ls many/*/*",
    "rg x -g '*.txt' -g -e /tmp",
    "rg x --glob -e /tmp",
    "cat '[b]'*",
    "echo /etc/ssl/*",
    "echo deep/out/*",
    "ls '*'*/a.txt",
    "tamsel-memory trap 'It is not so' --proof x",
    "tamsel-memory done 1",
    "tamsel-job cancel build",
    "tamsel-job start --key a --command 'touch ran' --verify true",
    "tamsel-job",
    "./tamsel-job list",
    "PATH=sub tamsel-job list",
    "timeout 9 tamsel-job list",
    "tamsel-job tail build > sub/a.txt",
    "tamsel-memory search deep/out/*",
    "tamsel-browser read",
    "tamsel-open help sub/a.txt",
    // The project decides which program runs by this name.
    "jq . sub/package.json",
  ];
  const answers = await Promise.all([...free, ...asked].map((line) => atAsk.lineFor(line, cwd)));
  assert.deepEqual(answers, [...free, ...asked.map(() => undefined)]);
});

test("at Ask a free line has one of a few plain forms, so it is known where everything runs", {
  skip,
}, async (t) => {
  const { cwd, atAsk } = shellIn(t);
  writeFileSync(join(made(cwd, "sub", "deeper"), "a.txt"), "");
  symlinkSync("sub/deeper", join(cwd, "link"));
  spawnSync("mkfifo", ["pipe"], { cwd });
  const free = [
    "cd sub",
    "cd sub && git status | head; ls",
    `cd "${cwd}" && git log`,
    "git -C sub status",
    "ls -R sub",
    "sort sub/deeper/a.txt",
    "sleep 9",
    "git config --get remote.origin.url",
  ];
  const asked = [
    // To a shell these mean the home folder, or the one before.
    "cd && ls",
    "cd -- && ls",
    "cd -P && ls",
    "cd '' && ls",
    "cd - && ls",
    // The `cd` may fail, or never run.
    "cd nothere && ls",
    "cd nothere; git status",
    "cd sub; git status",
    "cd sub || git status",
    "cd sub | git status",
    "test -f nope && cd sub; git status",
    "cd sub && cd deeper && git status",
    // Up from a link, not every program goes to the same folder.
    "cd link/.. && git status",
    "git -C link/.. status",
    // Meanwhile another repository could come there.
    "sleep 9; cd sub && git status",
    "cat pipe; git status",
    "git config --get github.token",
    "git config --get http.extraheader",
  ];
  const answers = await Promise.all([...free, ...asked].map((line) => atAsk.lineFor(line, cwd)));
  assert.deepEqual(answers, [...free, ...asked.map(() => undefined)]);
});

test("at Ask a look may go up to a folder of the project, from where a link leads", { skip }, async (t) => {
  const { cwd, atAsk } = shellIn(t);
  const sub = made(cwd, "sub");
  symlinkSync(made(cwd, "far", "er"), join(sub, "link"));
  repository(join(cwd, "far"));
  const env = { ...process.env, PWD: join(sub, "link") };
  const seenFrom = async (folder: string, typed: string) => {
    const line = (await atAsk.lineFor(typed, folder)) ?? "";
    return spawnSync("bash", ["-c", line], { cwd: folder, env, encoding: "utf8" }).stdout.trim();
  };
  assert.equal(await seenFrom(sub, "cd .. && pwd"), cwd);
  assert.equal(await seenFrom(join(sub, "link"), "cd .. && pwd"), join(cwd, "far"));
  assert.match(await seenFrom(sub, "cd link && git -C .. status"), /On branch/);
  assert.equal(await atAsk.lineFor("git -C .. status", sub), "git -C .. status");
  assert.equal(await atAsk.lineFor("cd ..", cwd), undefined);
});

test("at Ask a file that comes later, with an option for its name, isn't among those that a look was given", {
  skip,
}, async (t) => {
  const { cwd, atAsk } = shellIn(t);
  writeFileSync(join(made(cwd, "sub"), "a.txt"), "one\n");
  const line = await atAsk.lineFor("cd sub && grep -n one *", cwd);
  writeFileSync(join(cwd, "sub", "-c"), "");
  writeFileSync(join(cwd, "sub", "b.txt"), "one\n");
  assert.equal(spawnSync("bash", ["-c", line ?? ""], { cwd, encoding: "utf8" }).stdout, "1:one\n");
});

test("no pattern for files holds up the app", { skip }, async (t) => {
  const folder = scratchFolder(t);
  for (let at = 0; at < 15; at++) made(folder, `${at}`, "a", "b");
  writeFileSync(join(folder, "a".repeat(250)), "");
  // A busy computer may hold up the look itself, but not each time.
  await until(() => {
    const began = performance.now();
    for (const line of [`ls ${"*a".repeat(8)}*b`, `ls ${"*/../".repeat(1500)}*`, `ls ${"*/* ".repeat(1500)}`])
      assert.equal(lookingLine(line, folder), undefined, line.slice(0, 20));
    return performance.now() - began < 1000;
  });
});

test("a filter for JSON reads no variables and no other file", () => {
  const filters = [
    ".scripts",
    ".a.b[0]?",
    '.["a-b"]',
    "keys | length",
    '.[] | select(.name == "x") | {name: .id}',
  ];
  const further = ["env.TOKEN", "$ENV", 'import "x" as $x; .', '"\\(env)"', "input_filename", "notenv"];
  const looks = (filter: string) => onlyLooks(["jq", "-r", filter, "a.json"]);
  const began = performance.now();
  assert.equal(looks(`[${".type, ".repeat(30)}.type] | @tsv`), false);
  assert.ok(performance.now() - began < 1000, "the app waits for the answer");
  assert.deepEqual([filters.filter(looks), further.filter(looks)], [filters.slice(0, 4), []]);
});
