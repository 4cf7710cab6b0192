import assert from "node:assert/strict";
import test from "node:test";
import { cleanProperties, errorCode, fileType, sizeBucket } from "./values.ts";

const REF = "01234567-89ab-5cde-a012-3456789abcde";

test("an event keeps only what it declares, in the form that it declares", () => {
  const cases: [event: string, sent: Record<string, unknown>, kept: Record<string, unknown> | null][] = [
    ["typed_words", { words: 1 }, null],
    ["toString", {}, null],
    ["chat_created", { title: "private", cli: "claude" }, { cli: "claude" }],
    ["chat_created", { cli: "cursor", model_id: "llama-3", mode: "my own mode" }, {}],
    [
      "chat_created",
      { model_id: "claude-opus-4-5", project_ref: "/home/ada/secret", chat_ref: REF },
      { model_id: "claude-opus-4-5", chat_ref: REF },
    ],
    [
      "dictation_completed",
      { words: 0, durationSec: -1, language: "en-GB" },
      { words: 0, language: "en-GB" },
    ],
    ["dictation_completed", { words: "5", durationSec: Number.NaN, language: "my diary" }, {}],
    ["agent_review_failed", { error_code: "two words", cancelled: "yes" }, { error_code: "unknown" }],
    ["connector_connected", { provider_id: "x".repeat(81), auth_type: "oauth" }, { auth_type: "oauth" }],
    ["connector_connected", { provider_id: "Ada's mailbox" }, {}],
    [
      "app_launched",
      { osVersion: "6.1.0-13-amd64", launch_reason: "boredom" },
      { osVersion: "6.1.0-13-amd64" },
    ],
    ["feature_exposed", { feature_id: "secret_project", eligibility: "enabled" }, { eligibility: "enabled" }],
  ];
  for (const [event, sent, kept] of cases) assert.deepEqual(cleanProperties(event, sent), kept, event);
});

test("a failure is told by its kind", () => {
  const cases: [error: unknown, code: string][] = [
    [{ status: 503, code: "ENOENT" }, "http_503"],
    [{ status: 700, code: "ENOENT" }, "ENOENT"],
    [Object.assign(new Error("no"), { name: "AbortError" }), "cancelled"],
    [{ ok: false, error: "My file is gone", code: "my file" }, "unknown"],
    [undefined, "unknown"],
  ];
  for (const [error, code] of cases) assert.equal(errorCode(error), code);
});

test("a file is told by its type and its size's range", () => {
  assert.deepEqual(["a/B.PDF", "x.tar.gz", "Makefile", "pdf"].map(fileType), [
    "pdf",
    "other",
    "other",
    "pdf",
  ]);
  assert.deepEqual([1023, 1024, 104_857_600].map(sizeBucket), ["lt_1kb", "lt_1mb", "gte_100mb"]);
});
