import type { Answer, Cancelable, Done } from "./answers.ts";
import { given, packed, push, request } from "./operations.ts";
import type {
  AgentCli,
  AgentProfile,
  AgentStatus,
  EnvScope,
  EnvVariable,
  InstallState,
  LoginStatus,
  ModelCatalog,
  ModelCheck,
  OutputMode,
  SignInOutput,
  SignInProvider,
} from "./records/clis.ts";

/** The agent CLIs with their installs, logins, models, modes and variables. */
export const cliOperations = {
  /** `fresh` reads the login shell's PATH again first. */
  authStatus: packed((payload: { fresh?: boolean } = {}) => payload).answers<
    Answer<{ agents: AgentStatus[] }>
  >(),
  /** For a login whose CLI was too slow for `authStatus`. */
  loginStatus: request<[payload: LoginAddress], Answer<{ login: LoginStatus }>>(),
  installState: request<[], InstallState>(),
  install: request<[payload: { cli: AgentCli } | { clis: AgentCli[] }], Answer<InstallState>>(),
  /** Without a state when nothing was ever installed. */
  installCancel: request<[payload: { cli: AgentCli }], { ok: true } & Partial<InstallState>>(),
  onInstallState: push<InstallState>(),
  /** Starts a sign-in, and ends any other that is still running. Only OpenCode has providers. */
  authLogin: request<[payload: LoginAddress & { provider?: string }], Done>(),
  authProviders: packed((payload: Partial<LoginAddress> = {}) => payload).answers<
    Answer<{ providers: SignInProvider[] }>
  >(),
  /** `raw` sends single keys, without the Enter. */
  authInput: request<[payload: { text: string; raw?: boolean }], Done>(),
  authCancel: request<[], Done>(),
  /** `output` is what the CLI said, a failure included. */
  authLogout: request<[payload: LoginAddress], { ok: boolean; output?: string; error?: string }>(),
  profileAdd: request<[payload: { cli: AgentCli; label: string }], ChangedLogin>(),
  profileRename: request<[payload: { cli: AgentCli; id: string; label: string }], ChangedLogin>(),
  /** Deletes the login's folder too. */
  profileRemove: request<[payload: { cli: AgentCli; id: string }], ChangedLogin>(),
  profileSetActive: request<[payload: { cli: AgentCli; id: string }], ChangedLogin>(),
  onAuthOutput: push<SignInOutput>(),
  /** Asks every CLI, which takes seconds, or with `newOnly` only new ones and those that gave no list last time. */
  listModels: request<[payload?: { newOnly: boolean }], Answer<ModelCatalog>>(),
  /** The last known list, at once. */
  listSavedModels: request<[], Answer<ModelCatalog>>(),
  refreshModels: packed((cli: AgentCli) => ({ cli })).answers<Answer<ModelCatalog>>(),
  onModelsChanged: push<{ models: { model: string; accepted: boolean }[] }>(),
  onModelsChecked: push<{ checks: ModelCheck[] }>(),
  modes: given<OutputMode[]>(),
  /** Empty when the page was started without one. */
  defaultMode: given<string>(),
  /** Retired mode ids, with the mode each became. */
  legacyModes: given<Record<string, string>>(),
  envList: request<[payload: EnvScope], Variables>(),
  /** Without `secret`, a known variable stays secret or not as it was, and the name of a new one decides. */
  envSet: request<[payload: EnvScope & { name: string; value: string; secret?: boolean }], Variables>(),
  envSetSecret: request<[payload: EnvScope & { name: string; secret: boolean }], Variables>(),
  envRemove: request<[payload: EnvScope & { name: string }], Variables>(),
  envReveal: request<[payload: EnvScope & { name: string }], Answer<{ value: string }>>(),
  /** Answers which of the texts contain the value of a secret variable, of whichever project or chat. */
  envTextsWithSecrets: request<[texts: string[]], Answer<{ texts: string[] }>>(),
  /** The main process lets the user choose the file and reads it. `skipped`: the names not taken. */
  envImport: request<
    [payload: EnvScope],
    Cancelable<{ added: number; updated: number; skipped: string[]; vars: EnvVariable[] }>
  >(),
};

export type Variables = Answer<{ vars: EnvVariable[] }>;

export type LoginAddress = { cli: AgentCli; profileId: string };

export type ChangedLogin = Answer<{ profile: AgentProfile }>;
