/** Runs one item of a list. If it throws, the error is reported, and the other items still run. */
export function guarded<Result>(run: () => Result): Result | undefined {
  try {
    return run();
  } catch (error) {
    reportError(error);
  }
}
