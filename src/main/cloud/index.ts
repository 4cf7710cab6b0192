/** The account and the cloud service, as the rest of the app sees them. */

export { type Cloud, createCloud } from "./cloud.ts";
export { type CloudFetch, createCloudFetch } from "./cloud-fetch.ts";
export { DELETION_FAILED } from "./deletion.ts";
export type { DeletionReceipt } from "./deletion-receipts.ts";
export { exchange, HttpError, statusOf } from "./exchange.ts";
export { fileSha256, putPresigned, putPresignedFile } from "./presigned.ts";
