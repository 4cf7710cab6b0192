import assert from "node:assert/strict";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { zpAgent } from "../../../src/common/contract/agents.ts";
import { cleanOutput, countCodeRequests, signInLink } from "../../../src/common/rules/clis/sign-in-output.ts";
import { given } from "../../../src/main/turns/agents.fixture.ts";
import { until } from "../../until.ts";
import type { RealCase } from "../computer.ts";
import { loginsOn } from "../logins.ts";

export const CASES: Record<string, RealCase> = {
  async "logins: each has its own status and sign-out, and a sign-in shows a link and asks for a code"(open) {
    const { zp, add, states, prints, printed } = loginsOn(
      await open({ script: {}, login: "subscription" }),
      "claude",
    );
    const address = { cli: "claude", profileId: (await add()).id } as const;
    given(await zp.authLogin(address));
    await prints(/Paste code/);
    assert.match(signInLink(printed()), /^https:\/\/claude\.[\w.]+\/\S*oauth/);
    assert.equal(countCodeRequests(cleanOutput(printed())), 1);
    await zp.authCancel();

    await zp.authLogout(address);
    assert.deepEqual(await states(), ["claude.ai", false]);
    assert.equal((await zp.authLogout({ cli: "claude", profileId: "default" })).ok, true);
    assert.deepEqual(await states(), [false, false]);
  },

  async "logins: a key that the user refused in a terminal is left to their own programs, and their plan pays"(
    open,
  ) {
    const key = "sk-ant-made-up-for-a-program-of-theirs";
    const customApiKeyResponses = { approved: [], rejected: [key.slice(-20)] };
    const pc = await open({
      login: "subscription",
      env: { ANTHROPIC_API_KEY: key },
      files: { "../home/.claude.json": JSON.stringify({ customApiKeyResponses }) },
      script: { "Try it": [[{ run: 'printf "$ANTHROPIC_API_KEY" > key' }], [{ say: "It runs." }]] },
    });
    assert.deepEqual(await loginsOn(pc, "claude").states(), ["claude.ai"]);
    given(await pc.send("Try it"));
    assert.equal(pc.file("key"), key);
  },

  async "logins: it lists its models, and one that is checked first is offered after its probe"(open) {
    const pc = await open({ script: { "Reply with exactly": [[{ say: "OK" }]] } });
    const { models } = loginsOn(pc, "claude");
    assert.ok((await models()).length > 0);
    assert.match(
      readFileSync(join(pc.home, "../data/claude-cli-models.json"), "utf8"),
      /"value":"sonnet".*?"high"/,
    );
    await until(() => pc.app().heard(zpAgent.members.onModelsChecked)[0], "the check");
    assert.equal((await models())[0]?.label, "Opus 5.5 (1M)");
  },

  async "logins: Auto's choice is the model that the service is asked for"(open) {
    const choice = '{"model":"claude-haiku-4-5","effort":"","reason":"a greeting"}';
    const pc = await open({
      script: { "Reply with one line of JSON": [[{ say: choice }]], "Say hello": [[{ say: "Hello." }]] },
    });
    given(await pc.send("Say hello", { coderChoiceId: "claude:auto" }));
    assert.deepEqual(pc.rows(), ["user: Say hello", "text: Hello.", "meta"]);
    assert.match(pc.model.received("Say hello").at(-1)!.model, /haiku/);
  },

  async "logins: a company's gateway is asked for the model that it names itself"(open) {
    const pc = await open({
      script: { Hello: [[{ say: "Hello." }]] },
      env: { ANTHROPIC_DEFAULT_OPUS_MODEL: "acme/large" },
    });
    const { zp } = pc.app();
    const { choices } = given(await zp.refreshModels("claude"));
    const coderChoiceId = choices.find(({ label }) => label === "acme/large")?.id;
    given(await zp.chatSetModels({ ...pc.chat, coderChoiceId }));
    given(await pc.send("Hello"));
    assert.equal(pc.model.received("Hello")[0]?.model, "acme/large");
    assert.deepEqual(pc.rows(), ["user: Hello", "text: Hello.", "meta"]);
  },
};
