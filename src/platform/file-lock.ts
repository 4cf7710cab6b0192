/** SQLite's word for a file that another connection has locked. */
const BUSY = 5;

/**
 * The system frees it when its process ends, so a killed one leaves nothing locked. Null while somebody holds it. Where
 * nothing can be locked at all, the caller goes on as if it held the lock. The file stays empty, and must never be removed:
 * whoever removed it could leave two holders, each with a file of the same name.
 */
export function lockFile(path: string): (() => void) | null {
  try {
    const { DatabaseSync } = process.getBuiltinModule("node:sqlite");
    const file = new DatabaseSync(path, { timeout: 0 });
    try {
      file.exec("BEGIN EXCLUSIVE");
      return () => file.close();
    } catch (error) {
      file.close();
      return (error as { errcode?: number }).errcode === BUSY ? null : () => {};
    }
  } catch {
    return () => {};
  }
}
