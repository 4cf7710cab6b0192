/** The two switches of Settings that belong to how a dictation ends. */
import type { DictationFile } from "./dictation-file.ts";

export type Switches = ReturnType<typeof createSwitches>;

export function createSwitches({ state, change }: DictationFile) {
  const isOn = (key: string) => state().settings[key] === "1";
  const set = (key: string, on: boolean) =>
    change(({ settings }) => {
      settings[key] = on ? "1" : "0";
    });

  return {
    /** Two quick presses keep the microphone open without holding the key. */
    continuous: () => isOn("continuous_dictation"),
    setContinuous: (on: boolean) => set("continuous_dictation", on),
    /** Return is pressed after the words. */
    autoEnter: () => isOn("auto_enter"),
    setAutoEnter: (on: boolean) => set("auto_enter", on),
  };
}
