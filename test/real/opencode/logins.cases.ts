import assert from "node:assert/strict";
import type { ListedModel } from "../../../src/common/contract/records/clis.ts";
import { cleanOutput, promptOn } from "../../../src/common/rules/clis/sign-in-output.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { loginsOn } from "../logins.ts";

export const CASES: Record<string, RealCase> = {
  async "logins: a new one picks a provider, signs in with a key and out again, beside the default one"(
    open,
  ) {
    const pc = await open({ script: {}, userSettings: { enabled_providers: ["fake", "deepseek"] } });
    const { zp, add, states, prints, printed, result } = loginsOn(pc, "opencode");
    const address = { cli: "opencode", profileId: (await add()).id } as const;
    const { providers } = given(await zp.authProviders(address));
    assert.deepEqual(
      providers.find(({ id }) => id === "deepseek"),
      { id: "deepseek", name: "DeepSeek", browser: false, key: true },
    );

    given(await zp.authLogin({ ...address, provider: "deepseek" }));
    await prints(/API key[\s\S]*└/);
    assert.deepEqual(promptOn(cleanOutput(printed()).split("\n")), {
      type: "text",
      title: "Enter your API key",
      secret: true,
    });
    given(await zp.authInput({ text: "made-up" }));
    assert.deepEqual(await result(), { ...address, done: true, loggedIn: true, account: "DeepSeek" });
    assert.equal((await zp.authLogout(address)).ok, true);
    assert.deepEqual(await states(), ["API key", false]);
  },

  async "logins: the keys of several makers are one login, which names them all and is signed out as a whole"(
    open,
  ) {
    const pc = await open({ script: {} });
    const keys = Object.fromEntries(
      ["harbor", "deepseek"].map((id) => [id, { type: "api", key: "made-up" }]),
    );
    pc.write("../home/.local/share/opencode/auth.json", JSON.stringify(keys));
    const { zp, states } = loginsOn(pc, "opencode");
    const address = { cli: "opencode", profileId: "default" } as const;
    assert.equal(given(await zp.loginStatus(address)).login.account, "harbor, DeepSeek");
    assert.equal((await zp.authLogout(address)).ok, true);
    assert.deepEqual(await states(), [false]);
  },

  async "a newcomer's first message can wait: it is known as installed long before it has named its models"(
    open,
  ) {
    const { zp } = (await open({ script: {} })).app();
    const isUsable = ({ cli, available }: ListedModel) => cli === "opencode" && available;
    const listing = zp.listModels();
    const early = await until(async () => {
      const answer = await zp.listSavedModels();
      return answer.ok ? answer : null;
    });
    assert.deepEqual([Boolean(early.installed.opencode), early.choices.some(isUsable)], [true, false]);
    assert.ok(given(await listing).choices.some(isUsable));
  },

  async "logins: it lists the models of the user's providers, in the order of their settings"(open) {
    const models = await loginsOn(await open({ script: {} }), "opencode").models();
    assert.deepEqual(
      models.map(({ id, label }) => [id, label]),
      [
        ["opencode:fake/m1", "fake / M1"],
        ["opencode:fake/~new/m2@default", "fake / ~new M2@default"],
      ],
    );
  },
};
