/** Keeps tests, and every browser and app that they start, away from the desktop of whoever runs them. */

/**
 * Without these variables, the settings, the autostart folder and the trash lie in a test's own home folder.
 */
const FOLDERS = ["XDG_CONFIG_HOME", "XDG_DATA_HOME", "XDG_STATE_HOME"];
const DISPLAYS = ["DISPLAY", "WAYLAND_DISPLAY"];
const BUSES = ["DBUS_SESSION_BUS_ADDRESS", "DBUS_SYSTEM_BUS_ADDRESS"];

export function leaveSession({ keepsDisplay = false } = {}): void {
  for (const name of [...FOLDERS, ...(keepsDisplay ? [] : DISPLAYS)]) delete process.env[name];
  // A program that is given no address looks for the bus in its usual place.
  for (const name of BUSES) process.env[name] = "disabled:";
}
