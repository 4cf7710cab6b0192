/** A test's side of the cloud service: what it was sent, the codes it would mail, and a network that misbehaves. */
import { type ConnectedApps, openConnectedApps } from "../../stand-ins/connected-apps.ts";
import { type Fields, fieldsOf, textOf } from "../common/rules/loose-json.ts";
import type { Clock } from "../main/base/clock.ts";
import { cloudVariables } from "../main/cloud/config.ts";
import { createInternetService, type SignedFor } from "./internet-service.fixture.ts";
import { emailOf, type Reply } from "./replies.ts";
import { type Call, type CloudService, startCloudService } from "./service.ts";

/** A call that the service carries out at once, while its answer is held back until `release`. */
export interface HeldAnswer {
  readonly arrived: Promise<void>;
  release(): void;
}

export interface CloudStage extends CloudService {
  /** The mail and the calendar that its accounts connect. */
  readonly apps: ConnectedApps;
  /** While false, every connection is cut: also one whose answer was on its way. */
  isOnline: boolean;
  /** What an admin has turned on, by e-mail address. Everybody else has what the service gives. */
  readonly features: Map<string, Fields>;
  /** The calls to this path, oldest first. */
  calls(path: string): Call[];
  everyCall(): readonly Call[];
  /** For tests that run for hours: the calls that it keeps would fill the memory of the test's process. */
  forgetCalls(): void;
  lastCode(email: string): string | undefined;
  uploadAddress(upload: SignedFor): string;
  lastUpload(): Buffer;
  /** From now on the path only answers with this reply. Without one, the service handles its calls again. */
  answer(path: string, reply?: Reply): void;
  /** Holds back the answer to the path's next call. */
  hold(path: string): HeldAnswer;
}

export async function stageCloud(clock?: Clock): Promise<CloudStage> {
  const calls: Call[] = [];
  const codes = new Map<string, string>();
  const replies = new Map<string, Reply | undefined>();
  const holds = new Map<string, () => Promise<void>>();

  let apps!: ConnectedApps;
  const internet = createInternetService(() => service);
  const service: CloudService = await startCloudService({
    openApps: (place) => (apps = openConnectedApps(place)),
    clock,
    sendCode: (email, code) => codes.set(email, code),
    takesUpload: internet.expects,
    async network(call, serve) {
      calls.push(call);
      const wait = holds.get(call.path);
      holds.delete(call.path);
      const reply = stage.isOnline ? (replies.get(call.path) ?? internet.answer(call) ?? serve()) : null;
      const { code } = fieldsOf(reply?.body);
      if (code) codes.set(emailOf(call.body), textOf(code));
      await wait?.();
      return stage.isOnline ? reply : null;
    },
  });

  const stage: CloudStage = {
    ...service,
    apps,
    isOnline: true,
    everyCall: () => calls,
    forgetCalls: () => void calls.splice(0),
    calls: (path) => calls.filter((call) => call.path === path),
    lastCode: (email) => codes.get(email),
    variablesFor: (env) => ({
      ...service.variablesFor(env),
      [cloudVariables(env).webClientId]: "tests",
      [cloudVariables(env).consentUrl]: `${service.url}/google/consent`,
    }),
    features: internet.features,
    uploadAddress: internet.uploadAddress,
    lastUpload: () => calls.findLast(({ method }) => method === "PUT")!.content,
    answer: (path, reply) => replies.set(path, reply),
    hold(path) {
      const arrival = Promise.withResolvers<void>();
      const passage = Promise.withResolvers<void>();
      holds.set(path, () => {
        arrival.resolve();
        return passage.promise;
      });
      return { arrived: arrival.promise, release: passage.resolve };
    },
  };
  return stage;
}
