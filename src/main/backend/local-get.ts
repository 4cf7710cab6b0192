import type { BackendRequester } from "./backend-rpc.ts";

const LOCAL_READ_MS = 2500;

/** Reads one of the backend program's statistics for the cloud. Rejects when it has none to give, which is not a zero. */
export async function localGet(request: BackendRequester, route: string): Promise<unknown> {
  const { status, data } = await request("GET", route, null, LOCAL_READ_MS);
  if (status !== 200) throw new Error(`local ${route} -> ${status || "no-backend"}`);
  return data;
}
