import { onMac } from "../../../shared/platform-words.ts";

/** The way to a Mac's permission is always the same; elsewhere it is the device that is missing. */
export const noMicrophone = () =>
  onMac()
    ? "Tamsel cannot use the microphone. Allow it in System Settings > Privacy & Security > Microphone."
    : "Tamsel cannot use the microphone. Check that one is connected and switched on.";
