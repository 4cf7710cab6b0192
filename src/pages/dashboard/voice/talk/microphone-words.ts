import { onMac } from "../../../shared/platform-words.ts";

/** On a Mac the usual reason is a missing permission, and elsewhere a missing device. */
export const noMicrophone = () =>
  onMac()
    ? "Tamsel cannot use the microphone. Allow it in System Settings > Privacy & Security > Microphone."
    : "Tamsel cannot use the microphone. Check that one is connected and switched on.";
