/** Raised on the window by Settings > Wren once a change is saved, for the orb and the talk. */
export const WREN_ENABLED = "tamsel:wren-enabled";
/** With `{on}`. */
export const WREN_VOICE_LOCK = "tamsel:wren-voice-lock";
