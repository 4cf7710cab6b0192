/** The service's JSON API. Its sentences are the ones the sign-in screen knows. */
import { randomInt } from "node:crypto";
import type { AccountUser } from "../common/contract/records/app.ts";
import { type Fields, recordsOf, textOf } from "../common/rules/loose-json.ts";
import type { Clock } from "../main/base/clock.ts";
import type { Accounts, Tokens } from "./accounts.ts";
import type { Apps } from "./apps.ts";
import { emailOf, ok, type Reply, refuse } from "./replies.ts";

const CODE_LIFE_MS = 5 * 60_000;
const CODE_TRIES = 5;
/** Remote access isn't among them: a phone needs a relay to get in, and this service has none. */
const FEATURES = { meetings: true, wren: true };

export interface RouteParts {
  accounts: Accounts;
  clock: Clock;
  apps?: Apps;
  sendCode(email: string, code: string): void;
}

type Route = (body: Fields, accessToken: string) => Reply;

interface SentCode {
  code: string;
  expiresAt: number;
  tries: number;
  details: { name?: string; password?: string };
}

export function createRoutes({ accounts, clock, apps, sendCode }: RouteParts): Record<string, Route> {
  const signUps = new Map<string, SentCode>();
  const resets = new Map<string, SentCode>();

  function issueCode(codes: Map<string, SentCode>, email: string, details: SentCode["details"] = {}): string {
    const code = String(randomInt(1_000_000)).padStart(6, "0");
    codes.set(email, { code, expiresAt: clock.now() + CODE_LIFE_MS, tries: 0, details });
    return code;
  }

  function redeemCode(codes: Map<string, SentCode>, body: Fields, details?: SentCode["details"]): Reply {
    const email = emailOf(body);
    const sent = codes.get(email);
    if (!sent || sent.expiresAt <= clock.now()) return refuse(400, "Code expired or invalid");
    if (++sent.tries > CODE_TRIES) return refuse(429, "Too many attempts");
    if (sent.code !== body.code) return refuse(400, "Invalid code");
    codes.delete(email);
    return ok(accounts.admit(email, details ?? sent.details));
  }

  function signedIn(route: (body: Fields, user: AccountUser) => Reply): Route {
    return (body, accessToken) => {
      const user = accounts.userOf(accessToken);
      return user ? route(body, user) : refuse(401, "Unauthorized");
    };
  }

  return {
    "POST /auth/signup"(body) {
      const email = emailOf(body);
      const password = textOf(body.password);
      if (!/^\S+@\S+$/.test(email)) return refuse(400, "Enter a valid email.");
      if (password.length < 8) return SHORT_PASSWORD;
      if (accounts.has(email)) return refuse(409, "Email already registered");
      // No e-mail is sent, so the code can't prove whose the address is, and the answer simply contains it.
      // The code for a new password is only printed (`sendCode`): it opens an account that a password
      // protects.
      return ok({ pending: true, code: issueCode(signUps, email, { name: textOf(body.name), password }) });
    },
    "POST /auth/verify": (body) => redeemCode(signUps, body),
    "POST /auth/login": (body) =>
      tokensOr(accounts.login(emailOf(body), textOf(body.password)), "Invalid email or password"),
    "POST /auth/forgot"(body) {
      const email = emailOf(body);
      if (accounts.has(email)) sendCode(email, issueCode(resets, email));
      return ok({ ok: true });
    },
    "POST /auth/reset"(body) {
      const password = textOf(body.password);
      return password.length < 8 ? SHORT_PASSWORD : redeemCode(resets, body, { password });
    },
    "POST /auth/refresh": (body) =>
      tokensOr(accounts.refresh(textOf(body.refreshToken)), "Invalid refresh token"),

    // Only reached when the service was started without apps (`openApps`). Then there are none to connect.
    "GET /connectors/composio/catalog": () => ok({ version: "1", apps: [] }),
    "POST /me/usage": signedIn(({ hours }) =>
      ok({ features: FEATURES, hoursAccepted: recordsOf(hours).map(({ hour }) => hour) }),
    ),
    // The service counts nothing. Without a summary in the answer, the app goes by its own counts.
    "GET /me/stats": signedIn(() => ok({})),
    "DELETE /me": signedIn(({ confirmation, userId }, user) => {
      if (confirmation !== "DELETE" || userId !== user.sub) return refuse(400, "That is not this account.");
      apps?.forget(user);
      return accounts.remove(user.email)
        ? ok({ ok: true })
        : refuse(500, "The account could not be removed from the disk.");
    }),

    // Nobody would read events or error reports here, so they are accepted and dropped. The app's log has the
    // errors too.
    "POST /events": ({ events }) => ok({ accepted: recordsOf(events).length }),
    "POST /me/errors/init": signedIn(() => ok({ alreadyCompleted: true })),

    // No admin writes catalogs for this service, so the app falls back on those that it brings along.
    "GET /catalog/formatter": () => ok({ faqs: [] }),
    "GET /catalog/dictionary": () => ok({ entries: [] }),
    "GET /catalog/agent-models": () => ok({ version: 1, agents: {} }),
  };
}

const tokensOr = (tokens: Tokens | null, error: string) => (tokens ? ok(tokens) : refuse(401, error));
const SHORT_PASSWORD = refuse(400, "Password must be at least 8 characters");
