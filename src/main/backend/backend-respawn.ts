/** How long to wait before the backend is started again, by how it has ended lately. */

const MAX_RESPAWN_ATTEMPTS = 5;
const RESPAWN_DELAY_MS = 1500;
const RESPAWN_ERROR_RETRY_MS = 60_000;

const AUDIO_RECOVERY_FAST_ATTEMPTS = 3;
export const AUDIO_RECOVERY_MAX_ATTEMPTS = 6;
const AUDIO_RECOVERY_FAST_DELAY_MS = 300;
const AUDIO_RECOVERY_BACKOFF_MS = 30_000;
const AUDIO_RECOVERY_MAX_COOLDOWN_MS = 900_000;
const AUDIO_RECOVERY_QUIET_MS = 600_000;

export interface RespawnDelay {
  attempt: number;
  waitMs: number;
  /** The quick attempts are used up: the backend counts as down while it waits. */
  isCooldown: boolean;
}

export interface RespawnLadders {
  afterCrash(): RespawnDelay;
  /** The backend's own request to be started again, after its microphone stopped responding. */
  afterAudioExit(uptimeMs: number): RespawnDelay;
  /** A healthy start does not end an audio incident: the microphone may wedge again at once. */
  forgetCrashes(): void;
  /** The crashes in a row so far. */
  crashCount(): number;
}

export function createRespawnLadders(): RespawnLadders {
  let crashes = 0;
  let audioExits = 0;

  return {
    afterCrash() {
      const attempt = ++crashes;
      const isCooldown = attempt > MAX_RESPAWN_ATTEMPTS;
      return { attempt, isCooldown, waitMs: isCooldown ? RESPAWN_ERROR_RETRY_MS : RESPAWN_DELAY_MS };
    },
    afterAudioExit(uptimeMs) {
      // Only uptime resets the count, not the time since the last exit: a long cooldown is no sign of recovery.
      if (uptimeMs > AUDIO_RECOVERY_QUIET_MS) audioExits = 0;
      crashes = 0;
      const attempt = ++audioExits;
      return { attempt, isCooldown: attempt > AUDIO_RECOVERY_MAX_ATTEMPTS, waitMs: audioWaitMs(attempt) };
    },
    forgetCrashes() {
      crashes = 0;
    },
    crashCount: () => crashes,
  };
}

function audioWaitMs(attempt: number): number {
  if (attempt <= AUDIO_RECOVERY_FAST_ATTEMPTS) return AUDIO_RECOVERY_FAST_DELAY_MS;
  if (attempt <= AUDIO_RECOVERY_MAX_ATTEMPTS) return AUDIO_RECOVERY_BACKOFF_MS;
  const cooldownsTaken = attempt - AUDIO_RECOVERY_MAX_ATTEMPTS - 1;
  return Math.min(RESPAWN_ERROR_RETRY_MS * 2 ** cooldownsTaken, AUDIO_RECOVERY_MAX_COOLDOWN_MS);
}
