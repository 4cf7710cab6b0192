import assert from "node:assert/strict";
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { signInLink } from "../../../src/common/rules/clis/sign-in-output.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import type { RealCase } from "../computer.ts";
import { loginsOn } from "../logins.ts";

export const CASES: Record<string, RealCase> = {
  async "logins: a key reads as signed in, only its own login signs out, and a sign-in shows its page"(open) {
    const { zp, add, states, prints, printed } = loginsOn(await open({ script: {} }), "codex");
    const logins = [await add(), await add()];
    for (const { dir } of logins)
      writeFileSync(join(dir, "auth.json"), '{"OPENAI_API_KEY":"sk-made-up-0123456789"}');
    assert.deepEqual(await states(), [false, "API key", "API key"]);
    const address = { cli: "codex", profileId: logins[0]!.id } as const;
    assert.equal((await zp.authLogout(address)).ok, true);
    assert.deepEqual(await states(), [false, false, "API key"]);

    given(await zp.authLogin(address));
    await prints(/https:\S+\s/);
    assert.match(signInLink(printed()), /^https:\/\/auth\.\S+authorize/);
  },

  async "logins: it lists its models with their effort levels and speeds"(open) {
    const models = await loginsOn(await open({ script: {} }), "codex").models();
    assert.deepEqual(models.find(({ model }) => model === "gpt-5.5")?.effortLevels, [
      "low",
      "medium",
      "high",
      "xhigh",
    ]);
    assert.ok(models.some(({ fast, description }) => fast && description));
  },
};
