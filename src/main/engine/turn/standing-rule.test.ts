import assert from "node:assert/strict";
import { execFileSync } from "node:child_process";
import { mkdirSync, rmdirSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { test } from "node:test";
import { scratchFolder } from "../../../../test/folders.ts";
import type { OpenPage } from "../../../common/rules/approvals/approval-browser.ts";
import { card } from "../../../common/rules/approvals/approval-card.ts";
import { AllowedForChat } from "./allowed-for-chat.ts";
import { browserRule } from "./browser-rule.ts";
import { standingRule } from "./standing-rule.ts";

/** The rule for a command of a chat in `cwd`. */
const ruleIn = (cwd: string, page?: OpenPage) => (detail: string) =>
  standingRule(card({ kind: "command", detail, canSession: true }), {
    cwd,
    addedFolders: [],
    home: "/home/me",
    hasPosixShell: true,
    page,
  });

test("a yes for the chat is for the same line, whatever a script says by then, and never for what starts others or answers what is on the screen", (t) => {
  const cwd = scratchFolder(t);
  const ruleFor = ruleIn(cwd);
  for (const line of ["sh deploy.sh --fast", "X=sub/deploy; sh $X.sh", "npx concurrently 'sh a' 'sh b'"]) {
    const allowed = new AllowedForChat();
    writeFileSync(join(cwd, "deploy.sh"), "one");
    allowed.add(ruleFor(line)!);
    writeFileSync(join(cwd, "deploy.sh"), "two");
    assert.ok(allowed.has(ruleFor(`/usr/bin/bash -lc "${line.replace("$", "\\$")}"`)!), line);
    assert.ok(!allowed.has(ruleFor(`${line} now`)!), line);
  }
  for (const line of [
    "cp -r sub .git/hooks",
    "cp -r sub --target-directory=.vscode",
    "cd .husky && cp -r ../sub .",
    "tamsel-mac list && tamsel-mac press 3",
    "write_stdin --session-id 15054 'y\n'",
  ])
    assert.equal(ruleFor(line), null, line);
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

test("a yes for the chat covers what is declared beside the command, and nothing that goes further", (t) => {
  const cwd = scratchFolder(t);
  mkdirSync(join(cwd, "sub"));
  mkdirSync(join(cwd, "deep", "er"), { recursive: true });
  symlinkSync("/", join(cwd, "out"));
  symlinkSync("deep/er", join(cwd, "link"));
  mkdirSync(join(cwd, "test"));
  execFileSync("mkfifo", [join(cwd, "pipe")]);
  for (const name of ["a.js", "{a,b}.js"]) writeFileSync(join(cwd, "test", name), "");
  const installed = join(cwd, "node_modules", ".bin");
  mkdirSync(installed, { recursive: true });
  for (const name of ["eslint", "jest", "tsc", "vitest"]) writeFileSync(join(installed, name), "");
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
        // Git may start what another repository names, also when it only looks there.
        "git add a && cd sub && git status",
        // An agent could have put a program of that name there.
        ".venv/bin/git add a",
        "uv run git add a",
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
      "tests and checks",
      [
        "CI=1 NODE_ENV=test timeout 60 npm test 2>&1 | tail -5",
        "npm test test/a.js",
        'npm test # It\'s slow; wait\necho "ended with $?"',
        "npm run test | sed -n '1,5p'",
        "npm --prefix . test",
        "node --check test/a.js",
        "pnpm exec tsc --noEmit && cargo build --release",
        "source .venv/bin/activate && pytest -q",
        "npm test -- price",
        "npm run test -- -t 'adds (up)' test/a.js",
        "npm test -- --reporter=dot",
        "npm run lint && npm run lint -- sub",
        ". .venv/bin/activate && python -m unittest -v",
        "pytest -k 'test_a or b.c'",
        "npx vitest run -t a.js",
        "npx jest price -t 'adds up'",
      ],
      [
        "npm test --script-shell=./a",
        "npm test a.js",
        "npm test -t a.js",
        "npm test sub",
        "npm test -- -t --script-shell=./a",
        "npm test -- --reporter=./a.js",
        "npm run lint -- --fix",
        "npm run lint:fix",
        ". test/a.js",
        "python -m unittest a",
        "npm --prefix sub test",
        "npm --prefix sub/.. test",
        "npm test ../test/a.js",
        "npm test test/b.js",
        // The test program itself makes further file names of this pattern.
        "npm test 'test/{a,b}.js'",
        "npm run b",
        "npx b",
        // npx would fetch this package.
        "npx prettier --check test/a.js",
        "source .venv/bin/activate && git add a",
      ],
    ],
    [
      "cd sub && npm test",
      `tests and checks in ${join(cwd, "sub")}`,
      ["npm --prefix sub test"],
      // In a pipe, `cd` changes the folder only of its own shell.
      ["cd sub | ls && npm test"],
    ],
    [
      "pytest",
      "tests and checks",
      [
        "pytest ./test/a.js::adds",
        ".venv/bin/python -m pytest -q",
        "CI=1 uv run pytest",
        "poetry run python -m pytest",
        "uv run ruff check test",
      ],
      ["pytest @test/a.js", "pytest ./test/../test/a.js", "uv run --with x pytest", "uv run python a.py"],
    ],
    [
      "npm run b",
      "npm run b",
      ["npm run -s b", "npm run b -- test/a.js", "NODE_ENV=development npm run b"],
      [
        "npm run c",
        "npm run b now",
        "npm run b -- 'test/{a,b}.js'",
        "NODE_ENV=production npm run b",
        "echo 'DROP TABLE users' | npm run b",
      ],
    ],
    [
      "npx vitest run",
      "tests and checks",
      ["npx vitest test/a.js"],
      ["npx vitest -c test/a.js", "npx vitest sub"],
    ],
    [
      "curl -s http://localhost:5173/",
      "looking at pages of localhost:5173",
      ["curl -sI 'http://localhost:5173/a?b=1' | head -5", "tamsel-browser goto localhost:5173/a"],
      [
        "curl -s http://localhost:3000/",
        "curl -s http://localhost:5173@a.test/",
        "curl -s 'http://localhost:5173\\@a.test/'",
        "curl -s http://localhost:5173/ https://a.test",
        "curl -o a http://localhost:5173/",
        "curl -X POST http://localhost:5173/",
        "curl -L http://localhost:5173/",
        "cd sub && curl -s http://localhost:5173/ && git status",
      ],
    ],
    ["npx eslint .", "tests and checks", ["npx eslint sub"], ["npx eslint --fix sub", "npx eslint out/etc"]],
    [
      "go test ./...",
      "tests and checks",
      ["go test -v ./sub/..."],
      ["go test -exec=sub/x ./...", "go test ../..."],
    ],
    [
      "mkdir a",
      "edits in this project",
      ["touch b"],
      ["mkdir .vscode", "touch b && git status", "touch ../b", "touch out/b", "touch link/../b", "touch ~/b"],
    ],
    [
      "node a.mjs",
      "this command",
      ["/bin/bash -c 'node a.mjs'", "node a.mjs 2>&1 | tail -5; git status"],
      ["node a.mjs b", "cd sub && node a.mjs", "node a.mjs | sh", "node a.mjs; cd sub && git status"],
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

test("a chain needs no card where each of its parts was allowed for the chat, and a yes to a chain is for the whole", (t) => {
  const cwd = scratchFolder(t);
  mkdirSync(join(cwd, "sub"));
  writeFileSync(join(cwd, "a"), "");
  const ruleFor = ruleIn(cwd);
  const cases: [yes: string[], covered: string[], not: string[]][] = [
    [
      ["rm -rf dist", "npm run build", "cat a | sh"],
      [
        "rm -rf dist && npm run build",
        `cd ${cwd} && ls a; rm -rf dist 2>&1; npm run build | tail -5 && cat a | sh && git status`,
      ],
      [
        "rm -rf dist src && npm run build",
        "rm -rf dist && npm run build && node a",
        "rm -rf dist && cd sub && npm run build",
        "npm run build && rm -rf dist | sh",
        "npm run build && echo a | sh",
      ],
    ],
    [["cd sub && rm -rf dist", "npm run build"], ["npm run build && cd sub && rm -rf dist"], ["rm -rf dist"]],
    [["tar cf a.tar data && rm -rf data"], ["tar cf a.tar data && rm -rf data | tail"], ["rm -rf data"]],
  ];
  for (const [yes, covered, not] of cases) {
    const allowed = new AllowedForChat();
    for (const line of yes) allowed.add(ruleFor(line)!);
    const isCovered = (line: string) => allowed.has(ruleFor(line)!);
    assert.deepEqual([covered.filter((line) => !isCovered(line)), not.filter(isCovered)], [[], []]);
  }
});

test("a yes to a line for the browser covers what one to the browser's tool does", (t) => {
  const page = { url: "https://shop.test/cart", outline: [] };
  const ruleFor = ruleIn(scratchFolder(t), page);
  const allowed = new AllowedForChat();
  const rule = ruleFor("tamsel-browser click e5")!;
  assert.deepEqual(rule, browserRule({ steps: [{ action: "click", ref: "e5" }] }, page));
  allowed.add(rule);
  const run = (steps: string) => `tamsel-browser run <<'EOF'\n{"steps":${steps}}\nEOF`;
  const covered = [
    "tamsel-browser read --full | grep -i price",
    "tamsel-browser find Mugs",
    "tamsel-browser screenshot",
    "tamsel-browser fill '#name' \"Ann's mug\"",
    "tamsel-browser press Enter 2>&1",
    "tamsel-browser fill e7 Ann && tamsel-browser click e9 && sleep 1 && tamsel-browser read | head -40",
    "tamsel-browser click e5; sleep 1\ntamsel-browser read",
    run('[{"action":"click","ref":"e5"}]'),
  ];
  const not = [
    "tamsel-browser goto bank.test",
    "tamsel-browser upload e5 /home/me/photo.png",
    "tamsel-browser eval 'send()'",
    "tamsel-browser press Control+v",
    "tamsel-browser screenshot a.jpg",
    "tamsel-browser goto bank.test && tamsel-browser click e5",
    "tamsel-browser click e5; tamsel-browser click e6",
    "tamsel-browser click e5 && sleep 1; tamsel-browser click e6",
    "tamsel-browser click e5 && cd .; tamsel-browser click e6",
    "tamsel-browser read && git status",
    "tamsel-browser click e5 && node a.mjs",
    "tamsel-browser run",
    run('[{"action":"eval"}]'),
    run("[]}\nEOF\nnode a.mjs '{"),
    "./tamsel-browser read",
  ];
  const isCovered = (line: string) => allowed.has(ruleFor(line)!);
  assert.deepEqual([covered.filter((line) => !isCovered(line)), not.filter(isCovered)], [[], []]);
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
