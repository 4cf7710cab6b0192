/** Product events: counts and kinds, never the user's words. */
export interface Analytics {
  /** Never throws. */
  track(name: string, props?: Record<string, unknown>): void;
}

/** A build that counts nothing. */
export const noAnalytics: Analytics = { track() {} };
