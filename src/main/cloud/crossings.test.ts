import assert from "node:assert/strict";
import { test } from "node:test";
import { setImmediate } from "node:timers/promises";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import type { Fields } from "../../common/rules/loose-json.ts";
import { createAuth } from "./auth.ts";
import { fakeSecrets } from "./cloud.fixture.ts";
import { cloudConfig } from "./config.ts";
import { HttpError } from "./exchange.ts";
import { createSessionKeeper } from "./session.ts";
import { openSessionFile } from "./session-file.ts";

const EVENTS = [
  "renewal asked",
  "renewal answered",
  "sign-in asked",
  "sign-in answered",
  "sign-out",
  "network lost",
];

function orders(events: string[]): string[][] {
  if (events.length === 0) return [[]];
  const mayComeFirst = events.filter(
    (event) => !events.includes(event.replace("answered", "asked")) || !event.endsWith("answered"),
  );
  return mayComeFirst.flatMap((first) =>
    orders(events.filter((event) => event !== first)).map((rest) => [first, ...rest]),
  );
}

const tokensOf = (name: string) => ({
  accessToken: name,
  refreshToken: name,
  user: { sub: name, email: name },
});

/** Ada is signed in, and Grace signs in. Answers who is in afterwards, in memory and after a restart. */
async function play(dataDir: string, order: string[], renewal: "granted" | "refused") {
  const clock = turnedClock();
  const file = openSessionFile({ dataDir, secrets: fakeSecrets(), log() {} });
  const waiting = new Map<string, () => void>();
  let isOnline = true;

  async function apiPost(path: string, body: Fields | object): Promise<Fields> {
    await new Promise<void>((resolve) => waiting.set(path, resolve));
    if (!isOnline) throw new Error("offline");
    if (!("refreshToken" in body)) return tokensOf("grace");
    if (renewal === "granted") return { accessToken: body.refreshToken };
    if (body.refreshToken === "ada") throw new HttpError("Invalid refresh token", 401);
    return tokensOf("grace");
  }

  file.persist({ ...tokensOf("ada"), expires_at: 0 });
  const session = createSessionKeeper({ file, apiPost, clock });
  const auth = createAuth({
    session,
    apiPost,
    clock,
    google: cloudConfig({}).google,
    shell: { async openExternal() {} },
  });
  const acts: Record<string, () => unknown> = {
    "renewal asked": () => session.refreshSession(),
    "renewal answered": () => waiting.get("/auth/refresh")?.(),
    "sign-in asked": () => auth.loginEmail("grace", "password").catch(() => {}),
    "sign-in answered": () => waiting.get("/auth/login")?.(),
    "sign-out": () => auth.signOut(),
    "network lost": () => (isOnline = false),
  };
  for (const event of order) {
    acts[event]!();
    await setImmediate();
  }
  const stored = file.load();
  return [auth.currentUser()?.sub, stored?.user?.sub, stored?.accessToken, stored?.refreshToken];
}

for (const renewal of ["granted", "refused"] as const) {
  test(`a ${renewal} renewal, a sign-out, someone else's sign-in and a lost network cross in every order`, async (t) => {
    const dataDir = scratchFolder(t);
    const all = [...orders(EVENTS), ...orders(EVENTS.filter((event) => event !== "sign-out"))];
    assert.equal(all.length, 180 + 30);

    for (const order of all) {
      const precedes = (one: string, other: string) => order.indexOf(one) < order.indexOf(other);
      const graceIsIn = precedes("sign-in answered", "network lost") && precedes("sign-out", "sign-in asked");
      const adaLapsed = renewal === "refused" && precedes("renewal answered", "network lost");
      const adaIsIn = !order.includes("sign-out") && !adaLapsed;
      const expected = graceIsIn ? "grace" : adaIsIn ? "ada" : undefined;
      assert.deepEqual(await play(dataDir, order, renewal), Array(4).fill(expected), order.join(", "));
    }
  });
}
