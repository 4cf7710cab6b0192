/**
 * A typed name or a branch in the form in which both are compared and name files. It keeps the letters of every script
 * with their vowel signs. It may be empty, and may still be a name that git refuses.
 */
export function sanitizeSlug(name: string): string {
  return (
    name
      .toLowerCase()
      // A Mac's disk may spell "é" as two characters.
      .normalize("NFC")
      // Joiners and marks of direction can't be seen, so two names could look alike.
      .replaceAll(/\p{Cf}/gu, "")
      .replaceAll(/[^[\p{L}\p{Mn}\p{Mc}\p{N}._\/]--\p{VS}]+/gv, "-")
      .replaceAll(/^-|-$/g, "")
  );
}
