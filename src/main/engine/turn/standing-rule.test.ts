import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync, rmdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import { card } from "../../../common/rules/approvals/approval-card.ts";
import { AllowedForChat } from "./allowed-for-chat.ts";
import { standingRule } from "./standing-rule.ts";

/** The rule for a command of a chat in `cwd`. */
const ruleIn = (cwd: string) => (detail: string) =>
  standingRule(card({ kind: "command", detail, canSession: true }), {
    cwd,
    addedFolders: [],
    home: "/home/me",
    hasPosixShell: true,
    trustsLooks: true,
    programsAround: "",
  });

test("a yes for the chat to a command ends once a file that it names has changed", (t) => {
  const cwd = scratchFolder(t);
  const script = join(cwd, "sub", "deploy.sh");
  mkdirSync(join(cwd, "sub", "deeper"), { recursive: true });
  const main = join(cwd, "sub", "tool", "index.js");
  mkdirSync(join(cwd, "sub", "tool"));
  const ruleFor = ruleIn(cwd);
  const lasting = [
    "npm test",
    "git push origin main",
    "node scripts/x.mjs",
    "gh pr create --title 'Adds two (again)'",
    "cargo build --release",
    "/usr/bin/bash -lc 'cd sub && PORT=1 npm run build 2>&1 | tail -20'",
  ];
  const untilChanged = [
    "sub/deploy.sh --fast",
    "PORT=1 sh 'sub/dep'loy.sh >/dev/null",
    "/bin/bash -lc 'cd sub && ./deploy.sh; true'",
    "make -C sub -fdeploy.sh",
    `cd sub; sh "${script}"`,
    "cd sub && cd deeper && ../deploy.sh",
    // The folder stands for its main file.
    "node sub/tool",
  ];
  // In each the shell, or a program that is told it, could put the name together.
  const never = [
    "X=sub/deploy; sh $X.sh",
    "sh sub/*.sh",
    "sh sub/deploy.{sh,bat}",
    "sh <<E\nsub/deploy.sh\nE",
    "sh -c 'sh \"sub/dep\"loy.sh' now",
    "npx concurrently -k 'sh \"sub/dep\"loy.sh'",
    "echo sub/depXloy.sh | tr -d X | sh",
    "find sub -name 'dep*' -exec sh {} +",
    "cd && ./deploy.sh",
    // A program adds the ending, or looks for a module elsewhere too.
    "node sub/deploy",
    "node --require=./sub/deploy x",
    "python3 -m deploy",
    // What lies in the folder by then would come too.
    "cp -r sub .git/hooks",
    "cp -rt.vscode sub",
    "cd .husky && cp -r ../sub .",
    "tamsel-job start --key j --command make",
    `sh ${"x".repeat(300)}`,
    // Nobody looks at so many files each time.
    `node a.mjs ${Array.from({ length: 100 }, (_, at) => `x${at}`).join(" ")} sub/deploy.sh`,
  ];
  const outcomes = [...lasting, ...untilChanged, ...never].map((command) => {
    for (const file of [script, main]) writeFileSync(file, "one");
    const rule = ruleFor(command);
    if (!rule) return [command, "never"];
    const allowed = new AllowedForChat();
    allowed.add(rule);
    const before = allowed.has(ruleFor(command)!);
    for (const file of [script, main]) writeFileSync(file, "changed");
    return [command, before, allowed.has(ruleFor(command)!)];
  });
  assert.deepEqual(outcomes, [
    ...lasting.map((command) => [command, true, true]),
    ...untilChanged.map((command) => [command, true, false]),
    ...never.map((command) => [command, "never"]),
  ]);
});

test("a yes for the chat holds in the folder it was given for, and not in another that takes its name", (t) => {
  const [cwd, other] = [scratchFolder(t), scratchFolder(t)];
  const sub = join(cwd, "sub");
  const ruleFor = ruleIn(cwd);
  for (const command of ["cd sub && git add -A", "cd sub && npm test", "cd sub && node a.mjs"]) {
    mkdirSync(sub);
    const allowed = new AllowedForChat();
    allowed.add(ruleFor(command)!);
    assert.ok(allowed.has(ruleFor(command)!), command);
    rmdirSync(sub);
    symlinkSync(other, sub);
    assert.ok(!allowed.has(ruleFor(command)!), command);
    rmSync(sub);
  }
});

