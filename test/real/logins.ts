/** What the cases about logins and model lists ask of a computer with a real CLI. */

import { zpAgent } from "../../src/common/contract/agents.ts";
import type { AgentCli } from "../../src/common/contract/records/clis.ts";
import { given } from "../../src/main/turns/agents.fixture.ts";
import { until } from "../until.ts";
import type { RealComputer } from "./computer.ts";

export function loginsOn(pc: RealComputer, cli: AgentCli) {
  const { zp, heard } = pc.app();
  const outputs = () => heard(zpAgent.members.onAuthOutput);
  const printed = () =>
    outputs()
      .map((output) => (output.done ? "" : output.text))
      .join("");
  return {
    zp,
    printed,
    prints: (words: RegExp) => until(() => words.test(printed()), String(words)),
    result: () => until(() => outputs().find((output) => output.done === true), "the sign-in's result"),
    add: async () => given(await zp.profileAdd({ cli, label: "Work" })).profile,
    /** The method of each login that is signed in. For any other its `loggedIn`. */
    async states() {
      const { profiles } = given(await zp.authStatus()).agents.find(({ id }) => id === cli)!;
      // As in Settings, a login that takes long to answer is asked for by itself.
      const known = await Promise.all(
        profiles.map(async (login) =>
          login.isLate ? given(await zp.loginStatus({ cli, profileId: login.id })).login : login,
        ),
      );
      return known.map(({ loggedIn, method }) => loggedIn && method);
    },
    async models() {
      const { choices, refreshed } = given(await zp.refreshModels(cli));
      return refreshed?.answered ? choices.filter((choice) => choice.cli === cli) : [];
    },
  };
}
