/** The keys that Tamsel presses carry it, so that its own Ctrl+V never counts as a press of the dictation key. */
export const OWN_INPUT_MARK = 0x54414d53;