test("a yes to commits for the chat ends when something else appears whose hooks they would run", (t) => {
  const cwd = scratchFolder(t);
  const api = join(cwd, "packages", "api");
  for (const name of [".config", ".git/hooks"]) mkdirSync(join(api, name), { recursive: true });
  writeFileSync(join(api, "lefthook.yml"), "");
  const inApi = ["lefthook-local.json", ".config/lefthook-local.yml", ".husky", ".git/hooks/pre-commit"];
  const cases: [command: string, files: string[]][] = [
    ["git commit -m x", ["lefthook-local.json", ".git"]],
    ["cd packages/api && git commit -m x", inApi.map((name) => `packages/api/${name}`)],
    // The project's own hooks hold in each folder that is no repository, and an agent can make it one.
    ["cd packages && git commit -m x", ["lefthook-local.json", "packages/.git", "packages/HEAD"]],
    // These are remembered word for word.
    ["git commit --amend --no-edit", ["lefthook-local.json"]],
    ["git -C packages/api commit -m x", ["packages/api/lefthook-local.json"]],
  ];
  for (const [command, files] of cases) {
    const ruleFor = () => ruleIn(cwd)(command)!;
    const allowed = new AllowedForChat();
    allowed.add(ruleFor());
    writeFileSync(join(api, "notes.md"), "");
    for (const folder of [cwd, api]) mkdirSync(join(folder, ".githooks"), { recursive: true });
    assert.ok(allowed.has(ruleFor()), command);
    for (const name of files) {
      const file = join(cwd, name);
      writeFileSync(file, "");
      assert.ok(!allowed.has(ruleFor()), `${command}: ${name}`);
      // The agent may have made an empty one before the yes.
      const withEmpty = new AllowedForChat();
      withEmpty.add(ruleFor());
      writeFileSync(file, "more");
      assert.ok(!withEmpty.has(ruleFor()), `${command}: more in ${name}`);
      rmSync(file);
    }
    for (const folder of [cwd, api]) rmdirSync(join(folder, ".githooks"));
  }
});

