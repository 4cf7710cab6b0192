/** A sentence written for the user. Any other failure may name files or quote somebody's answer, and is not shown. */
export class PlainError extends Error {}

export function sentenceOf(error: unknown, otherwise: string): string {
  return error instanceof PlainError ? error.message : otherwise;
}
