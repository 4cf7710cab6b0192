/**
 * These events are sent to the window when a change in Settings > Wren is saved. The orb and the talk listen
 * to them.
 */
export const WREN_ENABLED = "tamsel:wren-enabled";
/** The event's detail is `{ on }`. */
export const WREN_VOICE_LOCK = "tamsel:wren-voice-lock";
