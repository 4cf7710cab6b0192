/** SQLite's word for a file that another connection has locked. */
const BUSY = 5;

/**
 * Locks a file, and answers the function that frees it. Null while another process holds it. The system frees
 * it too when the process ends, so a killed one leaves nothing locked. Where nothing can be locked at all,
 * the caller goes on as if it held the lock. The file stays empty, and must never be removed: two processes
 * could then each lock a file of the same name.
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