test("a yes for the chat covers what is declared beside the command, and nothing that goes further", (t) => {
  const cwd = scratchFolder(t);
  mkdirSync(join(cwd, "sub"));
  mkdirSync(join(cwd, "deep", "er"), { recursive: true });
  symlinkSync("/", join(cwd, "out"));
  symlinkSync("deep/er", join(cwd, "link"));
  mkdirSync(join(cwd, "test"));
  execFileSync("mkfifo", [join(cwd, "pipe")]);
  for (const name of ["a.js", "{a,b}.js"]) writeFileSync(join(cwd, "test", name), "");
  const ruleFor = ruleIn(cwd);
  const cases: [yes: string, button: string, covered: string[], not: string[]][] = [
    [
      "git add a",
      "git add",
      ["git add -A", "git status && git add b", `cd ${cwd} && git add c | tail -5`],
      [
        "git add -p",
        "git add {--edit,x}",
        "git add a #'\ntouch x #'",
        "'git add' a",
        "PATH=sub git add a",
        "git -C sub add a",
        "cd sub && git add a",
        "cd sub; git add a",
        "ls && cd sub && ls; git add a",
        "git add a && cat out/etc/hosts",
        "git add a && cd sub && cat ../out/etc/hosts",
        "sub/bash -lc 'git add a'",
      ],
    ],
    [
      "git commit -m x",
      "git commit",
      [`git commit -am "$(cat <<'EOF'\nIt's (done) $x; \`y\`\nEOF\n)"`],
      [
        "git commit --amend",
        "git commit -m -- --file=a",
        "git commit -m x --no-verify",
        "git commit -m x | sh",
      ],
    ],
    [
      "git push origin main",
      "git push origin main",
      ["git push -u origin main"],
      [
        "git push sub main",
        "git push 'origin main'",
        "git push -f origin main",
        "git push --receive-pack='sh a' origin main",
      ],
    ],
    ["git fetch", "git fetch", ["git fetch --prune"], ["git fetch --upload-pack='sh a' .", "git fetch sub"]],
    [
      "git checkout -b x",
      "new branches",
      ["git switch -c y"],
      ["git checkout a", "git checkout -b y origin/z"],
    ],
    ["git stash", "git stash and git stash pop", ["git stash pop"], ["git stash drop"]],
    [
      "npm test",
      "npm test",
      [
        "CI=1 timeout 60 npm test 2>&1 | tail -5",
        "npm test test/a.js",
        'npm test # It\'s slow; wait\necho "ended with $?"',
        "npm run test | sed -n '1,5p'",
        "npm --prefix . test",
      ],
      [
        "npm test --script-shell=./a",
        "npm test a.js",
        "npm --prefix sub test",
        "npm --prefix sub/.. test",
        "npm test ../test/a.js",
        "npm test test/b.js",
        // The test program itself makes further names of it.
        "npm test 'test/{a,b}.js'",
        "npm run b",
        "echo a | npm test",
      ],
    ],
    [
      "cd sub && npm test",
      `npm test in ${join(cwd, "sub")}`,
      ["npm --prefix sub test"],
      // In a pipe, the `cd` is its own shell's.
      ["cd sub | ls && npm test"],
    ],
    ["pytest", "pytest", ["pytest ./test/a.js::adds"], ["pytest @test/a.js", "pytest ./test/../test/a.js"]],
    [
      "npm run b",
      "npm run b",
      ["npm run -s b", "npm run b -- test/a.js"],
      ["npm run c", "npm run b now", "npm run b -- 'test/{a,b}.js'"],
    ],
    ["npx vitest run", "npx vitest", ["npx vitest test/a.js"], ["npx vitest -c test/a.js", "npx vitest sub"]],
    ["npx eslint .", "npx eslint", ["npx eslint sub"], ["npx eslint --fix sub", "npx eslint out/etc"]],
    ["go test ./...", "go test", ["go test -v ./sub/..."], ["go test -exec=sub/x ./...", "go test ../..."]],
    [
      "mkdir a",
      "edits in this project",
      ["touch b"],
      ["mkdir .vscode", "touch ../b", "touch out/b", "touch link/../b", "touch ~/b"],
    ],
    // The same again: what only looks may differ around it, unless it decides what runs.
    [
      "node a.mjs",
      "this command",
      ["node a.mjs | tail -5", "ls; node a.mjs"],
      // Meanwhile the file could be changed.
      [
        "sleep 9; node a.mjs",
        "cat pipe; node a.mjs",
        "node a.mjs b",
        "cd sub && node a.mjs",
        `node -e "$(cat <<'EOF'\na\nEOF\n)"`,
      ],
    ],
    [
      "ls a && node a.mjs",
      "this command",
      ["ls a && node a.mjs | head"],
      ["ls a || node a.mjs", "node a.mjs"],
    ],
  ];
  for (const [yes, button, covered, not] of cases) {
    const allowed = new AllowedForChat();
    const rule = ruleFor(yes)!;
    allowed.add(rule);
    const isCovered = (line: string) => {
      const later = ruleFor(line);
      return later !== null && allowed.has(later);
    };
    assert.equal(rule.words, button);
    assert.deepEqual([covered.filter((line) => !isCovered(line)), not.filter(isCovered)], [[], []], yes);
  }
});

test("a yes for the chat to a push is for the branch that it sends", (t) => {
  const cwd = scratchFolder(t);
  const onBranch = (name: string) => writeFileSync(join(cwd, ".git", "HEAD"), `ref: refs/heads/${name}\n`);
  mkdirSync(join(cwd, ".git"));
  const ruleFor = ruleIn(cwd);
  const outcomes = [
    "git push",
    "git push -u origin HEAD",
    "git push --force",
    "git push origin feature",
    "git stash push",
  ].map((line) => {
    const allowed = new AllowedForChat();
    onBranch("feature");
    const rule = ruleFor(line)!;
    allowed.add(rule);
    onBranch("main");
    return [rule.words, allowed.has(ruleFor(line)!)];
  });
  assert.deepEqual(outcomes, [
    ["git push on feature", false],
    ["git push origin HEAD on feature", false],
    ["this command", false],
    ["git push origin feature", true],
    ["git stash and git stash pop", true],
  ]);
});
