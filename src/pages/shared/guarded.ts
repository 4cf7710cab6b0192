/** Runs one entry of a list, so that its fault is reported and costs the others nothing. */
export function guarded<Result>(run: () => Result): Result | undefined {
  try {
    return run();
  } catch (error) {
    reportError(error);
  }
}
