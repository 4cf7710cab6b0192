import type { Answer, Done } from "./answers.ts";
import type { LoginAddress } from "./clis.ts";
import { bridgeObject, given, lasting, packed, push, request, signal } from "./operations.ts";
import type { AccountUser, AuthStatus, NotificationSettings, PermissionStatus } from "./records/app.ts";
import type {
  AgentCli,
  AgentProfile,
  AgentStatus,
  InstallState,
  LoginStatus,
  SignInOutput,
  SignInProvider,
} from "./records/clis.ts";

type SignedIn = Answer<{ user: AccountUser | null }>;

/** The sign-in and set-up page's own object; besides it the page has `zpBackend`. */
export const zp = bridgeObject("zp", ["onboarding"], {
  dictationSupported: given<boolean>(),
  dictationAssetsInstalled: given<boolean>(),
  /** The cloud service runs on this computer: it sends no mail. */
  cloudIsLocal: given<boolean>(),

  permStatus: request<[], PermissionStatus>(),
  /** These three answer true if the permission is there, or the system was brought to ask the user for it. */
  requestMic: request<[], boolean>(),
  openAccessibility: request<[], boolean>(),
  openScreenRecording: request<[], boolean>(),
  notificationSettings: request<[], NotificationSettings>(),

  /**
   * Answers false when the choice could not be saved, and then nothing has changed. Notifications need an outright yes:
   * the system asks the user about them only once.
   */
  finish: packed((choice?: { dictation?: unknown; notifications?: unknown }) => ({
    dictation: Boolean(choice?.dictation),
    notifications: choice?.notifications === true,
  })).answers<boolean>(),
  isOnboarded: request<[], boolean>(),
  enterDashboard: request<[], { ok: true; enteredDashboard: boolean }>(),
  isUpdateMode: request<[], boolean>(),
  onUpdateMode: lasting(signal()),

  /** `fresh` reads the user's PATH again, so that a CLI installed meanwhile is found. */
  agentStatus: packed((payload?: { fresh?: unknown }) => ({
    fresh: payload?.fresh === true,
  })).answers<Answer<{ agents: AgentStatus[] }>>(),
  /** For a login whose CLI was too slow for `agentStatus`. */
  agentLoginStatus: request<[payload: LoginAddress], Answer<{ login: LoginStatus }>>(),
  agentProfileAdd: request<[payload: { cli: AgentCli; label?: string }], Answer<{ profile: AgentProfile }>>(),
  agentProfileRemove: request<[payload: { cli: AgentCli; id: string }], Answer<{ profile: AgentProfile }>>(),
  agentLogin: request<[payload: { cli: AgentCli; profileId: string; provider?: string }], Done>(),
  agentLoginProviders: request<
    [payload: { cli: AgentCli; profileId: string }],
    Answer<{ providers: SignInProvider[] }>
  >(),
  agentLoginInput: request<[payload: { text: string; raw?: boolean }], Done>(),
  agentLoginCancel: request<[], { ok: true }>(),
  onAgentLoginOutput: push<SignInOutput>(),
  agentInstallState: request<[], InstallState>(),
  agentInstall: request<[payload: { clis: AgentCli[] }], Answer<InstallState>>(),
  /** Without a state while nothing has ever been installed. */
  agentInstallCancel: request<[payload: { cli: AgentCli }], { ok: true } & Partial<InstallState>>(),
  onAgentInstallState: push<InstallState>(),
  openUrl: request<[url: string], Done>(),

  /**
   * This doesn't sign in yet: a code is mailed to the address, and `verifyEmail` takes it. The service on
   * this computer sends no mail, so its answer contains the code.
   */
  signupEmail: packed((email: string, password: string, name: string) => ({
    email,
    password,
    name,
  })).answers<Answer<{ pending: true; code: string }>>(),
  verifyEmail: packed((email: string, code: string) => ({ email, code })).answers<SignedIn>(),
  loginEmail: packed((email: string, password: string) => ({ email, password })).answers<SignedIn>(),
  forgotPassword: packed((email: string) => ({ email })).answers<Done>(),
  resetPassword: packed((email: string, code: string, password: string) => ({
    email,
    code,
    password,
  })).answers<SignedIn>(),
  signInGoogle: request<[], SignedIn>(),
  cancelGoogleSignIn: request<[], { ok: true }>(),
  authStatus: request<[], AuthStatus>(),
  track: packed((name: string, props?: Record<string, unknown>) => ({ name, props })).answers<boolean>(),
});
