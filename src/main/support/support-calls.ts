/** Calls of the cloud's support routes. The cloud knows who asks from the token, never from the body. */

import { type Fields, textOf } from "../../common/rules/loose-json.ts";
import { type Cloud, HttpError, putPresigned } from "../cloud/index.ts";

export type SupportCloud = Pick<Cloud, "auth" | "cloudFetch" | "config">;

/** Without a session it rejects as the cloud would, with the status 401. */
export async function ask(
  cloud: SupportCloud,
  path: string,
  body?: object,
  timeoutMs?: number,
): Promise<Fields> {
  const session = await cloud.auth.getValidSession();
  if (!session) throw new HttpError("not signed in", 401);
  return cloud.cloudFetch(body ? "POST" : "GET", path, { token: session.accessToken, body, timeoutMs });
}

/** Asks the route for an address that is signed for these bytes, and puts them there. Returns their key in the storage. */
export async function upload(
  cloud: SupportCloud,
  path: string,
  bytes: Uint8Array,
  contentType: string,
): Promise<string> {
  const { uploadUrl, key } = await ask(cloud, path, { contentType, size: bytes.byteLength });
  if (!uploadUrl || !key) throw new Error("upload URL missing");
  await putPresigned(textOf(uploadUrl), bytes, { headers: { "content-type": contentType } });
  return textOf(key);
}

/** How many more the cloud takes today. Null where it doesn't say, and then only its refusal tells. */
export function remainingIn({ remainingToday }: Fields): number | null {
  return Number.isFinite(remainingToday) ? Number(remainingToday) : null;
}
