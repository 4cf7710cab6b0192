import assert from "node:assert/strict";
import test from "node:test";
import { callsFrom } from "../base/page-calls.fixture.ts";
import { createMeetingLinks } from "./meeting-links.ts";

test("only a secure address of the meeting host is opened", async () => {
  const opened: string[] = [];
  const { request } = callsFrom("dashboard", (registry) =>
    createMeetingLinks({
      meetHost: "meet.example",
      shell: {
        openExternal: async (url) => {
          if (url.endsWith("/closed")) throw new Error("no browser");
          opened.push(url);
        },
      },
    }).register(registry),
  );
  const join = (url: unknown) => request("zpDash.calendarJoinMeeting", url);

  assert.deepEqual(await join("https://Meet.Example/abc-defg"), { ok: true });
  assert.deepEqual(await join("https://meet.example/closed"), { ok: false, error: "no browser" });
  for (const url of [
    "http://meet.example/abc",
    "https://meet.example.evil.example/abc",
    "https://meet.example@evil.example/abc",
    "https://meet.example:8443/abc",
    "file:///meet.example/abc",
    "meet.example/abc",
    undefined,
  ]) {
    assert.deepEqual(await join(url), { ok: false, error: "Invalid Google Meet link" }, String(url));
  }
  assert.deepEqual(opened, ["https://meet.example/abc-defg"]);
});
