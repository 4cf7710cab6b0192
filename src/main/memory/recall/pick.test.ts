import assert from "node:assert/strict";
import { test } from "node:test";
import type { Candidate } from "../store/lesson.ts";
import { isAboutAny, pick, search } from "./pick.ts";

const entry = (id: string, text: string, more = {}) =>
  ({ id, text, why: "", area: "", files: [], ...more }) as unknown as Candidate;

const POOL = [
  entry("pin", "Answer in English", { pinned: true }),
  entry("oauth", "The OAuth login fails in worktrees"),
  entry("fonts", "Fonts load lazily", { files: ["src/fonts/"] }),
  entry("login", "The login page has no title"),
];

test("by words a message gets the lessons that share enough of it", () => {
  const cases = {
    login: "pin",
    "auth worktree": "pin oauth",
    "why does the auth login fail?": "pin oauth",
    "auth login fail beside many other unrelated longer words today": "pin",
    "what is this for?": "pin",
  };
  for (const [text, ids] of Object.entries(cases))
    assert.equal(
      pick(POOL, { text })
        .map(({ entry }) => entry.id)
        .join(" "),
      ids,
      text,
    );
  assert.equal(pick(POOL, { text: "hi" }, { files: ["/shop/src/fonts/a.css"] })[1]?.reason, "file");
  assert.deepEqual(
    search(POOL, { text: "login title" }, 5).map(({ id }) => id),
    ["login", "oauth"],
  );
});

test("by words a lesson in any script is found, and small talk in it finds none", () => {
  const cases = [
    ["数据库迁移之前必须先备份", "怎么做数据库的迁移？需要备份吗", "你好，今天天气怎么样？"],
    [
      "データベースの移行前にバックアップを取る",
      "データベースを移行したい。バックアップは？",
      "こんにちは、お願いします",
    ],
    [
      "로그인 화면은 세션이 끝나면 실패한다",
      "로그인 화면이 세션 때문에 실패해요",
      "안녕하세요, 오늘 어때요?",
    ],
    ["Страница входа падает без сессии", "Почему страница входа падает?", "Привет, как дела?"],
    [
      "Сервис платежей нужно перезапускать после каждого изменения конфигурации",
      "Измени таймаут в конфигурации сервисов платежа",
      "Сделай кнопку назад на странице профиля",
    ],
    ["صفحة تسجيل الدخول تفشل بدون جلسة", "لماذا تفشل صفحة الدخول؟", "مرحبا، كيف حالك؟"],
    ["लॉगिन पेज सत्र के बिना विफल होता है", "लॉगिन पेज विफल क्यों होता है?", "नमस्ते, आप कैसे हैं?"],
    ["Die Größe ändern löscht Übergänge", "Warum löscht Größe ändern etwas?", "Schöne Grüße"],
  ];
  const pool = cases.map(([lesson]) => entry(lesson!, lesson!));
  for (const [lesson, asked, smallTalk] of cases) {
    const found = (text: string) => pick(pool, { text }).map(({ entry }) => entry.id);
    assert.deepEqual([found(asked!), found(smallTalk!)], [[lesson], []]);
  }
});

test("by meaning a close lesson goes alone, and a fairly close one only with shared words", () => {
  const vectors = new Map(
    Object.entries({ fonts: 0.75, oauth: 0.65, login: 0.55 }).map(([id, cosine]) => [
      id,
      Float32Array.of(cosine),
    ]),
  );
  const reasons = (text: string) =>
    pick(POOL.slice(1), { text, vectors, vector: Float32Array.of(1) }).map(
      ({ entry, reason }) => `${entry.id} ${reason}`,
    );
  assert.deepEqual(reasons("login"), ["oauth meaning+words", "fonts meaning"]);
  assert.deepEqual(reasons("typeface"), ["fonts meaning"]);
});

test("a lesson's file matches by its tail, at a folder's boundary", () => {
  const cases: [string, string, boolean][] = [
    ["src/**", "/shop/src/a.ts", true],
    ["src/", "src", true],
    ["src/", "lib/src", false],
    ["src/*.md", "src/a.md", false],
    ["./docs/guide.md", "C:\\shop\\docs\\guide.md", true],
    ["docs/guide.md", "guide.md", true],
    ["docs/guide.md", "other/guide.md", false],
    ["guide.md", "my-guide.md", false],
  ];
  for (const [own, touched, matches] of cases)
    assert.equal(isAboutAny([touched])({ files: [own] }), matches, `${own} ${touched}`);
});
