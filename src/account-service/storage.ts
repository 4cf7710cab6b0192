/** Storage behind presigned addresses. As the real one, it takes exactly what an address was signed for. */
import { createHash, randomUUID } from "node:crypto";
import type { IncomingHttpHeaders } from "node:http";
import { type Reply, refuse } from "./replies.ts";

export const STORAGE_PATH = "/storage/";

export interface SignedFor {
  bytes: number;
  type: string;
  /** In base64. Only some uploads are signed for their content. */
  sha256?: string;
}

export type Storage = ReturnType<typeof createStorage>;

export function createStorage() {
  const uploaded = new Map<string, { type: string; content: Buffer }>();
  const signed = new Map<string, SignedFor>();

  return {
    /** The path that takes this upload. */
    presign(upload: SignedFor): string {
      const path = STORAGE_PATH + randomUUID();
      signed.set(path, upload);
      return path;
    },

    expects: (path: string) => signed.has(path),

    put(path: string, headers: IncomingHttpHeaders, content: Buffer): Reply {
      if (headers.authorization || headers["x-api-key"])
        return refuse(400, "Only one way of signing is allowed");
      const upload = signed.get(path);
      const fits =
        upload !== undefined &&
        headers["content-length"] === String(upload.bytes) &&
        headers["content-type"] === upload.type &&
        headers["x-amz-checksum-sha256"] === upload.sha256 &&
        (!upload.sha256 || createHash("sha256").update(content).digest("base64") === upload.sha256);
      if (!fits) return refuse(403, "The signature does not match");
      uploaded.set(path, { type: upload.type, content });
      return { status: 200 };
    },

    /** Hands an upload over for good, and closes its address. */
    take(path: string) {
      const upload = uploaded.get(path);
      uploaded.delete(path);
      signed.delete(path);
      return upload;
    },
  };
}
