/** Requests to OpenAI, and the words for what can go wrong with them. */
import { fieldsOf, parseJson, textOf } from "../../common/rules/loose-json.ts";
import { PlainError } from "../../common/rules/plain-error.ts";
import { fetchAnywhere } from "../base/network-proxy.ts";

const OPENAI_URL = "https://api.openai.com";
export const UNREACHABLE = "Could not reach OpenAI. Check the internet connection.";

export interface OpenAiReply {
  ok: boolean;
  status: number;
  text: string;
}

export interface OpenAiRequest {
  /** The user's key, or the short-lived secret of one talk. */
  token: string;
  type: "application/json" | "application/sdp";
  body: string;
  timeoutMs: number;
}

export interface OpenAi {
  /** Throws a sentence when no whole answer comes in time. */
  post(path: string, request: OpenAiRequest): Promise<OpenAiReply>;
  /** The address of a socket, with the headers that open it. */
  socket(path: string, key: string): { url: string; headers: Record<string, string> };
}

/** OpenAI asks apps to name the user behind a key, and this key has only one. */
const SAFETY_HEADER = { "OpenAI-Safety-Identifier": "tamsel-dev-voice" };

export function openAiAt(baseUrl: string): OpenAi {
  return {
    async post(path, { token, type, body, timeoutMs }) {
      try {
        const reply = await fetchAnywhere(baseUrl + path, {
          method: "POST",
          headers: {
            Authorization: `Bearer ${token}`,
            "Content-Type": type,
            // The secret of a talk carries it already.
            ...(type === "application/json" && SAFETY_HEADER),
          },
          body,
          // A redirect could carry the key to another site.
          redirect: "error",
          signal: AbortSignal.timeout(timeoutMs),
        });
        // OpenAI's errors may quote the key, and they are shown to the user.
        const text = (await reply.text()).replaceAll(token, "[key]");
        return { ok: reply.ok, status: reply.status, text };
      } catch {
        throw new PlainError(UNREACHABLE);
      }
    },
    socket: (path, key) => ({
      url: baseUrl.replace(/^http/, "ws") + path,
      headers: { Authorization: `Bearer ${key}`, ...SAFETY_HEADER },
    }),
  };
}

/**
 * Where the service is. Only tests and the demo name another place, and that one must be on this computer, so that no
 * variable can send the key elsewhere.
 */
export function openAiUrl(named = ""): string {
  return /^http:\/\/127\.0\.0\.1:\d+$/.test(named) ? named : OPENAI_URL;
}

export function friendlyError(status: number, body: unknown): string {
  if (status === 401) return "OpenAI did not accept this key. Check it and paste it again.";
  if (status === 429) return "OpenAI says this key is out of credit or rate limited.";
  const message = textOf(fieldsOf(fieldsOf(body).error).message);
  return message ? `OpenAI: ${message}` : `OpenAI returned HTTP ${status}.`;
}

export const errorOf = ({ status, text }: OpenAiReply) => friendlyError(status, parseJson(text));
