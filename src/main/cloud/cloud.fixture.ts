import { join } from "node:path";
import type { TestContext } from "node:test";
import { turnedClock } from "../../../test/clock.ts";
import { scratchFolder } from "../../../test/folders.ts";
import { stageCloud } from "../../account-service/account-service.fixture.ts";
import { createCloud } from "./cloud.ts";

export const ADA = { email: "ada@example.com", name: "Ada", password: "analytical engine" };
export const GRACE = { email: "grace@example.com", name: "Grace", password: "a bug in relay 70" };
export const HOUR_MS = 3_600_000;

/** A secret store that only scrambles a text, so that a search of the file doesn't find it. */
export function fakeSecrets() {
  const secrets = {
    locked: false,
    /** Pending while the store asks its user to open it. */
    opening: undefined as Promise<void> | undefined,
    isLocked: () => secrets.locked,
    unlock: async () => !secrets.locked,
    unlockQuietly: async () => {
      await secrets.opening;
      return !secrets.locked;
    },
    onRefused: () => () => {},
    encrypt(text: string) {
      if (secrets.locked) throw new Error("locked");
      return Buffer.from(text).toString("hex");
    },
    decrypt: (sealed: string) => (secrets.locked ? null : Buffer.from(sealed, "hex").toString()),
  };
  return secrets;
}

/** The real client, talking to the stand-in over loopback. `launch` is one more start of the app on the same folder. */
export async function openCloud(t: TestContext) {
  const clock = turnedClock();
  const service = await stageCloud(clock);
  t.after(service.close);
  const dataDir = scratchFolder(t);
  const secrets = fakeSecrets();
  const opened: string[] = [];
  const logged: string[] = [];
  const launch = () =>
    createCloud({
      env: service.variablesFor({}),
      dataDir,
      clock,
      secrets,
      log: (line) => logged.push(line),
      desktop: {
        app: { os: "linux", version: "1.2.3" },
        shell: { openExternal: async (url) => void opened.push(url) },
      },
    });
  const cloud = launch();

  async function signIn(person = ADA) {
    if (!service.accounts.has(person.email)) service.accounts.admit(person.email, person);
    await cloud.auth.loginEmail(person.email, person.password);
  }

  const file = join(dataDir, "session.json");
  return { ...cloud, cloud, launch, signIn, service, clock, secrets, dataDir, file, opened, logged };
}
