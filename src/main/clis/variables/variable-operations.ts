import { readFile } from "node:fs/promises";
import { zpAgent } from "../../../common/contract/agents.ts";
import type { Done, Refusal } from "../../../common/contract/answers.ts";
import type { Variables } from "../../../common/contract/clis.ts";
import { looksPlain } from "../../../common/rules/clis/variable-names.ts";
import { listOf, textOf } from "../../../common/rules/loose-json.ts";
import { redactor } from "../../../common/rules/redactor.ts";
import type { OpenOptions } from "../../../platform/desktop.ts";
import { type PageRegistry, refusalOf } from "../../base/page-registry.ts";
import type { EnvStore } from "./agent-env.ts";
import type { Scope } from "./env-scopes.ts";

const NO_PROJECT: Refusal = { ok: false, error: "No project open." };

export interface VariableParts {
  variables: EnvStore;
  /** Fetches the key for secrets, if it can be had. */
  unlock(): Promise<unknown>;
  /** Shows the system's chooser over the main window. */
  choose(options: OpenOptions): Promise<string[]>;
}

export function registerVariableOperations(
  registry: PageRegistry,
  { variables, unlock, choose }: VariableParts,
): void {
  const { members } = zpAgent;

  function listedAfter(payload: Scope, change: (scope: Scope) => Done): Variables {
    const scope = envScopeOf(payload);
    if (!scope) return NO_PROJECT;
    const answer = change(scope);
    return answer.ok ? { ok: true, vars: variables.list(scope) } : answer;
  }

  registry.handle(members.envList, (_, payload) => listedAfter(payload, () => ({ ok: true })));

  registry.handle(members.envSet, async (_, payload) => {
    await unlock();
    const name = textOf(payload.name).trim();
    return listedAfter(payload, (scope) => {
      // A new value must not unmask a variable that the user has marked as secret.
      const before = variables.list(scope).find((variable) => variable.name === name);
      const secret = (payload.secret ?? before?.secret ?? !looksPlain(name)) !== false;
      return variables.set(scope, name, textOf(payload.value), { secret });
    });
  });

  registry.handle(members.envSetSecret, async (_, payload) => {
    await unlock();
    return listedAfter(payload, (scope) =>
      variables.setSecret(scope, textOf(payload.name), payload.secret !== false),
    );
  });

  registry.handle(members.envRemove, (_, payload) =>
    listedAfter(payload, (scope) => variables.remove(scope, textOf(payload.name))),
  );

  registry.handle(members.envReveal, async (_, payload) => {
    await unlock();
    const scope = envScopeOf(payload);
    return scope ? { ok: true, value: variables.reveal(scope, textOf(payload.name)) } : NO_PROJECT;
  });

  registry.handle(members.envTextsWithSecrets, (_, texts) => {
    const redact = redactor(variables.everySecretValue());
    return {
      ok: true,
      texts: listOf(texts)
        .map(textOf)
        .filter((text) => redact(text) !== text),
    };
  });

  // The file is read here, so that its secrets never pass through a page.
  registry.handle(members.envImport, async (_, payload) => {
    const scope = envScopeOf(payload);
    if (!scope) return NO_PROJECT;
    const [file] = await choose({
      kind: "file",
      title: "Load a .env file",
      defaultPath: scope.repoPath,
      showHidden: true,
    });
    if (!file) return { ok: false, canceled: true };
    await unlock();
    try {
      const imported = variables.importDotenv(scope, await readFile(file, "utf8"));
      return imported.ok ? { ...imported, vars: variables.list(scope) } : imported;
    } catch (error) {
      return refusalOf(error);
    }
  });
}

function envScopeOf(payload: Scope | undefined): Scope | null {
  const repoPath = textOf(payload?.repoPath);
  if (!repoPath) return null;
  if (payload?.chatId) return { repoPath, chatId: textOf(payload.chatId) };
  return { repoPath, worktreeId: textOf(payload?.worktreeId ?? payload?.workspaceId) };
}
